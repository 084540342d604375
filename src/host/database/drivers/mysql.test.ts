/*
 * Plays a MySQL server inside the test process and checks what openMySql asks of it and gives
 * back. connectTo starts such a server, opens a session on it and returns both the session and a
 * list of the statements received. That list is shared with the server's handlers, so it holds the
 * statements of the opening and grows with later reads. One test looks at the rows and the failure
 * of a read, the other at the statements that openMySql sends for different server versions.
 */
import { once } from 'node:events'
import type { AddressInfo, Server } from 'node:net'
import { createServer } from 'mysql2'
import { expect, onTestFinished, test } from 'vitest'
import { openMySql } from './mysql'

// MariaDB is asked in other tests. These servers don't run where tests do: one is played here.

const json = 245
const column = {
  ...{ name: 'settings', columnType: json, characterSet: 45, columnLength: 99 },
  ...{ catalog: 'def', schema: '', table: '', orgTable: '', orgName: '', flags: 0, decimals: 0 },
}

/** What the package's types leave out. */
interface PlayedLine {
  sequenceId: number
  on(event: string, act: (text: string) => void): void
  serverHandshake(about: object): void
  writeOk(): void
  writeColumns(columns: object[]): void
  writeTextRow(values: string[]): void
  writeError(error: object): void
  writeEof(): void
}
interface PlayedServer {
  _server: Server
  on(event: 'connection', act: (line: PlayedLine) => void): void
  listen(port: number, host: string): void
  close(): void
}

/** What a connection to a server of that version was asked, and the connection. */
async function connectTo(version: string) {
  const asked: string[] = []
  const known: Record<string, string> = {
    'SELECT VERSION()': version,
    'SELECT @@character_set_client': 'utf8mb4',
  }
  const server = createServer(() => {}) as unknown as PlayedServer
  server.on('connection', (line) => {
    /** Each statement counts its packets anew. */
    const answer = (answerTo: (statement: string) => void) => (statement: string) => {
      asked.push(statement)
      // The client's statement is packet 0, so the answer has to start at 1; back at 0, the line
      // is ready for the next statement.
      line.sequenceId = 1
      answerTo(statement)
      line.sequenceId = 0
    }
    line.on('error', () => {})
    line.on(
      'stmt_prepare',
      answer(() => line.writeOk()),
    )
    line.on(
      'query',
      answer((statement) => {
        line.writeColumns([column])
        // A statement that isn't known, SET included, gets this one row. Its number has 20 digits,
        // more than a JavaScript number holds, so parsing the JSON on the way would change it.
        line.writeTextRow([known[statement] ?? '{"id":12345678901234567890}'])
        // The row has been sent by then, so a read that fails here must drop what it already
        // collected.
        if (statement.includes('broken')) line.writeError({ code: 1317, message: 'It was interrupted.' })
        else line.writeEof()
      }),
    )
    line.serverHandshake({
      ...{ protocolVersion: 10, serverVersion: version, connectionId: 1 },
      ...{ statusFlags: 2, characterSet: 45, capabilityFlags: 0xffffff },
      // No error means that whoever asks is let in, whatever the password. The login has used up
      // packet numbers, so the count goes back for the first statement.
      authCallback(_: unknown, letIn: (error: null) => void) {
        letIn(null)
        line.sequenceId = 0
      },
    })
  })
  // Port 0 lets the system choose a free one, which is known only after "listening".
  server.listen(0, '127.0.0.1')
  await once(server._server, 'listening')
  const { port } = server._server.address() as AddressInfo
  const session = await openMySql({
    ...{ host: '127.0.0.1', port, user: 'reader', password: '', database: 'shop' },
    ...{ isEncrypted: false, trustServerCertificate: false },
  })
  onTestFinished(() => {
    session.close()
    server.close()
  })
  return { session, asked }
}

test('numbers in JSON keep their digits, and half an answer of MySQL is none', async () => {
  const { session } = await connectTo('8.4.0')
  expect(await session.read('SELECT settings FROM shops')).toEqual({
    columns: ['settings'],
    rows: [['{"id":12345678901234567890}']],
  })
  await expect(session.read('SELECT settings FROM broken')).rejects.toThrow('interrupted')
})

// Both limits mean 30 seconds: the first variable counts milliseconds, the one of MariaDB seconds.
// The last value tells whether the session is expected to be set to read only.
test.each([
  ['8.4.0', 'max_execution_time = 30000', true],
  ['5.5.5-10.11.6-MariaDB', 'max_statement_time = 30', true],
  ['8.0.11-TiDB-v8.5.0', 'max_execution_time = 30000', false],
])('%s lets no statement run for ever, nor write where it can', async (version, limit, readsOnly) => {
  const { asked } = await connectTo(version)
  expect(asked.join('\n')).toContain(limit)
  expect(asked.includes('SET SESSION TRANSACTION READ ONLY')).toBe(readsOnly)
})
