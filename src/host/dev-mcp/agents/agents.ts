import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join, sep } from 'node:path'
import { type AgentId, agentServerName } from '../../../bridge/agent-servers'

/** Where a coding agent looks for its MCP servers. */
export interface Agent {
  id: AgentId
  label: string
  scope: 'workspace' | 'user'
  path: string
  /** What leads to our entry in the file. */
  keys: string[]
}

/** All agents, seen from a document: some keep a list of servers for each project. */
export function agentsFor(specPath: string): Agent[] {
  const project = projectOf(specPath)
  const claudeCode = join(homedir(), '.claude.json')
  const inFile = ['mcpServers', agentServerName]
  return [
    {
      id: 'claude-code-cli',
      label: 'Claude Code (this project)',
      scope: 'user',
      path: claudeCode,
      // Slashes on Windows, too.
      keys: ['projects', project.replaceAll(sep, '/'), ...inFile],
    },
    {
      id: 'codex',
      label: 'Codex CLI',
      scope: 'user',
      path: join(process.env.CODEX_HOME || join(homedir(), '.codex'), 'config.toml'),
      keys: ['mcp_servers', agentServerName],
    },
    { id: 'claude-code', label: 'Claude Code (all projects)', scope: 'user', path: claudeCode, keys: inFile },
    {
      id: 'claude-desktop',
      label: 'Claude Desktop',
      scope: 'user',
      path: join(programSettings(), 'Claude', 'claude_desktop_config.json'),
      keys: inFile,
    },
    {
      id: 'cursor',
      label: 'Cursor',
      scope: 'workspace',
      path: join(project, '.cursor', 'mcp.json'),
      keys: inFile,
    },
    {
      id: 'mcp-json',
      label: 'Project .mcp.json',
      scope: 'workspace',
      path: join(project, '.mcp.json'),
      keys: inFile,
    },
  ]
}

/** The repository that holds the document, else the document's folder. */
function projectOf(specPath: string): string {
  const folder = dirname(specPath)
  for (let next = folder; next !== dirname(next); next = dirname(next)) {
    if (existsSync(join(next, '.git'))) return next
  }
  return folder
}

function programSettings(): string {
  switch (process.platform) {
    case 'darwin':
      return join(homedir(), 'Library/Application Support')
    case 'win32':
      return process.env.APPDATA ?? join(homedir(), 'AppData/Roaming')
    default:
      return process.env.XDG_CONFIG_HOME || join(homedir(), '.config')
  }
}
