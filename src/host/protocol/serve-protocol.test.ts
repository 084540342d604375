import { readFileSync } from 'node:fs'
import { createServer, type RequestListener, type Server } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import { type AddressInfo, connect } from 'node:net'
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'
import { expect, onTestFinished, test } from 'vitest'
import type { ProtocolSendOptions } from '../../bridge/services/protocol'
import { serveSessions } from '../sessions/serve-sessions'
import { serveSettings } from '../settings/serve-settings'
import { hostForTests } from '../test/host-for-tests'
import { serveProtocol } from './serve-protocol'

const fixture = (name: string) => join(import.meta.dirname, 'fixtures', name)
const identity = { key: readFileSync(fixture('key.pem')), cert: readFileSync(fixture('certificate.pem')) }

async function listen(server: Server): Promise<string> {
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  return `127.0.0.1:${(server.address() as AddressInfo).port}`
}
const serve = async (answer: RequestListener) => `http://${await listen(createServer(answer))}`

function open() {
  const tools = hostForTests()
  serveProtocol(tools.host)
  serveSessions(tools.host)
  serveSettings(tools.host)
  const get = (url: string, options: Partial<ProtocolSendOptions> = {}) => {
    const { origin, pathname } = new URL(url)
    return tools.ask('protocol:send', {
      spec: {},
      sessionId: 'one',
      serverUrl: origin,
      target: { path: pathname, method: 'GET' },
      ...options,
    })
  }
  return { ...tools, get }
}

test('a request goes out as it was made, and the answer comes back as text', async () => {
  const { get } = open()
  const url = await serve((request, response) => {
    let body = ''
    request.on('data', (data) => (body += data))
    request.on('end', () => {
      const { method, url: path, headers } = request
      response.setHeader('Set-Cookie', ['a=1', 'b=2'])
      response.setHeader('Content-Encoding', 'gzip')
      const { host, cookie, 'x-a': x } = headers
      response.end(gzipSync(JSON.stringify({ method, path, body, host, cookie, x })))
    })
  })
  const answer = await get(url, {
    target: { path: '/a/{id}', method: 'PURGE' },
    values: {
      path: { id: 'x/y' },
      querystring: 'q=a%20b',
      query: { list: ['1', 2] },
      header: { 'X-A': 'a', Host: 'elsewhere.example' },
      cookie: { c: 'd' },
      body: { n: 1 },
    },
  })
  expect(answer.result?.response).toMatchObject({
    status: 200,
    headers: { 'set-cookie': ['a=1', 'b=2'] },
    body: JSON.stringify({
      method: 'PURGE',
      path: '/a/x%2Fy?q=a%20b&list=1&list=2',
      body: '{"n":1}',
      host: 'elsewhere.example',
      cookie: 'c=d',
      x: 'a',
    }),
  })
})

test('redirects are followed as far as wished, and credentials stay with their server', async () => {
  const { get } = open()
  const seen: unknown[] = []
  const end = await serve(({ method, headers }, response) => {
    seen.push([method, headers.authorization, headers['x-a']])
    response.end('there')
  })
  const start = await serve(({ url }, response) => {
    response.writeHead(302, { Location: url === '/loop' ? '/loop' : `${end}/b` }).end('this way')
  })
  const values = { header: { Authorization: 'Bearer x', 'X-A': '1' } }
  const target = { path: '/a', method: 'POST' }
  expect((await get(`${start}/a`, { target, values })).result?.response).toMatchObject({
    status: 200,
    body: 'there',
    url: `${end}/b`,
  })
  expect(seen).toEqual([['GET', undefined, '1']])
  const stay = await get(`${start}/a`, { runner: { requester: { followRedirects: false } } })
  expect(stay.result?.response).toMatchObject({ status: 302, headers: { location: `${end}/b` } })
  const loop = await get(`${start}/loop`, { runner: { requester: { maxRedirects: 3 } } })
  expect(loop.result?.error).toEqual({ code: 'redirect_limit', message: 'Exceeded maxRedirects (3)' })
})

test('cookies come back to their server with later requests, unless a request does without', async () => {
  const { get } = open()
  const server: RequestListener = ({ url, headers }, response) => {
    if (url === '/login') {
      response.setHeader('Set-Cookie', [
        'session=1; Path=/; HttpOnly',
        'theme=dark; Path=/',
        'x=1; Domain=a.example',
      ])
      response.writeHead(302, { Location: '/home' })
    }
    response.end(headers.cookie ?? 'none')
  }
  const url = await serve(server)
  const bodyOf = async (path: string, options?: Partial<ProtocolSendOptions>) =>
    (await get(url + path, options)).result?.response?.body
  const without = { runner: { requester: { disableCookies: true } } }
  expect(await bodyOf('/login', without)).toBe('none')
  expect(await bodyOf('/home')).toBe('none')
  expect(await bodyOf('/login')).toBe('session=1; theme=dark')
  expect(await bodyOf('/home', { values: { cookie: { theme: 'light' } } })).toBe('theme=light; session=1')
  expect(await bodyOf('/home', without)).toBe('none')
})

test('an answer is never larger than allowed, however small it was on its way', async () => {
  const { get } = open()
  const url = await serve((_, response) => {
    response.setHeader('Content-Encoding', 'gzip')
    response.end(gzipSync(Buffer.alloc(50_000_000)))
  })
  expect((await get(url, { maxResponseSize: 1_000_000 })).result?.error).toEqual({
    code: 'maxResponseSize',
    message: 'Maximum response size reached',
  })
})

test('a server that never answers ends with the time-out, or when the page gives up', async () => {
  const { get, ask } = open()
  const url = await serve(() => {})
  expect((await get(url, { timeoutMs: 100 })).result?.error).toEqual({
    code: 'timeout',
    message: 'Request timed out after 100 ms',
  })
  const waiting = get(url, { timeoutMs: 0 })
  await new Promise((done) => setTimeout(done, 50))
  await ask('session:close', { sessionId: 'one' })
  expect(await waiting).toMatchObject({ success: false })
})

test('failures name their cause', async () => {
  const { get } = open()
  expect((await get('http://127.0.0.1:1/')).error).toBe('connect ECONNREFUSED 127.0.0.1:1')
  expect((await get('http://localhost:1/')).error).toContain('ECONNREFUSED')
  expect((await get('http://nowhere.invalid/')).error).toMatch(/ENOTFOUND|EAI_AGAIN/)
  const rude = await serve((request) => request.socket.destroy())
  expect((await get(rude)).error).toContain('ECONNRESET')
})

test('a certificate is checked, unless the request or a file of the user vouches for it', async () => {
  const { get, ask } = open()
  const url = `https://${await listen(createSecureServer(identity, (_, response) => response.end('safe')))}`
  expect((await get(url)).error).toBe('self-signed certificate (DEPTH_ZERO_SELF_SIGNED_CERT)')
  const careless = await get(url, {
    runner: { requester: { strictSSL: false } },
    transport: { tls: { strictSSL: true } },
  })
  expect(careless.result?.response?.body).toBe('safe')

  const tls = { caEnabled: true, caCertPath: fixture('certificate.pem'), clientCertificates: [] }
  await ask('app-settings:write', { config: { strictSSL: true, tls } })
  expect((await get(url)).result?.response?.body).toBe('safe')
  await ask('app-settings:write', { config: { tls: { ...tls, caCertPath: '/no/such.pem' } } })
  expect((await get(url)).error).toContain('ENOENT')
})

test('a server that wants a client certificate gets the one for its address', async () => {
  const { get } = open()
  const server = createSecureServer({ ...identity, ca: identity.cert, requestCert: true }, (_, response) =>
    response.end('known'),
  )
  const url = `https://${await listen(server)}`
  const tls = { caEnabled: true, caCertPath: fixture('certificate.pem') }
  expect((await get(url, { transport: { tls } })).error).toMatch(/certificate required|ECONNRESET/i)
  const own = {
    host: '127.0.0.1',
    port: '',
    certPath: fixture('certificate.pem'),
    keyPath: fixture('key.pem'),
  }
  const wrong = { host: '*', port: '', certPath: fixture('certificate.pem'), keyPath: '' }
  const answer = await get(url, { transport: { tls: { ...tls, clientCertificates: [wrong, own] } } })
  expect(answer.result?.response?.body).toBe('known')
  const keyless = await get(url, { transport: { tls: { ...tls, clientCertificates: [wrong] } } })
  expect(keyless.result?.error?.code).toBe('AUTH_CONFIGURATION')
})

test('a proxy carries plain and secure requests, but none that are to skip it', async () => {
  const { get } = open()
  const seen: string[] = []
  const proxy = createServer(({ url, headers }, response) => {
    seen.push(`${url} ${headers['proxy-authorization']}`)
    response.end('by proxy')
  })
  proxy.on('connect', ({ url }, socket) => {
    seen.push(`CONNECT ${url}`)
    const [host, port] = url!.split(':')
    const onward = connect(Number(port), host, () => {
      socket.write('HTTP/1.1 200 OK\r\n\r\n')
      onward.pipe(socket).pipe(onward)
    })
    onward.on('error', () => socket.destroy())
    socket.on('error', () => onward.destroy())
  })
  const secure = await listen(createSecureServer(identity, (_, response) => response.end('safe')))
  const direct = await serve((_, response) => response.end('direct'))
  const transport = {
    proxy: {
      mode: 'custom' as const,
      url: `http://${await listen(proxy)}`,
      username: 'me',
      password: 'p:w',
      bypass: `other\n${new URL(direct).host}`,
    },
    tls: { strictSSL: false },
  }
  const bodyOf = async (url: string) => (await get(url, { transport })).result?.response?.body
  expect(await bodyOf('http://some.example/a')).toBe('by proxy')
  expect(await bodyOf(`https://${secure}/`)).toBe('safe')
  expect(await bodyOf(direct)).toBe('direct')
  expect(seen).toEqual([`http://some.example/a Basic ${btoa('me:p:w')}`, `CONNECT ${secure}`])
  const fallback = await get(`https://${secure}/`, {
    transport,
    runner: { requester: { protocolVersion: 'auto' } },
  })
  expect(fallback.warnings).toEqual([expect.stringContaining('HTTP/2 negotiation was disabled')])
})
