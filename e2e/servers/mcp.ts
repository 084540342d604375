/*
 * Serves MCP over HTTP on a free local port. A request is led to the transport of its session id;
 * without a known id it gets a new transport with an MCP server of its own. A session enters the
 * map once its transport has initialized it, and leaves when the client closes it.
 */
import { randomUUID } from 'node:crypto'
import { createServer, type IncomingHttpHeaders } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js'
import { createMcpServer } from './mcp-server.mjs'

/** For `node`: the same server on standard input and output. */
export const mcpProgram = join(import.meta.dirname, 'mcp-program.mjs')

/** An MCP server over HTTP that keeps a session for each client. */
export async function startMcpServer() {
  const sessions = new Map<string, StreamableHTTPServerTransport>()
  const running = {
    endpoint: '',
    lastHeaders: {} as IncomingHttpHeaders,
    sessions: () => sessions.size,
    close() {
      // Streams that clients still hold open would otherwise keep the server from closing.
      http.closeAllConnections()
      http.close()
    },
  }
  const http = createServer(async (request, response) => {
    running.lastHeaders = request.headers
    // A missing header becomes the text "undefined", under which no session is kept.
    let transport = sessions.get(String(request.headers['mcp-session-id']))
    if (!transport) {
      const opened = new StreamableHTTPServerTransport({
        sessionIdGenerator: randomUUID,
        onsessioninitialized: (id) => void sessions.set(id, opened),
        onsessionclosed: (id) => void sessions.delete(id),
      })
      await createMcpServer().connect(opened)
      transport = opened
    }
    await transport.handleRequest(request, response)
  })
  await new Promise<void>((listening) => http.listen(0, '127.0.0.1', listening))
  running.endpoint = `http://127.0.0.1:${(http.address() as AddressInfo).port}/mcp`
  return running
}
