import { createHash, timingSafeEqual } from 'node:crypto'
import { createServer, type IncomingMessage } from 'node:http'
import type { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js'
import { listenLocally } from '../listen-locally'

const endpoint = '/mcp'

/** Answers the address at which clients with the token find the server. Each request gets a server of its own. */
export async function serveHttp(createMcpServer: () => Server, port: number, token: string): Promise<string> {
  const http = createServer(async (request, response) => {
    const refusal = refusalOf(request, token)
    if (refusal) {
      response.writeHead(refusal, refusal === 401 ? { 'WWW-Authenticate': 'Bearer' } : {}).end()
      return
    }
    const server = createMcpServer()
    const transport = new StreamableHTTPServerTransport({ enableJsonResponse: true })
    response.once('close', () => void server.close())
    await server.connect(transport)
    await transport.handleRequest(request, response)
  })
  return (await listenLocally(http, port)) + endpoint
}

/** Every web page that the user opens can reach this machine: none of them is a client. */
function refusalOf({ headers, url = '', method }: IncomingMessage, token: string): number | undefined {
  if (headers.origin !== undefined || !/^(127\.0\.0\.1|localhost)(:\d+)?$/.test(headers.host ?? ''))
    return 403
  if (!isSame(headers.authorization ?? '', `Bearer ${token}`)) return 401
  if (url.split('?')[0] !== endpoint) return 404
  return method === 'POST' ? undefined : 405
}

const digest = (text: string) => createHash('sha256').update(text).digest()
const isSame = (a: string, b: string) => timingSafeEqual(digest(a), digest(b))
