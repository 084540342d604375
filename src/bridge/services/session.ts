import type { Answer, Opaque } from '../answers'
import { field, operationsOver, runsLong, same } from '../invoker'
import type { Line } from '../line'

export interface SessionEvent {
  sessionId: string
  /** Rises by one with each event of a session. */
  seq: number
  at: number
  direction: 'in' | 'out' | 'meta'
  kind?: string
  event?: string
  data?: unknown
  error?: unknown
  meta?: unknown
  state?: string
}

export interface SessionOpenOptions {
  sessionId: string
  kind: 'websocket' | 'grpc' | 'mcp'
  [field: string]: unknown
}

type WithSession = { sessionId: string; [option: string]: unknown }

export interface SessionRequests {
  'session:open': (ask: SessionOpenOptions) => Answer<{
    sessionId: string
    warnings?: string[]
    methodKind?: string
    events?: SessionEvent[]
  }>
  'session:send': (ask: { sessionId: string; message: unknown }) => Answer<{ details?: unknown }>
  'session:get-state': (ask: { sessionId: string }) => Answer<{ events: SessionEvent[] }>
  'session:finish': (ask: { sessionId: string }) => Answer<{ events?: SessionEvent[] }>
  'session:close': (ask: WithSession) => Answer
  'session:mcp:list-tools': (ask: WithSession) => Answer<Opaque>
  'session:mcp:list-prompts': (ask: WithSession) => Answer<Opaque>
  'session:mcp:list-resources': (ask: WithSession) => Answer<Opaque>
  'session:mcp:ping': (ask: WithSession) => Answer<Opaque>
  'session:mcp:call-tool': (ask: WithSession) => Answer<Opaque>
  'session:mcp:get-prompt': (ask: WithSession) => Answer<Opaque>
  'session:mcp:read-resource': (ask: WithSession) => Answer<Opaque>
  'session:mcp:request': (ask: WithSession) => Answer<Opaque>
  'session:mcp:notify': (ask: WithSession) => Answer<Opaque>
}

export interface SessionEvents {
  'session:event': SessionEvent
}

const withSession = (sessionId: string, options?: Opaque) => ({ sessionId, ...options })

export function sessionApi(line: Line) {
  const { invoker, subscriber } = operationsOver<SessionRequests, SessionEvents>(line, {
    'session:send': runsLong,
    'session:finish': runsLong,
  })
  return {
    open: invoker('session:open', same<SessionOpenOptions>),
    send: invoker('session:send', (sessionId: string, message: unknown) => ({ sessionId, message })),
    getState: invoker('session:get-state', field('sessionId')<string>),
    finish: invoker('session:finish', field('sessionId')<string>),
    close: invoker('session:close', withSession),
    onEvent: subscriber('session:event'),
  }
}

export function mcpSessionApi(line: Line) {
  const { invoker } = operationsOver<SessionRequests>(line)
  return {
    listTools: invoker('session:mcp:list-tools', withSession),
    listPrompts: invoker('session:mcp:list-prompts', withSession),
    listResources: invoker('session:mcp:list-resources', withSession),
    ping: invoker('session:mcp:ping', withSession),
    callTool: invoker(
      'session:mcp:call-tool',
      (sessionId: string, name: string, args?: unknown, options?: Opaque) => ({
        sessionId,
        name,
        args,
        ...options,
      }),
    ),
    getPrompt: invoker(
      'session:mcp:get-prompt',
      (sessionId: string, name: string, args?: unknown, options?: Opaque) => ({
        sessionId,
        name,
        args,
        ...options,
      }),
    ),
    readResource: invoker(
      'session:mcp:read-resource',
      (sessionId: string, uri: string, options?: Opaque) => ({
        sessionId,
        uri,
        ...options,
      }),
    ),
    request: invoker(
      'session:mcp:request',
      (sessionId: string, method: string, params?: unknown, options?: Opaque) => ({
        sessionId,
        method,
        params,
        ...options,
      }),
    ),
    notify: invoker('session:mcp:notify', (sessionId: string, method: string, params?: unknown) => ({
      sessionId,
      method,
      params,
    })),
  }
}
