/*
 * Connects to a server through a started command, reads its list of tools and then aborts the
 * signal behind the connection, whatever the outcome.
 */
import type { StartedServer } from '../../bridge/agent-servers'
import type { DevMcpTool } from '../../bridge/services/dev-mcp'
import { withinTime } from '../abort-signals'
import { connectMcp } from '../sessions/mcp/connect-mcp'
import { StdioTransport } from '../sessions/mcp/stdio-transport'

const patienceMs = 30_000

/** Starts the server as an agent would, and asks for its tools. */
export async function listTools({ command, args }: StartedServer, cwd: string): Promise<DevMcpTool[]> {
  const done = new AbortController()
  const transport = new StdioTransport({ command, args, cwd, env: {} })
  try {
    const client = await connectMcp(transport, withinTime(done.signal, patienceMs))
    const { tools } = await client.listTools()
    return tools
  } finally {
    // Also reached when connecting fails or takes too long. The signal that connectMcp holds
    // follows this one.
    done.abort()
  }
}
