/*
 * Sends requests through the protocol to servers on this machine and checks both ends: what the
 * server saw of method, path, headers, body and connection, and what comes back as the answer. A
 * test opens a protocol, starts a server that notes or echoes what it gets, and compares that with
 * the result of send. Cookies and open connections outlast a single send, so within a test the
 * order of requests matters, and several of them are there only to show what an earlier one has
 * left behind. Redirects, certificates, client certificates and proxies are tried in the same way.
 */
import { writeFileSync } from 'node:fs'
import { createServer, type RequestListener, type Server } from 'node:http'
import { createSecureServer } from 'node:http2'
import { createServer as createHttpsServer } from 'node:https'
import { createServer as createNetServer } from 'node:net'
import { join } from 'node:path'
import { TLSSocket } from 'node:tls'
import { gzipSync } from 'node:zlib'
import { expect, test } from 'vitest'
import type { ProtocolSendOptions } from '../../bridge/services/protocol'
import { useEngine } from './test/engine-for-tests'
import { homeFor, openProtocol, type SentOptions } from './test/open-protocol'
import {
  bodyOf,
  echo,
  fixture,
  identity,
  listen,
  serve,
  serveProxy,
  serveSecurely,
  serveSocks,
} from './test/servers'
import { digest, guardedBy, ntlm } from './test/verifiers'

const engine = useEngine()

test('who asks for the head alone gets no more of the page that it leads to', async () => {
  const { send } = openProtocol(engine)
  const seen: string[] = []
  const url = await serve(({ method, url }, response) => {
    seen.push(`${method} ${url}`)
    response.writeHead(url === '/a' ? 303 : 200, { Location: '/b' }).end()
  })
  await send(url, { target: { path: '/a', method: 'HEAD' } })
  await send(url, { target: { path: '/a', method: 'PUT' } })
  // After a 303 a PUT goes on as GET, but a HEAD stays a HEAD. As GET it would fetch a body that
  // nobody has asked for.
  expect(seen).toEqual(['HEAD /a', 'HEAD /b', 'PUT /a', 'GET /b'])
})

test('an answer may be as large as the limit, and no larger', async () => {
  const { send } = openProtocol(engine)
  const url = await serve((_, response) => response.end('12345'))
  expect((await send(url, { maxResponseSize: 5 })).result.response?.body).toBe('12345')
  // Five bytes against a limit of four. Going beyond it is told by a code of its own, so it can be
  // told apart from a failed connection.
  expect((await send(url, { maxResponseSize: 4 })).result.error?.code).toBe('maxResponseSize')
})

test('a request goes out as it was made, and the answer comes back as text', async () => {
  const { send } = openProtocol(engine)
  const url = await serve((request, response) => {
    response.setHeader('Set-Cookie', ['a=1', 'b=2'])
    // Plain objects inherit something by this name, so the header would be mixed up with it if a
    // mere lookup decided whether a name is already there.
    response.setHeader('constructor', 'x')
    // The body goes out compressed and is expected below as plain text, so it has to be unpacked
    // on the way.
    response.setHeader('Content-Encoding', 'gzip')
    let body = ''
    request.on('data', (data) => (body += data))
    request.on('end', () => {
      const { method, url: path, headers } = request
      const { host, cookie, 'x-a': x } = headers
      response.end(gzipSync(JSON.stringify({ method, path, body, host, cookie, x })))
    })
  })
  // The path has to arrive as it was typed. Parsing it as a URL would drop the segment '.', and
  // encoding it once more would spoil %2f. Only {id} is filled in, and the slash of its value
  // becomes %2F, so that it stays one segment.
  const answer = await send(url, {
    target: { path: "/a/{id}/./b%2f('c')", method: 'PURGE' },
    values: {
      path: { id: 'x/y' },
      querystring: 'q=a%20b',
      query: { list: ['1', 2] },
      header: { 'X-A': 'a', Host: 'elsewhere.example' },
      cookie: { c: 'd' },
      body: { n: 1 },
    },
  })
  expect(answer).toMatchObject({ success: true, events: [], warnings: [] })
  // The query string that was typed comes first, the single parameters after it. A list gives one
  // pair for each item, so ['1', 2] becomes list=1&list=2.
  expect(answer.result.response).toMatchObject({
    status: 200,
    statusText: 'OK',
    headers: { 'Set-Cookie': ['a=1', 'b=2'], constructor: 'x' },
    body: JSON.stringify({
      method: 'PURGE',
      path: "/a/x%2Fy/./b%2f('c')?q=a%20b&list=1&list=2",
      body: '{"n":1}',
      host: 'elsewhere.example',
      cookie: 'c=d',
      x: 'a',
    }),
  })
})

// The last two columns are the body as text and the media as a data URL. A PNG or PDF has only
// media, an SVG has both since it is text as well, and an empty picture has neither. The last row
// shows that the type decides and not what the text says. Parameters such as x=1 are left out of
// the data URL.
test.each([
  ['image/png', Buffer.from([0x89, 0x50, 0xff, 0x00]), '', 'data:image/png;base64,iVD/AA=='],
  ['application/pdf; x=1', Buffer.from('%PDF'), '', 'data:application/pdf;base64,JVBERg=='],
  ['image/svg+xml', Buffer.from('<svg/>'), '<svg/>', 'data:image/svg+xml;base64,PHN2Zy8+'],
  ['image/png', Buffer.alloc(0), '', undefined],
  ['text/plain', Buffer.from('image/png'), 'image/png', undefined],
])('a body of %s comes back as what it is', async (type, bytes, body, media) => {
  const { send } = openProtocol(engine)
  const url = await serve((_, response) => response.setHeader('Content-Type', type).end(bytes))
  const { response } = (await send(url)).result
  expect([response?.body, response?.media]).toEqual([body, media])
})

test('an empty body is a body, a large one with variables too', async () => {
  const { send } = openProtocol(engine)
  // Answers with the announced length and the first 20 bytes, so that the large body need not come
  // back.
  const url = await serve(async (request, response) =>
    response.end(`${request.headers['content-length']} ${(await bodyOf(request)).subarray(0, 20)}`),
  )
  const sent = async (body: string) => {
    const values = { header: { 'Content-Type': 'application/json' }, body }
    const answer = await send(url, { target: { path: '/', method: 'POST' }, variables: { a: '"' }, values })
    return answer.result.response?.body ?? answer.error
  }
  // Four characters three million times are 12,000,000. The JSON around them, in which {{a}} has
  // become an escaped quote, adds 20, which gives the 12000020 below.
  const file = 'QUJD'.repeat(3_000_000)
  expect(await sent(`{"a":"{{a}}","file":"${file}"}`)).toBe(`12000020 {"a":"\\"","file":"QU`)
  // A request without a body would have no content-length, and the answer would begin with
  // undefined.
  expect(await sent('')).toBe('0 ')
})

test('an answer is shown, though it leads nowhere', async () => {
  const { send } = openProtocol(engine)
  // No URL can be made of this address, so the redirect itself has to serve as the answer.
  const lost = await serve((_, response) => response.writeHead(302, { Location: 'http://[' }).end('lost'))
  expect((await send(lost)).result.response).toMatchObject({ status: 302, body: 'lost' })
  const upgraded = createServer()
  // Writes the head and leaves the socket open. Whoever waits for an end before showing the status
  // would wait in vain.
  upgraded.on('upgrade', (_, socket) =>
    socket.write('HTTP/1.1 101 Switching Protocols\r\nConnection: Upgrade\r\nUpgrade: chat\r\n\r\n'),
  )
  const headers = { Connection: 'Upgrade', Upgrade: 'chat' }
  const answer = await send(`http://${await listen(upgraded)}`, { values: { header: headers } })
  expect(answer.result.response?.status).toBe(101)
})

test.each(['GET', 'HEAD', 'TRACE', 'QUERY', 'CONNECT'])('%s goes out, with a body too', async (method) => {
  const { send } = openProtocol(engine)
  const seen: unknown[] = []
  const answer: RequestListener = (request, response) => {
    // A body that gets lost leaves seen empty, for the method is noted only along with data.
    request.on('data', (data) => seen.push(request.method, String(data)))
    request.on('end', () => response.end())
  }
  const server = createServer(answer)
  // Node hands CONNECT to this event and not to the request listener. No body is read here. The
  // header has the same value as the body of the others, so one expectation fits all the methods.
  server.on('connect', ({ method, headers }, socket) => {
    seen.push(method, headers['x-a'])
    socket.end('HTTP/1.1 405 Not here\r\nContent-Length: 2\r\n\r\nno')
  })
  const sent = await send(`http://${await listen(server)}`, {
    target: { path: '/a', method },
    values: { header: { 'X-A': 'x' }, body: 'x' },
  })
  expect(sent.result.response?.status).toBe(method === 'CONNECT' ? 405 : 200)
  expect(seen).toEqual([method, 'x'])
})

test('redirects are followed as far as wished, and credentials stay with their server', async () => {
  const { send } = openProtocol(engine)
  const seen: unknown[] = []
  const end = await serve(({ method, headers }, response) => {
    // Takes out what a client adds by itself. The rest is what was carried along from the request,
    // so a header that went too far shows up in seen.
    const { host, connection, accept, 'accept-encoding': _, 'user-agent': __, ...others } = headers
    seen.push([method, others])
    response.end('there')
  })
  let loops = 0
  const start = await serve(({ url }, response) => {
    if (url === '/loop') loops++
    response.writeHead(302, { Location: url === '/loop' ? '/loop' : `${end}/b` }).end('this way')
  })
  const target = { path: '/a', method: 'POST' }
  // Credentials under names other than Authorization. X-Login does not sound like one, only its
  // value looks the part.
  const keys = {
    'X-API-Key': 'k',
    'PRIVATE-TOKEN': 'k',
    'Ocp-Apim-Subscription-Key': 'k',
    'X-Login': 'Basic eA==',
  }
  // These describe the body and have to go with it when the 302 turns the POST into a GET.
  const aboutBody = { 'Content-Type': 'text/csv', 'Content-Language': 'de' }
  const header = { Authorization: 'Bearer x', ...keys, ...aboutBody, 'X-A': '1' }
  const values = { header, body: 'x' }
  expect((await send(start, { target, values })).result.response).toMatchObject({
    status: 200,
    body: 'there',
    url: `${end}/b`,
  })
  await send(start, { target, values: {}, auth: { type: 'bearer', token: 'secret' } })
  // The redirect leads to another server, so of all the headers only X-A arrives. The second send
  // has its token from auth instead of a header, and that does not go along either.
  expect(seen).toEqual([
    ['GET', { 'x-a': '1' }],
    ['GET', {}],
  ])
  const stay = await send(start, { runner: { requester: { followRedirects: false } } })
  expect(stay.result.response).toMatchObject({ status: 302, headers: { Location: `${end}/b` } })
  // Nothing was followed, so the address is the one that was asked for, and there is none that led
  // to it.
  expect([stay.result.response?.url, stay.result.response?.redirectedFrom]).toEqual([`${start}/`, undefined])
  await send(`${start}/loop`, { runner: { requester: { maxRedirects: 2 } } })
  expect(loops, 'the first request and two redirects').toBe(3)
})

// 301 turns a POST into a GET and 303 does so with a PUT, and then body and content type are
// dropped together. 302 leaves a PUT as it is, and 307 and 308 keep method, type and body.
test.each([
  [301, 'POST', 'GET '],
  [302, 'PUT', 'PUT text/csv x'],
  [303, 'PUT', 'GET '],
  [307, 'POST', 'POST text/csv x'],
  [308, 'PATCH', 'PATCH text/csv x'],
])('after %i a %s goes on as %s, to the host that it is led to', async (status, method, expected) => {
  const { send } = openProtocol(engine)
  const end = await serve(async (request, response) => {
    const { 'content-type': type = '', host } = request.headers
    response.end(`${host} ${`${request.method} ${type} ${await bodyOf(request)}`.trim()}`)
  })
  const start = await serve((_, response) => response.writeHead(status, { Location: end }).end())
  // The typed Host is meant for the first server only. If it were carried along, the answer would
  // begin with typed.example and not with the host of end.
  const header = { 'Content-Type': 'text/csv', Host: 'typed.example' }
  const answer = await send(start, { target: { path: '/', method }, values: { header, body: 'x' } })
  expect(answer.result.response?.body).toBe(`${new URL(end).host} ${expected.trim()}`)
})

test('who signs in over a sealed line is not signed in on an open one at the same address', async () => {
  const { send } = openProtocol(engine)
  const seen: string[] = []
  const answer: RequestListener = ({ socket, url, headers }, response) => {
    const scheme = socket instanceof TLSSocket ? 'https' : 'http'
    seen.push(`${scheme} ${url} ${headers.authorization}`)
    if (url === '/a') response.writeHead(307, { Location: `http://${headers.host}/b` })
    response.end()
  }
  // Both servers sit behind one port: a plain TCP server takes the connection, looks at its first
  // byte and hands the socket to the one that fits. So the two addresses differ in nothing but the
  // scheme.
  const [open, sealed] = [createServer(answer), createHttpsServer(identity, answer)]
  const host = await listen(
    // The first byte of a sealed line is always the same.
    createNetServer((socket) =>
      socket.once('readable', () => {
        const first = socket.read(1) as Buffer | null
        // A socket that closes without having sent a byte becomes readable too. There is nothing
        // to hand on then.
        if (!first) return
        // The server has to read the line from its very first byte, or neither the handshake nor
        // the request would make sense to it.
        socket.unshift(first)
        // Plain HTTP begins with the name of a method, so its first byte is a letter, such as 71
        // for the G of GET, and can't be 22.
        const server = first[0] === 22 ? sealed : open
        server.emit('connection', socket)
      }),
    ),
  )
  const auth = { type: 'basic', username: 'ann', password: 'abc' } as const
  await send(`https://${host}/a`, { auth, network: { tls: { strictSSL: false } } })
  // Host and port are the same for both requests, and still the header is missing from the second:
  // the scheme counts when it is decided whom the credentials belong to.
  expect(seen).toEqual([`https /a Basic ${btoa('ann:abc')}`, 'http /b undefined'])
})

test('a connection for which somebody has vouched carries no requests of others', async () => {
  const { send } = openProtocol(engine)
  // Sockets on which a sign-in has succeeded. It holds them weakly, so closed ones are not kept
  // for its sake.
  const known = new WeakSet<object>()
  const verify = ntlm('ann', 'OFFICE', '8846f7eaee8fb117ad06bdd830b7586c')
  const url = await serve(
    guardedBy(async (signed) => {
      const { socket } = signed.request
      // NTLM vouches for the connection and not for a single request, so this server lets in
      // whatever arrives on a known socket. A request without auth that went out on such a line
      // would get 200.
      const verdict = known.has(socket) || (await verify(signed))
      if (verdict === true) known.add(socket)
      return verdict
    }),
  )
  const auth = {
    type: 'ntlm',
    parameters: { username: 'ann', password: 'password', domain: 'office' },
  } as const
  const statusOf = async (options: SentOptions) => (await send(url, options)).result.response?.status
  // The sends run one after another, as each is awaited before the next begins. The 401 in the
  // middle shows that the request without auth got another line than the one just signed in.
  expect([await statusOf({ auth }), await statusOf({}), await statusOf({ auth })]).toEqual([200, 401, 200])
})

test('cookies come back to their server with later requests of their document, unless one does without', async () => {
  const { send } = openProtocol(engine)
  const url = await serve(({ url, headers }, response) => {
    if (url === '/login') {
      // The last one names a domain that is not this server's, so it must not be kept.
      response.setHeader('Set-Cookie', [
        'session=1; Path=/; HttpOnly',
        'theme=dark; Path=/',
        'x=1; Domain=a.example',
      ])
      response.writeHead(302, { Location: '/home' })
    }
    response.end(headers.cookie ?? 'none')
  })
  // Within this test it stands in for the imported bodyOf. Requests belong to the document bank
  // unless the options name another home.
  const bodyOf = async (path: string, options?: Partial<ProtocolSendOptions>) =>
    (await send(url + path, { home: homeFor('bank'), ...options })).result.response?.body
  const without = { runner: { requester: { disableCookies: true } } }
  expect(await bodyOf('/login', without)).toBe('none')
  // The send before did without cookies, and that also means that none were kept. Otherwise
  // session would turn up here.
  expect(await bodyOf('/home')).toBe('none')
  // The cookies of /login are already there when the redirect asks for /home, within the same
  // send.
  expect(await bodyOf('/login')).toBe('session=1; theme=dark')
  // A cookie that the request brings itself takes the place of the kept one by the same name, so
  // theme is light and comes only once. The other is added to it.
  expect(await bodyOf('/home', { values: { cookie: { theme: 'light' } } })).toBe('theme=light; session=1')
  expect(await bodyOf('/home', without)).toBe('none')
  expect(await bodyOf('/home', { home: homeFor('game') })).toBe('none')
  const asks = `pm.sendRequest("${url}/home", (error, response) => console.log(response.text(), pm.cookies.toObject()))`
  const script = await send(`${url}/home`, { home: homeFor('game'), scripts: { after: asks } })
  // Neither the request that the script sends nor pm.cookies shows what belongs to bank, although
  // the server is the same.
  expect(script.result.scripts?.console[0]?.messages).toEqual(['none', {}])
  const before = await send(`${url}/home`, {
    home: homeFor('bank'),
    scripts: { before: 'console.log(pm.cookies.get("session"))', after: '' },
  })
  // HttpOnly hides a cookie from the scripts of a web page, not from those of a request.
  expect(before.result.scripts?.console[0]?.messages).toEqual(['1'])
})

test('forms are encoded as their type says, files with them', async () => {
  const { send } = openProtocol(engine)
  const url = await serve(echo)
  const post = async (type: string, body: unknown) => {
    const target = { path: '/', method: 'POST' }
    const answer = await send(url, { target, values: { header: { 'Content-Type': type }, body } })
    // If the send fails, its message ends up in JSON.parse, which stumbles over it, and the test
    // fails right here.
    return JSON.parse(answer.result.response?.body ?? answer.error!)
  }
  // Pairs instead of an object, since a name may come more than once.
  const plain = await post('application/x-www-form-urlencoded', [
    ['a', 'b c'],
    ['a', '&'],
  ])
  expect(plain.body).toBe('a=b+c&a=%26')
  // A file may bring a name in the fourth place of its entry. Without one, the last part of its
  // path is used, here certificate.pem.
  const { headers, body } = await post('multipart/form-data', [
    ['a"b', '1'],
    ['file', { __file: fixture('certificate.pem') }, '', 'my "own".pem'],
    ['other', { __file: fixture('certificate.pem') }],
  ])
  // The boundary between the parts is told only in the content type, so the header that the server
  // saw has to go with the body.
  const form = await new Response(body, { headers: { 'Content-Type': headers['content-type'] } }).formData()
  expect(form.get('a"b')).toBe('1')
  const file = form.get('file') as File
  expect([file.name, (form.get('other') as File).name]).toEqual(['my "own".pem', 'certificate.pem'])
  expect(Buffer.from(await file.arrayBuffer())).toEqual(identity.cert)
})

test('a large file goes out as it is read, once more after a challenge', async () => {
  const { send, folder } = openProtocol(engine)
  const path = join(folder, 'large.bin')
  writeFileSync(path, Buffer.alloc(5_000_000, 'x'))
  const seen: string[] = []
  const verify = digest('MD5', 'ann', 'abc')
  const url = await serve(
    guardedBy((signed) => {
      // Runs for the request that is challenged and again for the signed one, so seen gets a line
      // for each with the announced length and the length that arrived.
      seen.push(`${signed.request.headers['content-length']} ${signed.body.length}`)
      return verify(signed)
    }),
  )
  const answer = await send(url, {
    target: { path: '/', method: 'PUT' },
    auth: { type: 'digest', parameters: { username: 'ann', password: 'abc' } },
    values: { header: { 'Content-Type': 'multipart/form-data' }, body: [['file', { __file: path }]] },
  })
  expect(answer.result.response?.status).toBe(200)
  const length = Number(seen[0]?.split(' ')[1])
  // The form puts lines of its own around the file, so the body is larger than the file alone.
  expect(length).toBeGreaterThan(5_000_000)
  // Both requests carried the whole body. Had the second gone on where the first had stopped
  // reading, fewer bytes than announced would have come.
  expect(seen).toEqual([`${length} ${length}`, `${length} ${length}`])
})

test('a line that the server has given up meanwhile is replaced by a new one', async () => {
  const { send } = openProtocol(engine)
  const used = new Set<unknown>()
  const url = await serve(({ socket }, response) => {
    // A socket seen before means that the line was used again. It is cut without a word of an
    // answer, as by a server that closes idle lines just when a request comes in.
    if (used.has(socket)) return void socket.destroy()
    used.add(socket)
    response.end('here')
  })
  expect((await send(url)).result.response?.body).toBe('here')
  expect((await send(url)).result.response?.body).toBe('here')
  // Each answer came over its own socket, and the sender noticed nothing of the one that broke.
  expect(used.size).toBe(2)
})

test('a newer HTTP is spoken where the server can', async () => {
  const { send } = openProtocol(engine)
  // Speaks both versions on one port, so the choice is up to the client.
  const modern = createSecureServer({ ...identity, allowHTTP1: true }, ({ httpVersion }, response) =>
    response.end(httpVersion),
  )
  const url = `https://${await listen(modern as unknown as Server)}`
  const versionWith = async (protocolVersion: 'http1' | 'http2' | 'auto', address = url) => {
    const answer = await send(address, { runner: { requester: { strictSSL: false, protocolVersion } } })
    return answer.result.response?.body
  }
  // The same address is asked three times in a row. A line opened for one version must not serve a
  // request that wants another.
  expect([await versionWith('http1'), await versionWith('http2'), await versionWith('auto')]).toEqual([
    '1.1',
    '2.0',
    '2.0',
  ])
  const old = await serveSecurely(({ httpVersion }, response) => response.end(httpVersion))
  expect(await versionWith('auto', old)).toBe('1.1')
})

test('a certificate is checked, unless the request or a file of the user vouches for it', async () => {
  const { send, ask } = openProtocol(engine)
  const url = await serveSecurely((_, response) => response.end('safe'))
  // The two settings contradict each other, and the one of the request itself wins over that of
  // the network.
  const careless = await send(url, {
    runner: { requester: { strictSSL: false } },
    network: { tls: { strictSSL: true } },
  })
  expect(careless.result.response?.body).toBe('safe')
  // A line that nobody has checked serves no careful request.
  expect((await send(url)).error).toContain('DEPTH_ZERO_SELF_SIGNED_CERT')

  const tls = { caEnabled: true, caCertPath: fixture('certificate.pem'), clientCertificates: [] }
  // From here on the certificate comes from the settings of the app, for the sends below bring no
  // options of their own.
  await ask('app-settings:write', { config: { strictSSL: true, tls } })
  expect((await send(url)).result.response?.body).toBe('safe')
  await ask('app-settings:write', { config: { tls: { ...tls, caCertPath: '/no/such.pem' } } })
  // A file that can't be read stops the request with the reason, instead of going on as if no
  // certificate had been named.
  expect((await send(url)).error).toContain('ENOENT')
})

test('a server that wants a client certificate gets the one for its address', async () => {
  const { send } = openProtocol(engine)
  // The certificate vouches for itself, so the server can take the same one as the authority for
  // its clients.
  const url = await serveSecurely((_, response) => response.end('known'), {
    ca: identity.cert,
    requestCert: true,
  })
  const tls = { caEnabled: true, caCertPath: fixture('certificate.pem') }
  const own = {
    host: '127.0.0.1',
    port: '',
    certPath: fixture('certificate.pem'),
    keyPath: fixture('key.pem'),
  }
  // Fits any host but has no key, so it can't be used to sign in.
  const wrong = { host: '*', port: '', certPath: fixture('certificate.pem'), keyPath: '' }
  // The one that can't be used comes first and would fit by its *. That the request succeeds shows
  // that the entry with the exact host is preferred, whatever the order.
  const answer = await send(url, { network: { tls: { ...tls, clientCertificates: [wrong, own] } } })
  expect(answer.result.response?.body).toBe('known')
  // Nor does one on which somebody has shown a certificate.
  expect((await send(url, { network: { tls } })).error).toContain('CERTIFICATE_REQUIRED')
  const keyless = await send(url, { network: { tls: { ...tls, clientCertificates: [wrong] } } })
  // Now the entry without a key is the only one that fits. It is reported as a mistake in the
  // configuration and not passed over in silence.
  expect(keyless.result.error?.code).toBe('AUTH_CONFIGURATION')
})

test('a proxy carries plain and secure requests, but none that are to skip it', async () => {
  const { send } = openProtocol(engine)
  const proxy = await serveProxy()
  const secure = await serveSecurely((_, response) => response.end('safe'))
  const direct = await serve((_, response) => response.end('direct'))
  // The list of hosts to skip has one on each line, and the second is the host of direct together
  // with its port.
  const network = {
    proxy: {
      mode: 'custom' as const,
      url: proxy.url,
      username: 'me',
      password: 'p:w',
      bypass: `other\n${new URL(direct).host}`,
    },
    tls: { strictSSL: false },
  }
  const bodyOf = async (url: string) => (await send(url, { network })).result.response?.body
  expect(await bodyOf('http://some.example/a')).toBe('by proxy')
  expect(await bodyOf(secure)).toBe('safe')
  expect(await bodyOf(direct)).toBe('direct')
  // The password has a colon of its own. Only the first one divides name and password, so it goes
  // in as it is.
  const credentials = `Basic ${btoa('me:p:w')}`
  // direct is missing from the list, as it should be. Of the secure request the proxy sees only
  // the host to connect to, since everything after that is sealed.
  expect(proxy.seen).toEqual([
    `http://some.example/a ${credentials}`,
    `CONNECT ${new URL(secure).host} ${credentials}`,
  ])
  // auto would try for HTTP/2, which is ruled out by the proxy. The answer says so in a warning.
  const fallback = await send(secure, { network, runner: { requester: { protocolVersion: 'auto' } } })
  expect(fallback.warnings).toEqual([
    'Custom CA certificates, client certificates, or a proxy require HTTP/1.1; HTTP/2 negotiation was disabled for this request.',
  ])
})

test('requests take turns through proxies of every kind and past them, and each finds its way', async () => {
  const { send } = openProtocol(engine)
  // Collects the headers meant for a proxy that have reached a server after all.
  const told: string[] = []
  const says =
    (word: string): RequestListener =>
    ({ headers }, response) => {
      told.push(...Object.keys(headers).filter((name) => name.startsWith('proxy-')))
      response.end(word)
    }
  const plain = await serve(says('plain'))
  const secure = await serveSecurely(says('secure'))
  const [proxy, secureProxy, socks] = [await serveProxy(), await serveProxy('https'), await serveSocks()]
  // The password looks half encoded: decoding would make an A of %41, and decodeURIComponent would
  // throw at the lone % at its end. It has to reach each proxy exactly as typed. Without a url the
  // proxy is off.
  const by = (url?: string, password = 'a%41 %') => ({
    proxy: url ? { mode: 'custom' as const, url, username: 'me', password } : { mode: 'off' as const },
    tls: { caEnabled: true, caCertPath: fixture('certificate.pem') },
  })
  const ways = [by(secureProxy.url), by(), by(`socks5://${socks.host}`), by(proxy.url)]
  const answers = []
  // The round is made twice, so the second time the lines of all the ways are already open. An
  // answer out of place means that a request took the line of another way.
  for (const network of [...ways, ...ways])
    for (const url of [plain, secure]) {
      const { result, error } = await send(url, { network })
      answers.push(result?.response?.body ?? result?.error?.message ?? error)
    }
  // For each way first the plain address, then the secure one. An HTTP proxy answers the plain
  // request itself, while SOCKS only passes bytes on, so there the server answers.
  const round = ['by proxy', 'secure', 'plain', 'secure', 'plain', 'secure', 'by proxy', 'secure']
  expect(answers).toEqual([...round, ...round])
  const credentials = `Basic ${btoa('me:a%41 %')}`
  expect([...secureProxy.seen, ...proxy.seen].filter((line) => !line.endsWith(` ${credentials}`))).toEqual([])
  expect(new Set(socks.seen)).toEqual(new Set(['me:a%41 % 127.0.0.1']))
  expect(told, 'what is for the proxy alone').toEqual([])

  // Who has another password is let in by it, and not by a line that still stands.
  await send(secure, { network: by(proxy.url, 'new') })
  // The tunnel from the round above leads to the same server and might still be open. A new line
  // in seen shows that it was not taken, as its password was another.
  expect(proxy.seen.at(-1)).toContain(btoa('me:new'))
})

test("a proxy's certificate counts for the proxy, whatever server is asked for", async () => {
  const { send } = openProtocol(engine)
  const { url, seen } = await serveProxy('https')
  const network = {
    proxy: { mode: 'custom' as const, url },
    tls: { caEnabled: true, caCertPath: fixture('certificate.pem') },
  }
  // Names under .invalid lead nowhere, so this answer can only come from the proxy. Its
  // certificate has to be measured by the proxy's own address, not by this name.
  expect((await send('http://some.invalid/a', { network })).result.response?.body).toBe('by proxy')
  // No server stands behind this name, so the answer doesn't matter. It is enough that the proxy
  // was reached and asked for a tunnel.
  await send('https://some.invalid/b', { network })
  // No user is set for the proxy, so its lines end in undefined where the credentials would be,
  // and that is cut off.
  expect(seen.map((line) => line.split(' undefined')[0])).toEqual([
    'http://some.invalid/a',
    'CONNECT some.invalid:443',
  ])
})
