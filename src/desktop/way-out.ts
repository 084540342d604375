import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { Socket } from 'node:net'
import { pipeline } from 'node:stream'
import { pipeline as passOn } from 'node:stream/promises'
import { TLSSocket } from 'node:tls'
import { listenLocally } from '../host/listen-locally'
import { readCertificates } from '../host/network/certificates'
import { chooseProxy } from '../host/network/choose-proxy'
import { failureText } from '../host/network/failure-text'
import { openDispatcher } from '../host/network/open-dispatcher'
import { openLine } from '../host/network/open-line'
import { isOwnUser } from '../host/network/own-user'
import { isWidelyTrusted } from '../host/network/system-certificates'
import type { Transport } from '../host/network/transport'
import type { OwnIdentity } from './own-identity'

/**
 * A proxy on this machine through which a browser goes out as the user's requests do. It knows neither the company's
 * certificates nor the user's own, nor what every kind of proxy asks for: here these count.
 */
export async function openWayOut(transport: Transport, identity: OwnIdentity) {
  let problem = ''
  const server = createServer((request, response) =>
    forward(request, response).catch((error) => {
      problem = failureText(error)
      response.destroy()
    }),
  )
  server.on('connect', async ({ url: target }, client: Socket) => {
    client.on('error', () => client.destroy())
    try {
      if (!(await isOwnUser(client))) return client.destroy()
      const { line, isOpened } = await lineTo(target!)
      client.write('HTTP/1.1 200 OK\r\n\r\n')
      const near = isOpened ? new TLSSocket(client, { ...identity, isServer: true }) : client
      const ended = () => {}
      pipeline(near, line, ended)
      pipeline(line, near, ended)
    } catch (error) {
      problem = failureText(error)
      client.end('HTTP/1.1 502 Bad Gateway\r\n\r\n')
    }
  })

  /** The browser looks at certificates itself wherever it would come to the same verdict. */
  async function lineTo(target: string): Promise<{ line: Socket; isOpened: boolean }> {
    const plain = new URL(`http://${target}`)
    const url = new URL(`${plain.port ? 'https' : 'http'}://${target}`)
    const proxy = await chooseProxy(url, transport.proxy)
    const line = await openLine(url, proxy, transport)
    if (!(line instanceof TLSSocket)) return { line, isOpened: false }
    const own = (await readCertificates(url, transport))?.own
    if (own || !isWidelyTrusted(line)) return { line, isOpened: true }
    line.destroy()
    return { line: await openLine(plain, proxy, transport), isOpened: false }
  }

  async function forward(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (!(await isOwnUser(request.socket))) return void response.destroy()
    const { origin, pathname, search } = new URL(request.url!)
    const dispatcher = await openDispatcher(new URL(origin), transport)
    const headers = Object.entries(request.headers).filter(([name]) => !ofLine.test(name))
    const hasBody = 'content-length' in request.headers || 'transfer-encoding' in request.headers
    try {
      const answer = await dispatcher.request({
        origin,
        path: pathname + search,
        method: request.method as 'GET',
        headers: Object.fromEntries(headers),
        body: hasBody ? request : null,
      })
      response.writeHead(answer.statusCode, answer.headers)
      await passOn(answer.body, response)
    } finally {
      void dispatcher.destroy()
    }
  }

  return {
    address: await listenLocally(server),
    /** Why the last line that failed did. */
    problem: () => problem,
    close() {
      server.close()
      server.closeAllConnections()
    },
  }
}

/** What speaks of one line alone. */
const ofLine = /^(?:connection|keep-alive|proxy-|te$|trailer|transfer-encoding|upgrade$|expect$)/
