import { readFileSync } from 'node:fs'
import { createServer, type IncomingMessage, type RequestListener, type Server } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import { type AddressInfo, connect } from 'node:net'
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
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  onTestFinished(() => {
    server.closeAllConnections?.()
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
export async function serveProxy(): Promise<{ url: string; seen: string[] }> {
  const seen: string[] = []
  const proxy = createServer(({ url, headers }, response) => {
    seen.push(`${url} ${headers['proxy-authorization']}`)
    response.end('by proxy')
  })
  proxy.on('connect', ({ url, headers }, socket) => {
    seen.push(`CONNECT ${url} ${headers['proxy-authorization']}`)
    const [host, port] = url!.split(':')
    const onward = connect(Number(port), host, () => {
      socket.write('HTTP/1.1 200 OK\r\n\r\n')
      onward.pipe(socket).pipe(onward)
    })
    onward.on('error', () => socket.destroy())
    socket.on('error', () => onward.destroy())
  })
  return { url: `http://${await listen(proxy)}`, seen }
}
