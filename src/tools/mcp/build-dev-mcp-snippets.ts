import { readPort } from '../../base/read-number'
import {
  type AgentId,
  type AgentProgram,
  agentSnippets,
  httpAddress,
  unknownToken,
} from '../../bridge/agent-servers'

/** A browser tab can't know where Korrindal is installed. */
export const programForTab: AgentProgram = ['node', '<korrindal>/build/dev-mcp/main.js']

/** How an agent reaches the server. */
export type Transport = 'stdio' | 'http'

interface SnippetInputs {
  specPath: string | undefined
  transport: Transport
  port: string
  token: string
  baseUrl: string
}

/** What to paste into each agent's configuration, for a page that has no host to ask. */
export function buildDevMcpSnippets(inputs: SnippetInputs): Partial<Record<AgentId, string>> {
  const { specPath, transport, port, token, baseUrl } = inputs
  if (!specPath) return {}
  const connection =
    transport === 'http'
      ? { url: httpAddress(readPort(port)), token: token.trim() || unknownToken }
      : { specPath, baseUrl }
  return agentSnippets(connection, programForTab)
}
