/*
 * Starts small servers on the loopback address for tests: plain and secure HTTP, an HTTP proxy and
 * a SOCKS proxy. They all start through `listen`, which also arranges their end. The proxies hand
 * out their `seen` list at once and go on adding to it, so a test reads it after its requests.
 */
import { readFileSync } from 'node:fs'
import {
  createServer,
  type Server as HttpServer,
  type IncomingMessage,
  type RequestListener,
} from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import { type AddressInfo, connect, createServer as createNetServer, type Server } from 'node:net'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'

export const fixture = (name: string) => join(import.meta.dirname, '../fixtures', name)

/** Self-signed, for 127.0.0.1. */
export const identity = {
  key: readFileSync(fixture('key.pem')),
  cert: readFileSync(fixture('certificate.pem')),
}

/** On a free port of the loopback address until the test ends. Answers host and port. */
export async function listen(server: Server): Promise<string> {
  // Port 0 lets the system pick a free port, so servers running side by side don't collide.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  // Vitest takes this hook only inside a running test, so servers can't be started at the top
  // level of a file.
  onTestFinished(() => {
    // `close` alone would wait for connections that are kept alive. Servers made by `node:net`
    // don't have this method, hence the check.
    if ('closeAllConnections' in server) (server as HttpServer).closeAllConnections()
    server.close()
  })
  return `127.0.0.1:${(server.address() as AddressInfo).port}`
}

export const serve = async (answer: RequestListener): Promise<string> =>
  `http://${await listen(createServer(answer))}`

export const serveSecurely = async (answer: RequestListener, options: object = {}): Promise<string> =>
  `https://${await listen(createSecureServer({ ...identity, ...options }, answer))}`

export async function bodyOf(request: IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = []
  for await (const chunk of request) chunks.push(chunk)
  return Buffer.concat(chunks)
}

/** Says what has arrived. */
export const echo: RequestListener = async (request, response) => {
  const { method, url, headers } = request
  const body = (await bodyOf(request)).toString()
  response.setHeader('Content-Type', 'application/json')
  response.end(JSON.stringify({ method, url, headers, body }))
}

/** A proxy for plain requests and tunnels. `seen` lists what came through. */
export async function serveProxy(
  scheme: 'http' | 'https' = 'http',
): Promise<{ url: string; seen: string[] }> {
  const seen: string[] = []
  const proxy = scheme === 'https' ? createSecureServer(identity) : createServer()
  proxy.on('request', ({ url, headers }, response) => {
    seen.push(`${url} ${headers['proxy-authorization']}`)
    response.end('by proxy')
  })
  proxy.on('connect', ({ url, headers }, socket) => {
    seen.push(`CONNECT ${url} ${headers['proxy-authorization']}`)
    const [host, port] = url!.split(':')
    const onward = connect(Number(port), host, () => {
      // Said only once the onward connection stands, because the client starts to speak through
      // the tunnel after it.
      socket.write('HTTP/1.1 200 OK\r\n\r\n')
      onward.pipe(socket).pipe(onward)
    })
    // Each side takes the other down. Without a listener, an `error` event would be thrown and end
    // the process.
    onward.on('error', () => socket.destroy())
    socket.on('error', () => onward.destroy())
  })
  return { url: `${scheme}://${await listen(proxy)}`, seen }
}

/** A SOCKS proxy that wants a name and a password, and answers the addresses that it led to. */
export async function serveSocks(): Promise<{ host: string; seen: string[] }> {
  const seen: string[] = []
  const proxy = createNetServer(async (client) => {
    // Reads one step of the handshake. The socket is paused between steps, so bytes that come
    // early wait for the next call instead of being lost. Each step is expected to arrive in one
    // piece.
    const next = () =>
      new Promise<Buffer>((heard) => {
        client.once('data', (said) => {
          client.pause()
          heard(said)
        })
        client.resume()
      })
    client.on('error', () => {})
    await next()
    // Version 5, method 2: name and password.
    client.write(Buffer.from([5, 2]))
    const login = await next()
    // The name's length stands in byte 1 and the password's length right after the name. For `ann`
    // the name fills bytes 2 to 4 and the password starts at 6.
    const name = login.subarray(2, 2 + login[1]!).toString()
    const password = login.subarray(3 + name.length).toString()
    client.write(Buffer.from([1, 0]))
    const wanted = await next()
    // Address type 3 is a name with its length in byte 4; otherwise four bytes of an IPv4 address
    // are read.
    const isName = wanted[3] === 3
    const host = isName ? wanted.subarray(5, 5 + wanted[4]!).toString() : wanted.subarray(4, 8).join('.')
    seen.push(`${name}:${password} ${host}`)
    // The port is in the last two bytes. A name is never looked up but leads to the loopback
    // address, so tests can use invented hosts.
    const onward = connect(wanted.readUInt16BE(wanted.length - 2), isName ? '127.0.0.1' : host, () => {
      client.write(Buffer.from([5, 0, 0, 1, 0, 0, 0, 0, 0, 0]))
      onward.pipe(client).pipe(onward)
    })
    onward.on('error', () => client.destroy())
  })
  return { host: await listen(proxy), seen }
}
