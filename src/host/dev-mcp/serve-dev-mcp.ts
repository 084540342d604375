import { dirname, join, resolve } from 'node:path'
import {
  type AgentConnection,
  type AgentProgram,
  agentServer,
  agentSnippets,
  httpAddress,
  startedServer,
  unknownToken,
} from '../../bridge/agent-servers'
import type { Payload } from '../../bridge/contract'
import { answering } from '../answering'
import type { Host } from '../host'
import { agentProgramIn, ownInstallation } from '../installation'
import type { MockKeeper } from '../mock/mock-line'
import { nodeOnPath } from '../node-on-path'
import { type Agent, agentsFor } from './agents/agents'
import { HttpServer } from './http-server'

/** The window comes first. */
const resumesAfterMs = 3000

/**
 * The MCP server for coding agents: their configurations, and the server that runs here for those that come over HTTP.
 *
 * @param mocks those that its tools use, and the page
 * @param path the server's program; it lies beside the built host
 */
export function serveDevMcp(
  host: Host,
  mocks: MockKeeper,
  path = join(import.meta.dirname, '../dev-mcp/main.js'),
): void {
  const installation = ownInstallation()
  // An agent starts it without our environment.
  const home = process.env.KORRINDAL_HOME ? ['--home', host.folder] : []
  const program: AgentProgram = [nodeOnPath(), installation ? agentProgramIn(installation) : path, ...home]
  const http = new HttpServer(path, host.folder, mocks)
  // Agents that come over HTTP know only its address.
  const resume = setTimeout(() => void http.resume(), resumesAfterMs)
  host.onShutdown(() => {
    clearTimeout(resume)
    return http.end()
  })

  host.handle('devmcp:targets', ({ specPath }) =>
    answering(async () => {
      const { servedTo } = await configuring()
      const agents = agentsFor(specPath)
      const targets = agents.map(async (agent) => {
        const { id, label, path: file, scope } = agent
        const served = await servedTo(agent, http.status.specPath)
        const configured = served?.specPath === resolve(specPath)
        return {
          id,
          label,
          path: file,
          scope,
          configured,
          ...(served && !configured && { serves: served.specPath ?? '' }),
        }
      })
      return { targets: await Promise.all(targets) }
    }),
  )
  host.handle('devmcp:set', ({ target, ...connection }) =>
    answering(async () => {
      const agent = findAgent(connection.specPath, target)
      const isHttp = connection.transport === 'http'
      if (isHttp && agent.scope === 'workspace') {
        throw new Error('Project configs cannot store HTTP tokens. Use a personal editor config or STDIO.')
      }
      if (isHttp && !(connection.url && connection.token)) throw new Error('Start the HTTP server first.')
      const { configureAgent } = await configuring()
      await configureAgent(agent, agentServer(agent.id, connectionOf(connection), program))
    }),
  )
  host.handle('devmcp:remove', ({ target, specPath }) =>
    answering(async () => {
      const { configureAgent } = await configuring()
      await configureAgent(findAgent(specPath, target), undefined)
    }),
  )
  host.handle('devmcp:snippets', (wanted) => ({
    success: true,
    snippets: agentSnippets(connectionOf(wanted), program),
  }))
  host.handle('devmcp:check', ({ specPath, baseUrl }) =>
    answering(async () => {
      const { listTools } = await import('./check-server')
      const toolDetails = await listTools(startedServer(program, specPath, baseUrl), dirname(specPath))
      return { toolCount: toolDetails.length, toolDetails }
    }),
  )
  host.handle('devmcp:http-start', (options) =>
    answering(async () => ({ status: await http.start(options) })),
  )
  host.handle('devmcp:http-stop', () => answering(async () => ({ status: await http.stop() })))
  host.handle('devmcp:http-status', () => ({ success: true, status: http.status }))
}

/** What edits other programs' files is loaded for those who ask. */
const configuring = () => import('./agents/configure-agent')

/** A request for HTTP names the document too, and the address is empty until the server runs. */
const connectionOf = (wanted: Payload<'devmcp:snippets'>): AgentConnection =>
  wanted.transport === 'http'
    ? { url: wanted.url || httpAddress(), token: wanted.token || unknownToken }
    : { specPath: wanted.specPath, baseUrl: wanted.baseUrl }

function findAgent(specPath: string, id: string): Agent {
  const agent = agentsFor(specPath).find((each) => each.id === id)
  if (!agent) throw new Error(`Korrindal does not know how to set up "${id}".`)
  return agent
}
