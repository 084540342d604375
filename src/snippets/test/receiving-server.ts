/*
 * Plays two parts on one local port: it hands out files from a folder, and it records requests
 * below "/run/". A request is stored under its id before the answer goes out, so a caller that has
 * waited for its program can ask for what arrived.
 */
import { createReadStream } from 'node:fs'
import { createServer, type IncomingHttpHeaders } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'

export interface Received {
  method: string
  url: string
  headers: IncomingHttpHeaders
  body: Buffer
}

/** What the server answers, and what a program prints. */
export const answer = 'received: grüße'

/** Keeps what each run sends below an address of its own, "/run/<status>-<id>", and answers it with the status. Its events have no end. */
export async function startReceivingServer(folder: string) {
  const received = new Map<string, Received[]>()
  const server = createServer(async (request, response) => {
    const { method = '', url = '', headers } = request
    if (url === '/events') {
      response.writeHead(200, { 'Content-Type': 'text/event-stream' }).write(`data: ${answer}\n\n`)
      return
    }
    // "/run/200-node-fetch-get/a?b=1" gives the id "200-node-fetch-get" and the rest "/a?b=1", so
    // the prefix is not part of what is kept.
    const [, id, rest] = /^\/run\/([^/]+)(.*)$/s.exec(url) ?? []
    if (!id) {
      const type = url.endsWith('.html') ? 'text/html' : 'text/javascript'
      response.setHeader('Content-Type', `${type}; charset=utf-8`)
      createReadStream(join(folder, url))
        .on('error', () => response.writeHead(404).end())
        .pipe(response)
      return
    }
    const chunks: Buffer[] = []
    for await (const chunk of request) chunks.push(chunk)
    received.set(id, [
      ...(received.get(id) ?? []),
      { method, url: rest!, headers, body: Buffer.concat(chunks) },
    ])
    // parseInt stops at the first character that is no digit: "418-node-fetch" gives 418.
    response.writeHead(Number.parseInt(id, 10), { 'Content-Type': 'text/plain; charset=utf-8' })
    response.end(answer)
  })
  // Port 0 lets the system choose a free port, which can be read only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  return {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    receivedBy: (id: string) => received.get(id) ?? [],
    close: () => {
      server.close()
      // An event stream stays open by itself, so its connection has to be cut.
      server.closeAllConnections()
    },
  }
}
