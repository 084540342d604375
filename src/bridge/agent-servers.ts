import type { TextMap } from './answers'

/** The name under which coding agents know our MCP server. */
export const agentServerName = 'korrindal-dev'

export const agentIds = [
  'claude-code-cli',
  'codex',
  'claude-desktop',
  'cursor',
  'mcp-json',
  'claude-code',
] as const
export type AgentId = (typeof agentIds)[number]

/** How an agent reaches the server: it starts one for a document, or it calls the one that runs. */
export type AgentConnection = { specPath: string; baseUrl?: string } | { url: string; token: string }

/** The command that starts the server; what it is about follows. */
export type AgentProgram = [command: string, ...args: string[]]

export interface StartedServer {
  command: string
  args: string[]
  env?: TextMap
}

export type AgentServer = StartedServer | { type: 'http'; url: string; headers: { Authorization: string } }

/** The server as a program for one document. */
export function startedServer(
  [command, ...args]: AgentProgram,
  specPath: string,
  baseUrl = '',
): StartedServer {
  const backend = baseUrl.trim() ? ['--base-url', baseUrl.trim()] : []
  return { command, args: [...args, '--spec', specPath, ...backend] }
}

/** What an agent's configuration says of the server. */
export function agentServer(id: AgentId, connection: AgentConnection, program: AgentProgram): AgentServer {
  if ('specPath' in connection) return startedServer(program, connection.specPath, connection.baseUrl)
  const { url, token } = connection
  // It knows no servers but those that it starts: our program passes on what is said.
  if (id === 'claude-desktop') {
    const [command, ...args] = program
    return { command, args: [...args, 'connect', url], env: { [tokenVariable]: token } }
  }
  return { type: 'http', url, headers: { Authorization: `Bearer ${tokenIn[id] ?? token}` } }
}

export const tokenVariable = 'KORRINDAL_MCP_TOKEN'

export const httpAddress = (port = 3333): string => `http://127.0.0.1:${port}/mcp`

/** Stands in a snippet for a token that nobody knows yet. */
export const unknownToken = '<bearer-token>'

/** These files are shared with a project, so they name the variable that holds the token. */
const tokenIn: Partial<Record<AgentId, string>> = {
  cursor: `\${env:${tokenVariable}}`,
  'mcp-json': `\${${tokenVariable}}`,
}

/** For each agent what its user pastes. */
export const agentSnippets = (connection: AgentConnection, program: AgentProgram): Record<AgentId, string> =>
  Object.fromEntries(agentIds.map((id) => [id, snippet(id, agentServer(id, connection, program))])) as Record<
    AgentId,
    string
  >

function snippet(id: AgentId, server: AgentServer): string {
  switch (id) {
    case 'claude-code-cli':
      return 'url' in server
        ? `claude mcp add --transport http ${agentServerName} ${shellWord(server.url)} --header ${shellWord(`Authorization: ${server.headers.Authorization}`)}`
        : `claude mcp add ${agentServerName} ${endOfOptions(server)} ${[server.command, ...server.args].map(shellWord).join(' ')}`
    case 'codex':
      return tomlTable(server)
    default:
      return JSON.stringify({ mcpServers: { [agentServerName]: server } }, null, 2)
  }
}

/** The shell of Windows swallows it without its quotes. */
const endOfOptions = ({ command }: StartedServer) => (command.includes('\\') ? '"--"' : '--')

/** The server as a table of a TOML file. */
export function tomlTable(server: AgentServer): string {
  // The escapes of JSON are those of TOML.
  const text = JSON.stringify
  const lines =
    'url' in server
      ? [
          `url = ${text(server.url)}`,
          `http_headers = { "Authorization" = ${text(server.headers.Authorization)} }`,
          'startup_timeout_sec = 20',
        ]
      : [`command = ${text(server.command)}`, `args = [${server.args.map((arg) => text(arg)).join(', ')}]`]
  return [`[mcp_servers.${agentServerName}]`, ...lines].join('\n')
}

/**
 * A document's author chooses some of these words: a shell must find nothing to run in them. Backslashes of Windows stay
 * single, but for those that would take the escape from what follows.
 */
function shellWord(word: string): string {
  if (/^[\w@%+=:,./-]+$/.test(word)) return word
  const escaped = word.replace(
    /(\\*)(["$`]|$)/g,
    (_, slashes, sign) => slashes + slashes + (sign && `\\${sign}`),
  )
  // Between double quotes it would still mean an earlier command.
  return `"${word.includes('\\') ? escaped : escaped.replaceAll('!', `"'!'"`)}"`
}
