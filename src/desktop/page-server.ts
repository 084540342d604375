import { createReadStream } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import {
  createServer,
  type IncomingMessage,
  type RequestListener,
  type Server,
  type ServerResponse,
} from 'node:http'
import type { AddressInfo } from 'node:net'
import { extname, join, normalize, sep } from 'node:path'
import { WebSocketServer } from 'ws'
import type { FromWindow } from '../bridge/line'
import type { Host } from '../host/host'
import type { Session } from './session'

export const hostname = 'korrindal.localhost'

export interface PageServerOptions {
  host: Host
  session: Session
  /** The folder of the built page and the folder of the window's script. */
  pageFolder: string
  bridgeFolder: string
  flags: string[]
  /** 0 for any free port; another one where this is taken. */
  port: number
  /** Serves the page's files instead of `pageFolder` while somebody edits them. */
  develop?: { serve: RequestListener; index(url: string): Promise<string> }
}

export interface PageServer {
  port: number
  close(): Promise<void>
}

const types: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
}

/** Serves the page, and to our own page alone the bridge. */
export async function servePage(options: PageServerOptions): Promise<PageServer> {
  const { host, session, pageFolder, bridgeFolder, flags, develop } = options

  const server = createServer((request, response) => {
    answer(request, response).catch((error) => {
      console.error('[page]', error)
      response.writeHead(500).end()
    })
  })

  /** Our window reaches us without a port, a browser tab with it. */
  const isOurs = (request: IncomingMessage) => {
    const { port } = server.address() as AddressInfo
    return [hostname, `${hostname}:${port}`].includes(request.headers.host ?? '') && session.owns(request)
  }

  async function answer(request: IncomingMessage, response: ServerResponse) {
    const url = new URL(request.url ?? '/', `http://${hostname}`)
    response.setHeader('x-content-type-options', 'nosniff')
    response.setHeader('referrer-policy', 'no-referrer')

    if (url.pathname === '/enter') {
      if (!session.redeem(url.searchParams.get('key') ?? '')) {
        response.writeHead(403, { 'content-type': types['.html'] })
        return response.end(
          '<!doctype html><title>Korrindal</title><p>This link has been used. Start Korrindal again for a new one.',
        )
      }
      const { name, value } = session.cookie
      response.writeHead(303, {
        location: '/',
        'set-cookie': `${name}=${value}; HttpOnly; SameSite=Strict; Path=/`,
      })
      return response.end()
    }
    // A page of another origin may not even load the script.
    if (url.pathname === '/bridge.js') {
      return isOurs(request)
        ? sendFile(response, join(bridgeFolder, 'bridge.js'))
        : response.writeHead(403).end()
    }
    if (url.pathname === '/' || url.pathname === '/index.html') {
      const ours = isOurs(request)
      response.setHeader('cache-control', 'no-store')
      response.setHeader('content-type', types['.html']!)
      if (!develop) response.setHeader('content-security-policy', pagePolicy(ours))
      const html = develop
        ? await develop.index(request.url ?? '/')
        : await readFile(join(pageFolder, 'index.html'), 'utf8')
      return response.end(ours ? withBridge(html, flags) : html)
    }
    if (develop) return develop.serve(request, response)
    const path = normalize(join(pageFolder, decodeURIComponent(url.pathname)))
    if (!path.startsWith(pageFolder + sep)) return response.writeHead(404).end()
    // Bundled files carry their content's hash in their names.
    response.setHeader('cache-control', 'public, max-age=31536000, immutable')
    return sendFile(response, path)
  }

  // Answers carry whole documents.
  const sockets = new WebSocketServer({ noServer: true, maxPayload: 512 * 2 ** 20 })
  server.on('upgrade', (request, socket, head) => {
    socket.on('error', () => {})
    const ownOrigin = `http://${request.headers.host}`
    if (request.url !== '/bridge' || !isOurs(request) || request.headers.origin !== ownOrigin) {
      socket.end('HTTP/1.1 403 Forbidden\r\nconnection: close\r\n\r\n')
      return
    }
    sockets.handleUpgrade(request, socket, head, (client) => {
      const connection = host.connect((message) => {
        if (client.readyState === client.OPEN) client.send(JSON.stringify(message))
      })
      client.on('message', (data) => void connection.receive(JSON.parse(String(data)) as FromWindow))
      client.on('close', () => connection.leave())
      client.on('error', () => client.terminate())
    })
  })

  await listen(server, options.port).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'EADDRINUSE') throw error
    return listen(server, 0)
  })
  return {
    port: (server.address() as AddressInfo).port,
    close: () =>
      new Promise((resolve) => {
        for (const client of sockets.clients) client.terminate()
        server.close(() => resolve())
        server.closeAllConnections()
      }),
  }
}

const listen = (server: Server, port: number) =>
  new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(port, '127.0.0.1', () => {
      server.off('error', reject)
      resolve()
    })
  })

/** The bridge stands before the page's own scripts. */
function withBridge(html: string, flags: string[]): string {
  const script = `<script src="/bridge.js" data-platform="${process.platform}" data-arguments="${flags.join(' ')}"></script>`
  return html.replace('<head>', `<head>${script}`)
}

/**
 * Code made from text is allowed, since JSON Schemas are compiled to code. With the bridge every request goes
 * through the host, so the page itself may talk to nobody else.
 */
function pagePolicy(hasBridge: boolean): string {
  const connect = hasBridge ? "'self' data: blob:" : '*'
  return [
    "default-src 'self'",
    "script-src 'self' 'unsafe-eval'",
    "style-src 'self' 'unsafe-inline'",
    "img-src 'self' https: data: blob:",
    "media-src 'self' https: data: blob:",
    "font-src 'self' data:",
    "worker-src 'self' blob:",
    `connect-src ${connect}`,
    "frame-ancestors 'none'",
    "base-uri 'none'",
    "form-action 'none'",
  ].join('; ')
}

async function sendFile(response: ServerResponse, path: string) {
  const found = await stat(path).catch(() => null)
  if (!found?.isFile()) return response.writeHead(404, { 'cache-control': 'no-store' }).end()
  response.writeHead(200, {
    'content-type': types[extname(path)] ?? 'application/octet-stream',
    'content-length': found.size,
  })
  return createReadStream(path).pipe(response)
}
