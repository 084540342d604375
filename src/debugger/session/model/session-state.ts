import type { JsonObject } from '../../../base/record'
import type { Parameter } from '../../../openapi/document'
import type { AuthConfig } from '../../../request/model/auth/auth-config'
import type { DebugResponse } from '../../../request/model/debug-response'
import type { DiscoveryResult } from '../../../request/model/discovery-result'
import type { GrpcCallKind } from '../../../request/model/grpc-call-kind'
import type { MessageGroup } from '../../../request/model/message-group'
import type { RequestErrorKind } from '../../../request/model/request-error'
import type { RunnerSettings } from '../../../request/model/runner-settings'
import type { ParameterValues } from '../../../request/model/saved-debug-request'
import type { ScriptReport } from '../../../request/model/script-report'
import type { ConsoleEntry } from '../../../tools/console/console-entry'
import type { StreamEvent } from './stream-event'

/** The operation's "x-<protocol>" object as edited: typed by hand, so anything may stand in it. */
export interface ProtocolConfig extends JsonObject {
  /** Always there, also where the protocol isn't gRPC. */
  callKind: GrpcCallKind
}

/** The request as the user edits it. */
export interface RequestState {
  /** The server row whose URL the request's begins with; empty for none. */
  serverId: string
  /** Null follows the active environment, empty text leaves `url` as it is, other text names a server row. */
  serverOverrideId: string | null
  summary: string
  /** As typed: with {{variables}} and {placeholders}. */
  url: string
  /** Upper case. */
  requestMethod: string
  auth: AuthConfig
  parameters: Parameter[]
  values: ParameterValues
  settings: RunnerSettings
  /** Of a form: the JSON text of its `FormFieldRow`s. */
  body: string
  /** The media type; empty for none. */
  bodyType: string
  /** JSON text of an object from header name to value. */
  headersText: string
  scripts: { before: string; after: string }
  protocolConfig: ProtocolConfig
  messageGroups: MessageGroup[]
  /** The id of a message group; the first counts when there is none of this id. */
  selectedMessage: string
}

/** What became of it when it was last sent. */
export interface RunState {
  /**
   * "Idle", "Connecting", "Connected", "Stopped", "Complete", "Failed", "Timed out", "Stream finished", "Closed",
   * "HTTP 200" while a body arrives, "Complete · HTTP 200", "Closed · 1000", or what a server's own end is called.
   */
  state: string
  /** Empty for none. */
  error: string
  errorCode: RequestErrorKind | null
  warnings: string[]
  result: DebugResponse | null
  scriptReport: ScriptReport | null
  consoleEntries: ConsoleEntry[]
  messages: StreamEvent[]
  /** A connection is open. */
  connected: boolean
  /** A request is under way, or a connection is being opened. */
  running: boolean
  /** A message is being sent over the open connection. */
  sending: boolean
  /** A WebSocket message was sent, and the next one that arrives is its reply. */
  awaitingMessage: boolean
  showSessionLog: boolean
  /** What the server said it offers, when it was asked. */
  discovery: DiscoveryResult | null
  discoveryLoading: boolean
  discoveryError: { message: string; details?: string } | null
}

export type DebugSessionState = RequestState & RunState

export const idleRun: RunState = {
  state: 'Idle',
  error: '',
  errorCode: null,
  warnings: [],
  result: null,
  scriptReport: null,
  consoleEntries: [],
  messages: [],
  connected: false,
  running: false,
  sending: false,
  awaitingMessage: false,
  showSessionLog: false,
  discovery: null,
  discoveryLoading: false,
  discoveryError: null,
}
