import { base64 } from '../../base/base64'
import type { CredentialHome } from '../../request/model/credentials/credential-home'
import type { GrpcCallKind } from '../../request/model/grpc-call-kind'
import type { Answer, TextMap } from '../answers'
import { field, operationsOver, runsLong, same, waitsForPerson } from '../invoker'
import type { Line } from '../line'

export interface SessionEvent {
  sessionId: string
  /** Rises by one with each event of a session; the page tells events apart by it. */
  seq: number
  /** Milliseconds since the epoch. */
  at: number
  direction: 'in' | 'out' | 'meta'
  /** "open", "message", "text", "binary", "metadata", "status", "error", "end", "close", or a name of the server's. */
  kind?: string
  event?: string
  data?: unknown
  error?: unknown
  meta?: unknown
  /** Only the last event of a session has one. */
  state?: 'closed' | 'error'
}

interface OpenOptions {
  /** Of the page's making; the host keeps it. */
  sessionId: string
  /** Whose credentials it takes along. */
  home?: CredentialHome
  /** What the request declares; authentication is applied already. */
  headers?: TextMap
  /** How many events the host remembers. */
  maxEvents?: number
  /** Bytes of one message. */
  maxResponseSize?: number
  /** For opening, and for an answer; 0 waits for ever. */
  timeoutMs?: number
  /** The other members of the operation's protocol configuration. */
  [member: string]: unknown
}

export interface WebSocketOpenOptions extends OpenOptions {
  kind: 'websocket'
  url: string
  subprotocols?: string[]
}

/** Where the definition of a gRPC service comes from: the server itself, or files. */
export interface GrpcDefinitionOptions {
  /** A scheme in front means nothing: `tls` decides. */
  address: string
  tls?: boolean
  /** On unless exactly false. */
  reflection?: boolean
  protoPaths?: string[]
  includeDirs?: string[]
  metadata?: TextMap
}

export interface GrpcOpenOptions extends OpenOptions, GrpcDefinitionOptions {
  kind: 'grpc'
  /** The full name. */
  service: string
  method: string
  /** For a call with one message and one answer. */
  deadlineMs?: number
  streamDeadlineMs?: number
}

export interface McpOpenOptions extends OpenOptions {
  kind: 'mcp'
  transport: 'stdio' | 'http'
  /** Over HTTP. */
  endpoint?: string
  /** Over standard input and output. */
  command?: string
  args?: string[]
  cwd?: string
  env?: TextMap
}

export type SessionOpenOptions = WebSocketOpenOptions | GrpcOpenOptions | McpOpenOptions

/** How bytes travel, in both directions. */
export interface Base64Data {
  base64: string
}

/** An MCP server's refusal has the code "MCP_RPC_ERROR" and these details. */
type SendAnswer = Answer<{ result?: unknown }> & { details?: { code: number; message: string } }

export interface SessionRequests {
  /** Answers once the connection is usable. */
  'session:open': (ask: SessionOpenOptions) => Answer<{
    sessionId: string
    warnings?: string[]
    methodKind?: GrpcCallKind
    events?: SessionEvent[]
  }>
  /**
   * Answers once the message is written, for MCP once the server has answered it. The code "INVALID_MESSAGE" says that
   * the message itself is to blame.
   */
  'session:send': (ask: { sessionId: string; message: unknown }) => SendAnswer
  'session:get-state': (ask: { sessionId: string }) => Answer<{ events: SessionEvent[] }>
  /** Answers once the call has ended, with the events since then. */
  'session:finish': (ask: { sessionId: string }) => Answer & { events: SessionEvent[] }
  /** Ends a session or a one-shot run; one that nobody knows has ended already. */
  'session:close': (ask: { sessionId: string }) => Answer
}

export interface SessionEvents {
  'session:event': SessionEvent
}

const asBase64 = (bytes: Uint8Array): Base64Data => ({ base64: base64(bytes) })

export function sessionApi(line: Line) {
  const { invoker, subscriber } = operationsOver<SessionRequests, SessionEvents>(line, {
    'session:open': waitsForPerson,
    'session:send': runsLong,
    'session:finish': runsLong,
  })
  return {
    open: invoker('session:open', same<SessionOpenOptions>),
    send: invoker('session:send', (sessionId: string, message: unknown) => ({
      sessionId,
      message: message instanceof Uint8Array ? asBase64(message) : message,
    })),
    getState: invoker('session:get-state', field('sessionId')<string>),
    finish: invoker('session:finish', field('sessionId')<string>),
    close: invoker('session:close', field('sessionId')<string>),
    onEvent: subscriber('session:event'),
  }
}
