import type { NamedRequest } from '../../documents/requests/named-requests'
import type { Operation } from '../../openapi/document'
import type { Protocol } from '../../openapi/operation-protocol'
import type { PastedRequest } from '../../request/model/pasted-request'
import type { ParsedOperation } from '../../request/model/sending/parsed-operation'
import type { RequestValues } from '../../request/model/sending/request-values'
import type { ServerRow } from '../../request/model/server-rows'
import type { Variable } from '../../request/model/variables'
import type { DebugSessionStore } from './debug-session-store'
import type { Discovery } from './discovery/discovery'
import type { ProtocolShape } from './model/protocol-shape'

/** One open request of the debugger, as views get it. It lives on while no view shows it. */
export interface DebugSession extends SessionActions {
  /** What `sessionKeyOf` makes of its document and operation, or of its quick request. */
  key: string
  parsed: ParsedOperation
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
}

/** What can be done with an open request. None of it fails where a failure can be shown: that stands in the store. */
export interface SessionActions extends Runner, Discovery {
  /** To whom it belongs. */
  documentId: string
  store: DebugSessionStore
  protocol: Protocol
  /** To whom its environment variables belong. */
  variableHome: () => string
  /** The operation with all that was edited, the request included. */
  buildOperation: () => Operation
  /** Takes a request that was copied elsewhere into its fields. False where the protocol has none of them. */
  paste: (pasted: PastedRequest) => boolean
  /** Those that the operation has under names: what somebody has saved, then the examples of its document. */
  namedRequests: () => readonly NamedRequest[]
  /** Makes it one of them. */
  choose: (named: NamedRequest) => void
  /** Gives back what the last paste or choice has replaced. False where something was edited since. */
  takeBack: () => boolean
  /** Lets it go to a server that its user has chosen for it, or with null to where the environment leads. */
  sendTo: (serverOverrideId: string | null) => void
  /** Signs in as its document says, in place of what was chosen for it alone. */
  followSignIn: () => void
  /** Puts the values that somebody has typed into the operation's path where they belong. */
  settleAddress: () => void
  /** Fails with a message for the user when a parameter lacks its value. */
  requestValues: () => RequestValues
  /** What a variable says now, for a program that others may read: a secret keeps its name unless it is asked for. */
  knownValue: (name: string, withSecrets?: boolean) => string | undefined
  /** Keeps the request as it is over restarts, and calls it saved. Fails when the storage is full. */
  saveDebug: () => boolean
  /** Whether something of it was edited or saved, so that it may differ from its document. */
  isOwn: () => boolean
  /** Forgets what was edited and saved: the request is what its document says. */
  returnToDocument: () => void
  /** Writes down at once what was edited. */
  flushDraft: () => void
}

export interface Runner {
  /**
   * Sends the request, or connects.
   *
   * @param isAsItIs also with mistakes that its server could answer
   */
  start: (isAsItIs?: boolean) => Promise<void>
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
}
