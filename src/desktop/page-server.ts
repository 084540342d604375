import { readFile } from 'node:fs/promises'
import { createServer, type IncomingMessage, type RequestListener, type ServerResponse } from 'node:http'
import { join } from 'node:path'
import { WebSocketServer } from 'ws'
import { errorText } from '../base/error-text'
import type { FromWindow } from '../bridge/line'
import { cloudOrigin } from '../host/cloud-origin'
import type { Host } from '../host/host'
import { htmlType, sendFile, sendPageFile } from '../host/send-file'
import { LongTexts } from './long-texts'
import { listenOnFirst, portOf } from './loopback-port'
import type { Session } from './session'

export const hostname = 'korrindal.localhost'

export interface PageServerOptions {
  host: Host
  /** Resolves once the host's services can answer. */
  services(): Promise<void>
  session: Session
  /** The folder of the built page and the folder of the window's script. */
  pageFolder: string
  bridgeFolder: string
  flags: string[]
  /** Of what the pages keep in their browser. Fails while the system's key store is locked. */
  sealKey(): Promise<Buffer>
  /** The first that is free is taken; 0 is any. */
  ports: number[]
  /** Serves the page's files instead of `pageFolder` while somebody edits them. */
  develop?: { serve: RequestListener; index(url: string): Promise<string> }
}

export interface PageServer {
  port: number
  close(): Promise<void>
}

/** Serves the page to everybody who calls us by our name, and the bridge to our own page alone. */
export async function servePage(options: PageServerOptions): Promise<PageServer> {
  const { host, services, session, pageFolder, bridgeFolder, flags, develop } = options
  /** Those of each open page. */
  const longTexts = new Set<LongTexts>()

  const server = createServer((request, response) => {
    answer(request, response).catch((error) => {
      console.error('[page]', error)
      response.writeHead(500).end()
    })
  })

  /** Our window reaches us without a port, a browser tab with it. Any other name may lead a foreign page here. */
  const isCalledByName = ({ headers }: IncomingMessage) =>
    [hostname, `${hostname}:${portOf(server)}`].includes(headers.host ?? '')

  async function answer(request: IncomingMessage, response: ServerResponse) {
    if (!isCalledByName(request)) {
      return response.writeHead(302, { location: `http://${hostname}:${portOf(server)}/` }).end()
    }
    const url = new URL(request.url ?? '/', `http://${hostname}`)
    response.setHeader('x-content-type-options', 'nosniff')
    response.setHeader('referrer-policy', 'no-referrer')
    // A browser looks up where links lead before anybody follows one, and a name can carry a text away.
    response.setHeader('x-dns-prefetch-control', 'off')

    if (url.pathname === '/enter') {
      response.writeHead(403, { 'content-type': htmlType, 'cache-control': 'no-store' })
      return response.end(usedLink)
    }
    if (url.pathname === '/seal') return sendSealKey(request, response)
    if (url.pathname === '/locked') {
      response.writeHead(503, { 'content-type': htmlType, 'cache-control': 'no-store' })
      return response.end(lockedStore)
    }
    if (url.pathname.startsWith('/text/')) return sendText(request, response, url.pathname.slice(6))
    if (url.pathname === '/bridge.js') return sendFile(response, join(bridgeFolder, 'bridge.js'))
    if (url.pathname === '/' || url.pathname === '/index.html') {
      response.setHeader('cache-control', 'no-store')
      response.setHeader('content-type', htmlType)
      if (!develop) response.setHeader('content-security-policy', pagePolicy)
      const html = develop
        ? await develop.index(request.url ?? '/')
        : await readFile(join(pageFolder, 'index.html'), 'utf8')
      return response.end(withBridge(html, flags))
    }
    if (develop) return develop.serve(request, response)
    return sendPageFile(response, pageFolder, url.pathname)
  }

  async function sendSealKey({ headers }: IncomingMessage, response: ServerResponse) {
    response.setHeader('cache-control', 'no-store')
    const [secret, key] = headers.authorization?.replace('Bearer ', '').split(' ') ?? []
    if (!session.letsIn(secret, key)) {
      await session.keyOnItsWay
      return response.writeHead(403).end()
    }
    const sealKey = await options
      .sealKey()
      .catch((error: unknown) => console.error('[page]', errorText(error)))
    if (!sealKey) return response.writeHead(503).end()
    return response.end(sealKey.toString('base64'))
  }

  function sendText({ headers }: IncomingMessage, response: ServerResponse, ticket: string) {
    response.setHeader('cache-control', 'no-store')
    if (!session.knows(headers.authorization?.replace('Bearer ', '') ?? ''))
      return response.writeHead(403).end()
    for (const texts of longTexts) {
      const text = texts.take(ticket)
      if (text === undefined) continue
      response.setHeader('content-type', 'text/plain; charset=utf-8')
      return response.end(text)
    }
    return response.writeHead(404).end()
  }

  // What the page saves comes in one message.
  const sockets = new WebSocketServer({ noServer: true, maxPayload: 512 * 2 ** 20 })
  server.on('upgrade', async (request, socket, head) => {
    socket.on('error', () => {})
    const ownOrigin = `http://${request.headers.host}`
    const isOurs = isCalledByName(request) && request.headers.origin === ownOrigin && session.admits(request)
    if (request.url !== '/bridge' || !isOurs) {
      socket.end('HTTP/1.1 403 Forbidden\r\nconnection: close\r\n\r\n')
      return
    }
    await services()
    sockets.handleUpgrade(request, socket, head, (client) => {
      const texts = new LongTexts()
      longTexts.add(texts)
      const connection = host.connect((message) => {
        if (client.readyState === client.OPEN) client.send(texts.pack(message))
      })
      // Async, because an error thrown here would leave the line deaf to whatever comes after.
      client.on('message', async (data) => connection.receive(JSON.parse(String(data)) as FromWindow))
      client.on('close', () => {
        longTexts.delete(texts)
        connection.leave()
      })
      client.on('error', () => client.terminate())
    })
  })

  const stopListening = await listenOnFirst(server, options.ports)
  return {
    port: portOf(server),
    close: () =>
      new Promise((resolve) => {
        for (const client of sockets.clients) client.terminate()
        stopListening()
        server.close(() => resolve())
        server.closeAllConnections()
      }),
  }
}

const notice = (text: string) => `<!doctype html>
<title>Korrindal</title>
<meta name="color-scheme" content="light dark">
<meta name="viewport" content="width=device-width">
<style>body { display: grid; place-content: center; min-height: 90vh; font: 15px system-ui }</style>
<p>${text}`
const usedLink = notice('This link has been used. Start Korrindal again for a new one.')
const lockedStore = notice(
  'Korrindal can not read your drafts: the key store of this system is locked. Unlock it, then <a href="/">try again</a>.',
)

/** The bridge stands before the page's own scripts, with what the page has to know from the start. */
function withBridge(html: string, flags: string[]): string {
  const script = `<script src="/bridge.js" data-platform="${process.platform}" data-arguments="${flags.join(' ')}"></script>`
  const cloud = `<meta name="korrindal-cloud" content="${cloudOrigin()}">`
  return html.replace('<head>', `<head>${cloud}${script}`)
}

/**
 * Code made from text is allowed, since JSON Schemas are compiled to code. Every request goes through the host, so
 * the page itself may talk to nobody else.
 */
const pagePolicy = [
  "default-src 'self'",
  "script-src 'self' 'unsafe-eval'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: blob:",
  "media-src 'self' data: blob:",
  "font-src 'self' data:",
  // The browser's viewer of PDF documents.
  "frame-src 'self' blob:",
  "worker-src 'self' blob:",
  "connect-src 'self' data: blob:",
  "frame-ancestors 'none'",
  "base-uri 'none'",
  "form-action 'none'",
].join('; ')
