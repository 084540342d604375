/*
 * Runs the copied curl code in a real shell and compares what a local server receives with what
 * was typed. For every awkward value and both body types, a fresh store becomes a session, the
 * session a snippet request, and that a program for bash. The programs run one after another, so
 * the entry taken from the logger belongs to the program that has just ended.
 */
import { execFile, spawnSync } from 'node:child_process'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { promisify } from 'node:util'
import { expect, onTestFinished, test } from 'vitest'
import type { Parameter } from '../../openapi/document'
import { parameterKey } from '../../request/model/saved-debug-request'
import type { RequestState } from '../../request/model/sending/request-state'
import { collectValues } from '../../request/model/sending/request-values'
import { sendable } from '../../snippets/client-code'
import { generate } from '../../snippets/generate'
import type { DebugSession } from '../session/debug-session'
import { createDebugSessionStore } from '../session/debug-session-store'
import { snippetRequestFromSession } from './snippet-request-from-session'

/**
 * Each value means something to a layer on the way: quotes and backslashes to the shell and JSON,
 * `$&` to a text replacement, `%20` and `+` to an address. 9007199254740993 lies above 2^53, so
 * reading it as a number would give 9007199254740992.
 */
const awkward = [
  ...[
    '"quoted"',
    "it's",
    'back\\slash',
    'C:\\new\\table',
    'salt & pepper',
    'C# dev',
    '$& $1 $$ `x`',
    '{a} {"b": 1}',
  ],
  ...[
    'two\nlines',
    'a\r\nb',
    'ä€😀',
    '9007199254740993',
    '0012',
    '100%',
    '%20',
    'a+b',
    'a;b,c=d',
    '?x/y',
    '<b>',
    '!1',
  ],
]

/**
 * To be called while a test runs, because the server is closed when that test finishes.
 */
async function startLogger() {
  const heard: { url: URL; headers: NodeJS.Dict<string | string[]>; body: string }[] = []
  const server = createServer(async (request, response) => {
    const chunks: Buffer[] = []
    for await (const chunk of request) chunks.push(chunk)
    // Noted before the response ends, so the entry is there once curl has its answer.
    heard.push({
      url: new URL(request.url!, 'http://a.example'),
      headers: request.headers,
      body: Buffer.concat(chunks).toString(),
    })
    response.end()
  })
  // Port 0 lets the system pick a free one, which is known only after listening has begun.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  onTestFinished(() => void server.close())
  return { heard, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}` }
}

/**
 * The status is null where curl can't be started, so the test is skipped there instead of failing.
 */
const isInstalled = spawnSync('curl', ['--version']).status === 0

test.skipIf(!isInstalled)('twenty variables arrive as they are from the copied code, too', async () => {
  const { heard, url } = await startLogger()
  // One name in three places: a mix-up between path, query and header would show.
  const parameters: Parameter[] = ['path', 'query', 'header'].map((place) => ({ name: 'p', in: place }))
  const typed = Object.fromEntries(
    ['path', 'query', 'header'].map((place) => [
      parameterKey(place, 'p'),
      { value: 'x{{v}}', enabled: true },
    ]),
  )
  const form = JSON.stringify([{ id: '1', key: 'f', value: '{{v}}', enabled: true }])
  // Each body comes with the reader that undoes its encoding, so both are compared as plain text.
  const bodies = {
    'application/json': ['{"text": "{{v}}"}', (body: string) => JSON.parse(body).text],
    'application/x-www-form-urlencoded': [form, (body: string) => new URLSearchParams(body).get('f')],
  } as const
  for (const v of awkward) {
    for (const [bodyType, [body, read]] of Object.entries(bodies)) {
      const store = createDebugSessionStore({
        requestMethod: 'POST',
        headersText: '{}',
        auth: { type: 'none' },
        settings: {},
        bodyType,
        body,
        parameters,
        values: typed,
        url: `${url}/{p}/a?line={{v}}`,
      } as unknown as RequestState)
      const session = {
        store,
        protocol: 'http',
        parsed: { doc: {}, op: {} },
        requestValues: () => collectValues(parameters, typed, (key) => key),
        knownValue: (name: string) => (name === 'v' ? v : undefined),
      } as Partial<DebugSession> as DebugSession
      const request = sendable(snippetRequestFromSession(session, (key) => key))
      const program = generate({ language: 'shell', client: 'curl', request })
      // A proxy named in the environment must not stand between curl and the local server. A
      // program that ends with an error rejects here and fails the test.
      await promisify(execFile)('bash', ['-c', program], { env: { ...process.env, no_proxy: '*' } })
      const arrived = heard.pop()!
      // Soft, so that one bad value doesn't keep the others from being tried. Node reads header
      // bytes as Latin-1, hence the way back to bytes and then to UTF-8 for `ä€😀`.
      expect
        .soft(
          {
            path: decodeURIComponent(arrived.url.pathname.split('/')[1]!),
            query: arrived.url.searchParams.get('p'),
            line: arrived.url.searchParams.get('line'),
            header: Buffer.from(String(arrived.headers.p), 'latin1').toString(),
            body: read(arrived.body),
          },
          `${v} in ${bodyType}`,
        )
        .toEqual({
          path: `x${v}`,
          query: `x${v}`,
          line: v,
          body: v,
          // A line break would start a header of its own.
          header: `x${v}`.replace(/[\r\n]+/g, ' '),
        })
    }
  }
})
