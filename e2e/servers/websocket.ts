import type { IncomingHttpHeaders } from 'node:http'
import type { AddressInfo } from 'node:net'
import { WebSocketServer } from 'ws'

/** Sends everything back, and closes with 1000 "bye" when it hears "bye". */
export async function startWebSocketServer() {
  const server = new WebSocketServer({ port: 0, host: '127.0.0.1' })
  const running = {
    url: '',
    lastHeaders: {} as IncomingHttpHeaders,
    connections: () => server.clients.size,
    sendToAll(text: string) {
      for (const client of server.clients) client.send(text)
    },
    close() {
      for (const client of server.clients) client.terminate()
      server.close()
    },
  }
  server.on('connection', (client, { headers }) => {
    running.lastHeaders = headers
    client.on('message', (data, isBinary) => {
      if (String(data) === 'bye') client.close(1000, 'bye')
      else client.send(data, { binary: isBinary })
    })
  })
  await new Promise((listening) => server.once('listening', listening))
  running.url = `ws://127.0.0.1:${(server.address() as AddressInfo).port}`
  return running
}
