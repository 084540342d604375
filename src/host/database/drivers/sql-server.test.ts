/*
 * Lets openSqlServer talk to a played server that is given its answers as prepared packets, and
 * examines the packets that arrive there. Covered are a whole read, the time limit and a lost
 * connection, and the ways in which a login fails. The first byte of a packet tells its kind,
 * which shows how far a login got.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { failureText } from '../failure-text'
import { done, errorToken, greeting, packet, result, serverOf, welcome } from '../test/sql-server-packets'
import { longestValue, statementSeconds } from './driver'
import { openSqlServer } from './sql-server'

const login = { user: 'reader', password: 's3cret', database: 'shop', trustServerCertificate: false }

/**
 * For logins that are meant to fail: the error becomes its text, next to the kinds of the packets
 * sent until then.
 */
async function loginAt(answers: Buffer[], isEncrypted: boolean) {
  const { packets, address } = await serverOf(answers)
  const failure = await openSqlServer({ ...login, ...address, isEncrypted }).catch(failureText)
  return { kinds: packets.map((data) => data[0]), failure }
}

test('SQL Server is asked in a transaction that leaves nothing, and answers rows', async () => {
  // The answers stand in the order of the questions: greeting, login, settings of the connection,
  // version, and last the read of this test.
  const { packets, address } = await serverOf([
    greeting,
    packet(welcome, done),
    packet(done),
    packet(result('', 'SQL Server 16.0'), done),
    packet(done, result('note', 'Grüße'), done),
  ])
  const session = await openSqlServer({ ...login, ...address, isEncrypted: false })
  expect(session.version).toBe('SQL Server 16.0')
  expect(await session.read('SELECT note FROM notes', { limit: 200 })).toEqual({
    columns: ['note'],
    rows: [['Grüße']],
  })
  // Statements travel as UTF-16, so the packet has to be decoded like that before its text can be
  // matched.
  expect(packets.at(-1)!.toString('utf16le')).toMatch(
    /SET ROWCOUNT 200; BEGIN TRANSACTION;\nSELECT note FROM notes;\nROLLBACK TRANSACTION;/,
  )
  session.close()
})

test('a statement of SQL Server is called off when its time is over, not before; a lost line is noticed', async () => {
  const { packets, address, hangUp } = await serverOf([
    greeting,
    packet(welcome, done),
    packet(done),
    packet(result('', 'SQL Server 16.0'), done),
  ])
  const session = await openSqlServer({ ...login, ...address, isEncrypted: false })
  // It would cut a text without a word.
  const [, room] = /set textsize (\d+)/.exec(packets[2]!.toString('utf16le'))!
  // The server's limit counts bytes and a character takes two, so anything smaller could cut a
  // value before longestValue is reached.
  expect(Number(room)).toBeGreaterThan(2 * longestValue)

  // Only these two are replaced, and only after the session is open, so the sockets go on working
  // in real time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const answer = session.read('SELECT note FROM notes').catch(failureText)
  const lastKind = () => packets.at(-1)![0]
  await vi.advanceTimersByTimeAsync((statementSeconds - 1) * 1000)
  // Four packets belong to the opening; the fifth is the statement, which must have been sent
  // before its kind says anything.
  await vi.waitFor(() => expect(packets).toHaveLength(5))
  const calledOff = 6
  expect(lastKind()).not.toBe(calledOff)
  await vi.advanceTimersByTimeAsync(1000)
  await vi.waitFor(() => expect(lastKind()).toBe(calledOff))
  // The played server has no answer left, so only the loss of the connection can end the read.
  hangUp()
  expect(await answer).toContain('ECONNRESET')
  expect(session.isAlive).toBe(false)
})

test('SQL Server gets no password without encryption where that is required', async () => {
  // Only the greeting was sent. The login packet, 0x10 in the test below, would have carried the
  // password.
  expect(await loginAt([greeting], true)).toEqual({
    kinds: [0x12],
    failure: 'The server offers no encryption.',
  })
})

test('an unknown database, a wrong password and an unreadable answer of SQL Server are told apart', async () => {
  const unknown = errorToken(4060, 'Cannot open database "shoq" requested by the login. The login failed.')
  const failed = errorToken(18456, "Login failed for user 'reader'.")
  // In the first case the refused login comes last, yet the failure has to name the database. In
  // the third, the end of the answer lacks its first byte, so the parser takes the next one, 0,
  // for a type.
  for (const [tokens, failure] of [
    [[unknown, failed, done], 'Cannot open database "shoq"'],
    [[failed, done], "ELOGIN: Login failed for user 'reader'."],
    [[failed, done.subarray(1)], 'Unknown type: 0'],
  ] as const)
    expect(await loginAt([greeting, packet(...tokens)], false)).toEqual({ kinds: [0x12, 0x10], failure })
})
