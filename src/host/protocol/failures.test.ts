/*
 * Sends requests into servers, proxies, keys and uploads that are bound to fail, and checks which
 * error card, setting hint and explanation the user would get. A table pairs every cause with its
 * expected outcome, and one parametrised test walks through it. The request factories in the table
 * run only inside that test, because some of them register clean-up with `onTestFinished`, which
 * needs a running test. The last test looks at a line that is used again: there the server records
 * the methods it receives, which shows whether a request was repeated.
 */
import { createPrivateKey } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import { createServer as createNetServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import {
  type ErrorDisplayKind,
  errorDisplayKind,
  settingHintForError,
} from '../../request/model/request-error'
import { explainConnectionError } from '../../request/model/troubleshoot'
import { useEngine } from './test/engine-for-tests'
import { openProtocol, type SentOptions } from './test/open-protocol'
import { fixture, identity, listen, serve, serveSecurely } from './test/servers'

const engine = useEngine()

/**
 * Names the server's own certificate as a CA, so that a case gets past the unknown issuer and
 * fails for what it is about: the expiry, the host name or the missing client certificate.
 */
const trusted = (caCertPath: string) => ({ tls: { caEnabled: true, caCertPath } })
/**
 * Serves as key and as certificate below, so the PEM file has to hold both.
 */
const expired = readFileSync(fixture('expired.pem'))
const upload = (path: string) => ({
  target: { path: '/', method: 'POST' },
  values: { header: { 'Content-Type': 'multipart/form-data' }, body: [['file', { __file: path }]] },
})
/**
 * Takes requests and never answers, so that a case using it cannot end with a response by
 * accident.
 */
const quiet = () => serve(() => {})
const secure = (options?: object) => serveSecurely((_, response) => response.end('safe'), options)
const proxyAt = (url: string) => ({ network: { proxy: { mode: 'custom' as const, url } } })
/**
 * Refuses in both ways that a proxy can be asked. A plain request reaches the request handler,
 * whereas a tunnel arrives as a `connect` event, for which Node closes the connection unless
 * somebody listens.
 */
const refusingProxy = async () => {
  const proxy = createServer((_, response) => response.writeHead(407).end())
  proxy.on('connect', (_, socket) => socket.end('HTTP/1.1 407 Who are you\r\n\r\n'))
  return `http://${await listen(proxy)}`
}

/**
 * Stores the test identity's key in encrypted form and returns its path. The folder goes when the
 * test finishes, so this may be called only while a test runs.
 */
function lockedKey(): string {
  const folder = mkdtempSync(join(tmpdir(), 'korrindal-key-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const path = join(folder, 'key.pem')
  const key = createPrivateKey(identity.key)
  writeFileSync(
    path,
    key.export({ type: 'pkcs8', format: 'pem', cipher: 'aes-256-cbc', passphrase: 'geheim' }),
  )
  return path
}

/** One of some hundred wrong passphrases seems to fit. */
function deceptivePassphrase(path: string): string {
  // A wrong passphrase decrypts to noise, and the cipher notices only when the padding at the end
  // is invalid. Noise has valid padding about once in 256 times. Decryption then passes and the
  // failure comes later, from parsing the noise as a key, which is the "unsupported" error that
  // the loop waits for. Every export is salted anew, so a guess that deceives for one file does
  // not for the next and has to be searched for each time.
  const key = readFileSync(path)
  for (let guess = 0; ; guess++) {
    try {
      createPrivateKey({ key, passphrase: `no ${guess}` })
    } catch (error) {
      if (String(error).includes('unsupported')) return `no ${guess}`
    }
  }
}

/**
 * The passphrase is chosen by a function because a deceptive one can be found only once the
 * encrypted file exists. The host `*` makes the entry fit whatever address the server gets.
 */
async function locked(passphraseFor: (path: string) => string): Promise<[string, SentOptions]> {
  const keyPath = lockedKey()
  const certPath = fixture('certificate.pem')
  const certificate = { host: '*', certPath, keyPath, passphrase: passphraseFor(keyPath) }
  return [await secure(), { network: { tls: { clientCertificates: [certificate] } } }]
}

/** Everything that can go wrong on the way, and the card that the user gets to see. */
const cases: [
  cause: string,
  request: () => Promise<[url: string, options?: SentOptions]>,
  card: ErrorDisplayKind,
  setting: string | undefined,
  explanation?: string,
][] = [
  ['nobody listens', async () => ['http://127.0.0.1:1'], 'network', undefined, 'connectionRefused'],
  [
    'nobody listens at either address',
    async () => ['http://localhost:1'],
    'network',
    undefined,
    'connectionRefused',
  ],
  ['an unknown host', async () => ['http://nowhere.invalid'], 'network', undefined],
  [
    'a line that breaks',
    async () => [await serve((request) => request.socket.destroy())],
    'network',
    undefined,
  ],
  [
    'an answer that breaks off',
    async () => [
      await serve((request, response) => {
        response.writeHead(200, { 'Content-Length': 10 }).write('half')
        // Ten bytes are announced and four are sent. The pause lets the head and those four get
        // out first, so that the failure strikes while the body is read and not before there is an
        // answer.
        setTimeout(() => request.socket.destroy(), 50)
      }),
    ],
    'network',
    undefined,
  ],
  ['a certificate of its own making', async () => [await secure()], 'network', 'tls', 'certificateRejected'],
  [
    'an expired certificate',
    async () => [await secure({ key: expired, cert: expired }), { network: trusted(fixture('expired.pem')) }],
    'network',
    'tls',
    'certificateRejected',
  ],
  [
    'a certificate for another host',
    async () => [
      await secure(),
      {
        network: trusted(fixture('certificate.pem')),
        values: { header: { Host: 'elsewhere.example' } },
      },
    ],
    'network',
    'tls',
    'certificateRejected',
  ],
  [
    'a server that wants a client certificate',
    async () => [
      await secure({ ca: identity.cert, requestCert: true }),
      { network: trusted(fixture('certificate.pem')) },
    ],
    'network',
    'tls',
    'clientCertificateRequired',
  ],
  [
    'a server that speaks no HTTP',
    async () => {
      // The client may reset the connection when it meets something that is not HTTP. Without a
      // listener, that `error` event would be thrown and end the test process.
      const server = createNetServer((socket) => void socket.on('error', () => {}).write('SSH-2.0-x\r\n'))
      return [`http://${await listen(server as Server)}`]
    },
    'network',
    undefined,
    'notHttp',
  ],
  ['a proxy that is down', async () => [await quiet(), proxyAt('http://127.0.0.1:1')], 'network', 'proxy'],
  [
    'a proxy that refuses',
    async () => [await secure(), proxyAt(await refusingProxy())],
    'network',
    'proxy',
    'proxyPassword',
  ],
  [
    'a proxy that refuses a plain request',
    async () => [await quiet(), proxyAt(await refusingProxy())],
    'network',
    'proxy',
    'proxyPassword',
  ],
  ['a key whose passphrase is wrong', () => locked(() => 'no'), 'network', 'tls', 'passphrase'],
  [
    'a key that a wrong passphrase seems to open',
    () => locked(deceptivePassphrase),
    'network',
    'tls',
    'passphrase',
  ],
  [
    'redirects in a circle',
    async () => [await serve((_, response) => response.writeHead(302, { Location: '/' }).end())],
    'config',
    'maxRedirects',
  ],
  [
    'an answer that is too large',
    async () => [await serve((_, response) => response.end('12345')), { maxResponseSize: 4 }],
    'config',
    'maxResponseSize',
  ],
  ['a server that never answers', async () => [await quiet(), { timeoutMs: 200 }], 'timeout', 'timeoutMs'],
  [
    'a file that is gone',
    async () => [await quiet(), upload('/no/such.file')],
    'config',
    undefined,
    'localFileUnavailable',
  ],
  [
    'a folder for a file',
    async () => [await quiet(), upload(import.meta.dirname)],
    'config',
    undefined,
    'localFileUnavailable',
  ],
]

// Card and hint are worked out from the message alone, as the two calls below get nothing else. A
// change in the wording of an error can therefore break a case here.
test.each(cases)('%s has its own card', async (_, request, card, setting, explanation) => {
  const { send } = openProtocol(engine)
  const [url, options] = await request()
  const answer = await send(url, options)
  const { message, code } = answer.result.error!
  expect(answer).toMatchObject({ success: false, error: message })
  // The message is compared with itself on purpose: it can't fail, but it shows the text in the
  // output when the card or the setting differs.
  expect([errorDisplayKind({ message }), settingHintForError({ message }), message]).toEqual([
    card,
    setting,
    message,
  ])
  // The translator hands back its key, so this compares the explanation's key and not a text in
  // some language.
  if (explanation) expect(explainConnectionError(message, (key) => key)).toContain(explanation)
  if (card === 'config' && setting) expect([code, message]).toContain(code)
})

// The first GET opens the line, and the server breaks it when a second request comes over the same
// socket. A GET is then sent again on a new line, which makes three in all. A POST may already
// have taken effect, so it is not repeated: the server sees it once and the request fails.
test.each([
  ['GET', ['GET', 'GET', 'GET'], true],
  ['POST', ['GET', 'POST'], false],
])('a %s on a line that breaks on its second use', async (method, received, arrives) => {
  const { send } = openProtocol(engine)
  const used = new WeakSet()
  const methods: unknown[] = []
  const url = await serve((request, response) => {
    // Noted before the socket is destroyed, so that requests which get no answer count, too.
    methods.push(request.method)
    if (used.has(request.socket)) return request.socket.destroy()
    used.add(request.socket)
    response.end('ok')
  })
  await send(url)
  expect(await send(url, { target: { path: '/', method } })).toMatchObject({ success: arrives })
  expect(methods).toEqual(received)
})
