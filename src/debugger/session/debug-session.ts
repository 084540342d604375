import type { OpenApiDocument, Operation } from '../../openapi/document'
import type { Protocol } from '../../openapi/operation-protocol'
import type { ServerRow } from '../../request/model/server-rows'
import type { Variable } from '../../request/model/variables'
import type { DebugSessionStore } from './debug-session-store'
import type { ProtocolShape } from './model/protocol-shape'
import type { RequestValues } from './model/request-values'

/** One open request of the debugger. It lives on while no view shows it. */
export interface DebugSession {
  /** What `sessionKeyOf` makes of its document and operation, or of its quick request. */
  key: string
  store: DebugSessionStore
  parsed: ParsedOperation
  protocol: Protocol
  shape: ProtocolShape
  /** The servers that the request may be sent to. */
  validServers: readonly ServerRow[]
  /** The one that the store's `serverId` names. */
  server: ServerRow | undefined
  baseUrl: string
  /** Those of this moment. */
  readonly variables: readonly Variable[]
  /** gRPC: messages go out one by one. */
  duplexGrpc: boolean
  serverStreamingGrpc: boolean

  /** Sends the request, or connects. How it went stands in the store: it never fails. */
  start: () => Promise<void>
  /** Ends whatever runs or is open. */
  stop: () => void
  /** Sends the selected message, or the body, over the open connection. */
  sendMessage: () => Promise<void>
  /** gRPC: no more messages will be sent. */
  finishStream: () => Promise<void>
  /** The next WebSocket message that arrives is no longer taken for a reply. */
  stopWaiting: () => void
  /** Empties the list of messages, with those that were about to join it. */
  clearMessages: () => void

  /** The operation with all that was edited, the request included. */
  buildOperation: () => Operation
  /** Fails with a message for the user when a parameter lacks its value. */
  requestValues: () => RequestValues
  /** Keeps the request as it is over restarts, and calls it saved. */
  saveDebug: () => boolean
  flushDraft: () => void

  /** What the discovery panel offers the request bar; null while there is none. */
  grpcActionsRef: { current: DiscoveryPanelApi | null }
}

/** What the session's operation was when the document could last be read. */
export interface ParsedOperation {
  doc: OpenApiDocument
  op: Operation
}

export interface DiscoveryPanelApi {
  /** Asks the server for its services. */
  discoverReflection: () => void
  /** Reads them from files that the user picks. */
  importProto: () => void
}
