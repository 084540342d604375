import type { JsonObject } from '../../base/record'
import type { AgentId } from '../agent-servers'
import type { Answer } from '../answers'
import { type Ask, operationsOver, same } from '../invoker'
import type { Line } from '../line'

/** A coding agent whose configuration can name our MCP server. */
export interface DevMcpTarget {
  id: string
  label: string
  /** Its configuration file. */
  path: string
  /** "workspace" for a file that a project shares, anything else for a personal one. */
  scope: string
  configured: boolean
  /** The other document that it is connected with; empty while the server that it comes to does not run. */
  serves?: string
}

export interface DevMcpTool {
  name: string
  title?: string
  description?: string
  annotations?: { title?: string; readOnlyHint?: boolean; destructiveHint?: boolean }
  /** A JSON Schema. */
  inputSchema?: JsonObject
}

/** The server for agents that come over HTTP. */
export interface DevMcpHttpStatus {
  running: boolean
  port?: number
  /** What clients connect to. */
  url?: string
  /** The path in it. */
  endpoint?: string
  /** Of the document that it serves. */
  specPath?: string
  /** Clients must send it. */
  token?: string
}

/** The server as a program that agents start for a document, or the one that runs here. */
type Connection =
  | { transport?: undefined; specPath: string; baseUrl?: string }
  | { transport: 'http'; url: string; token: string }

export interface HttpStartOptions {
  specPath: string
  baseUrl?: string
  port?: number
  /** Where the server's own mocks start as long as it is free. */
  mockPort?: number
}

export interface DevMcpRequests {
  'devmcp:targets': (ask: { specPath: string }) => Answer<{ targets: DevMcpTarget[] }>
  'devmcp:set': (ask: Connection & { target: string; specPath: string }) => Answer
  'devmcp:remove': (ask: { target: string; specPath: string }) => Answer
  /** For each agent what its user pastes. */
  'devmcp:snippets': (ask: Connection) => Answer<{ snippets: Record<AgentId, string> }>
  'devmcp:check': (ask: { specPath: string; baseUrl?: string }) => Answer<{
    toolCount: number
    toolDetails: DevMcpTool[]
  }>
  'devmcp:http-start': (ask: HttpStartOptions) => Answer<{ status: DevMcpHttpStatus }>
  'devmcp:http-stop': () => Answer<{ status: DevMcpHttpStatus }>
  'devmcp:http-status': () => Answer<{ status: DevMcpHttpStatus }>
}

export function devmcpApi(line: Line) {
  const { invoker } = operationsOver<DevMcpRequests>(line)
  return {
    targets: invoker('devmcp:targets', same<{ specPath: string }>),
    set: invoker('devmcp:set', same<Ask<DevMcpRequests, 'devmcp:set'>>),
    remove: invoker('devmcp:remove', same<Ask<DevMcpRequests, 'devmcp:remove'>>),
    snippets: invoker('devmcp:snippets', same<Ask<DevMcpRequests, 'devmcp:snippets'>>),
    check: invoker('devmcp:check', same<Ask<DevMcpRequests, 'devmcp:check'>>),
    httpStart: invoker('devmcp:http-start', same<HttpStartOptions>),
    httpStop: invoker('devmcp:http-stop'),
    httpStatus: invoker('devmcp:http-status'),
  }
}
