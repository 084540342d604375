/*
 * Runs an echo server for WebSockets on a free local port, over TLS if an identity is given. The
 * HTTP server holds the port and the WebSocket server takes over its upgrades. The returned object
 * tells the headers of the last handshake and how many clients there are.
 */
import { readFileSync } from 'node:fs'
import { createServer, type IncomingHttpHeaders } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { WebSocketServer } from 'ws'
import type { ServerIdentity } from './identity'

/** Sends everything back, and closes with 1000 "bye" when it hears "bye". */
export async function startWebSocketServer({ tls = undefined as ServerIdentity | undefined } = {}) {
  const http = tls
    ? createSecureServer({ key: readFileSync(tls.key), cert: readFileSync(tls.certificate) })
    : createServer()
  const server = new WebSocketServer({ server: http })
  const running = {
    url: '',
    lastHeaders: {} as IncomingHttpHeaders,
    connections: () => server.clients.size,
    sendToAll(text: string) {
      for (const client of server.clients) client.send(text)
    },
    close() {
      // Open sockets would keep the HTTP server from closing, so they are cut without a closing
      // handshake.
      for (const client of server.clients) client.terminate()
      http.close()
    },
  }
  server.on('connection', (client, { headers }) => {
    running.lastHeaders = headers
    // `data` comes as bytes for text too, so `isBinary` has to decide the kind of frame that goes
    // back.
    client.on('message', (data, isBinary) => {
      if (String(data) === 'bye') client.close(1000, 'bye')
      else client.send(data, { binary: isBinary })
    })
  })
  await new Promise<void>((listening) => http.listen(0, '127.0.0.1', listening))
  running.url = `${tls ? 'wss' : 'ws'}://127.0.0.1:${(http.address() as AddressInfo).port}`
  return running
}
