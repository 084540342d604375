import { randomUUID } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { createServer, type IncomingMessage, type RequestListener, type ServerResponse } from 'node:http'
import { join } from 'node:path'
import type { Duplex } from 'node:stream'
import { WebSocketServer } from 'ws'
import { base64 } from '../base/base64'
import { errorText } from '../base/error-text'
import { sealWith } from '../bridge/page-seal'
import { cloudOrigin } from '../host/cloud-origin'
import type { Host } from '../host/host'
import { answerCallback } from '../host/oauth2/callback-at-page'
import { htmlType, sendFile, sendPacked, sendPageFile, sendPlain } from '../host/send-file'
import { DamagedKey } from '../host/vault'
import { entranceNotice } from './entrance-notice'
import type { KnownBrowsers } from './known-browsers'
import { listenOnFirst, portOf } from './loopback-port'
import { PageLines } from './page-lines'
import type { Session } from './session'

export const hostname = 'korrindal.localhost'

export interface PageServerOptions {
  host: Host
  /** Resolves once the host's services can answer. */
  services(): Promise<void>
  session: Session
  /** Where pages stand in browsers of the user's own, maybe far away: these stay in after a restart. */
  browsers?: KnownBrowsers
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
  const { host, services, session, browsers, pageFolder, bridgeFolder, flags, develop } = options
  const isFar = browsers !== undefined
  const send = isFar ? sendPacked : sendPlain
  const lines = new PageLines(host, isFar)

  const server = createServer((request, response) => {
    answer(request, response).catch((error) => {
      console.error('[page]', error)
      response.writeHead(500).end()
    })
  })

  /**
   * Our window reaches us without a port, a browser tab with the one at which its tunnel begins. Any other name may lead
   * a foreign page here. Safari finds our name only on newer Macs, and this machine's own names lead nobody else here.
   */
  const isCalledByName = ({ headers }: IncomingMessage) =>
    /^korrindal\.localhost(:\d+)?$/.test(headers.host ?? '') ||
    (isThisMachine(headers.host) && isSafari(headers['user-agent']))

  /** A window's browser may have no language packs; the system's language is known then. */
  const systemLanguage = flags.find((flag) => flag.startsWith('--korrindal-language='))?.split('=')[1]
  const languagesOf = ({ headers }: IncomingMessage) => systemLanguage ?? headers['accept-language']

  async function answer(request: IncomingMessage, response: ServerResponse) {
    if (answerCallback(host, request, response)) return
    if (!isCalledByName(request)) {
      // We listen on this machine alone, so a server between us and the browser has brought this.
      if (!isThisMachine(request.headers.host)) {
        response.writeHead(421, { 'content-type': htmlType, 'cache-control': 'no-store' })
        return response.end(entranceNotice('otherName', languagesOf(request)))
      }
      const port = /:(\d+)$/.exec(request.headers.host ?? '')?.[1] ?? portOf(server)
      return response.writeHead(302, { location: `http://${hostname}:${port}/` }).end()
    }
    const url = new URL(request.url ?? '/', `http://${hostname}`)
    response.setHeader('x-content-type-options', 'nosniff')
    response.setHeader('referrer-policy', 'no-referrer')
    // A browser looks up where links lead before anybody follows one, and a name can carry a text away.
    response.setHeader('x-dns-prefetch-control', 'off')

    if (url.pathname === '/enter') {
      response.writeHead(403, { 'content-type': htmlType, 'cache-control': 'no-store' })
      const reason = session.wasUsed(url.search.slice(1)) ? 'usedLink' : url.search ? 'oldLink' : 'noLink'
      return response.end(entranceNotice(reason, languagesOf(request)))
    }
    if (url.pathname === '/known-browser' && browsers) return meetBrowser(request, response, browsers)
    if (url.pathname === '/seal') return sendSealKey(request, response)
    if (url.pathname === '/locked') {
      const reason = await options.sealKey().then(
        () => 'lockedStore' as const,
        (error) => (error instanceof DamagedKey ? 'damagedKey' : 'lockedStore'),
      )
      response.writeHead(503, { 'content-type': htmlType, 'cache-control': 'no-store' })
      return response.end(entranceNotice(reason, languagesOf(request)))
    }
    if (url.pathname.startsWith('/text/')) return sendText(request, response, url.pathname.slice(6))
    if (url.pathname === '/bridge.js') return sendFile(response, join(bridgeFolder, 'bridge.js'), send)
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
    return sendPageFile(response, pageFolder, url.pathname, send)
  }

  /** A browser that was let in leaves its key; later it comes back with that alone, and gets one as links have. */
  async function meetBrowser(request: IncomingMessage, response: ServerResponse, known: KnownBrowsers) {
    response.setHeader('cache-control', 'no-store')
    if (request.method !== 'POST') return response.end(known.question())
    const body = await textOf(request)
    if (session.knows(secretIn(request))) {
      await known.keep(body)
      return response.end()
    }
    const [question = '', key = '', signature = ''] = body.split(' ')
    if (!(await known.knows(question, key, signature))) return response.writeHead(403).end()
    await known.keep(key)
    return response.end(session.newKey())
  }

  async function sendSealKey(request: IncomingMessage, response: ServerResponse) {
    response.setHeader('cache-control', 'no-store')
    const [secret, key] = secretAndKey(request)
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

  function sendText(request: IncomingMessage, response: ServerResponse, ticket: string) {
    response.setHeader('cache-control', 'no-store')
    if (!session.knows(secretIn(request))) return response.writeHead(403).end()
    const text = lines.text(ticket)
    if (text === undefined) return response.writeHead(404).end()
    response.setHeader('content-type', 'text/plain; charset=utf-8')
    return send(response, text)
  }

  const sockets = new WebSocketServer({
    noServer: true,
    // What the page saves comes in one message.
    maxPayload: 512 * 2 ** 20,
    perMessageDeflate: isFar && { threshold: 1024 },
  })
  server.on('upgrade', (request, socket, head) => {
    socket.on('error', () => {})
    openBridge(request, socket, head).catch((error) => {
      console.error('[page]', errorText(error))
      // The server forgets such a line, and would wait for its end for ever.
      socket.destroy()
    })
  })

  async function openBridge(request: IncomingMessage, socket: Duplex, head: Buffer) {
    const { host: name, origin = '' } = request.headers
    // Who has put an encrypted line before us keeps our name.
    const isOwnOrigin = origin === `http://${name}` || origin === `https://${name}`
    const isOurs = isCalledByName(request) && isOwnOrigin && session.admits(request)
    const { pathname, searchParams } = new URL(request.url ?? '/', `http://${hostname}`)
    if (pathname !== '/bridge' || !isOurs) {
      socket.end('HTTP/1.1 403 Forbidden\r\nconnection: close\r\n\r\n')
      return
    }
    await services()
    // Only who has the key of what the page keeps can say its name so. Another program at our port hears nothing.
    const page = searchParams.get('page') ?? randomUUID()
    const proof = base64(sealWith(await options.sealKey()).seal(page))
    const heard = searchParams.get('heard')
    sockets.handleUpgrade(request, socket, head, (client) =>
      lines.join(client, {
        page,
        address: isFar ? origin : undefined,
        proof,
        heard: heard === null ? undefined : Number(heard),
      }),
    )
  }

  const stopListening = await listenOnFirst(server, options.ports)
  return {
    port: portOf(server),
    close: () =>
      new Promise((resolve) => {
        lines.close()
        stopListening()
        server.close(() => resolve())
        server.closeAllConnections()
      }),
  }
}

const isThisMachine = (name = '') => /^(localhost|127\.0\.0\.1|\[::1\])(:\d+)?$/.test(name)

/** Others name it, too, with a name of their own before it. */
const isSafari = (browser = '') => /Version\/\S+ Safari\//.test(browser)

/** A page names its secret, and the first time the key of its link after it. */
const secretAndKey = ({ headers }: IncomingMessage) =>
  headers.authorization?.replace('Bearer ', '').split(' ') ?? []
const secretIn = (request: IncomingMessage) => secretAndKey(request)[0] ?? ''

/** Short ones only: anybody on the machine may send them. */
async function textOf(request: IncomingMessage): Promise<string> {
  let text = ''
  for await (const part of request) {
    text += part
    if (text.length > 10_000) throw new Error('This message is too long.')
  }
  return text
}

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
