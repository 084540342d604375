/*
 * Relays JSON-RPC messages between an agent on standard input and output and an MCP server over
 * HTTP, unchanged in both directions. Both handlers are set before either side starts, and the
 * server's side starts first, so the agent's first message finds it ready.
 */
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js'
import { errorText } from '../../base/error-text'

/** Lets agents that only start programs talk to the server that runs at the address. */
export async function passOn(address: string, token: string): Promise<void> {
  const agent = new StdioServerTransport()
  const server = new StreamableHTTPClientTransport(new URL(address), {
    requestInit: { headers: { Authorization: `Bearer ${token}` } },
  })
  server.onmessage = (message) => void agent.send(message)
  agent.onmessage = async (message) => {
    try {
      await server.send(message)
    } catch (error) {
      // Only a request has both a method and an id. Notifications and responses expect no answer,
      // so their failure is dropped; a request would leave the agent waiting without the error
      // sent below.
      if (!('method' in message && 'id' in message)) return
      const problem = `The MCP server at ${address} does not answer. Start it in Korrindal. ${errorText(error)}`
      await agent.send({ jsonrpc: '2.0', id: message.id, error: { code: -32000, message: problem } })
    }
  }
  process.stdin.once('end', () => process.exit())
  await server.start()
  await agent.start()
}
