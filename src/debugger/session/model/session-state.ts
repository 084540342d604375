import type { DebugResponse } from '../../../request/model/debug-response'
import type { DiscoveryResult } from '../../../request/model/discovery-result'
import type { RequestErrorKind } from '../../../request/model/request-error'
import type { ScriptReport } from '../../../request/model/script-report'
import type { RequestState } from '../../../request/model/sending/request-state'
import type { SentRequest } from '../../../request/model/sent-request'
import type { ConsoleEntry } from '../../../tools/console/console-entry'
import type { StreamEvent } from './stream-event'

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
  /** It did not leave because of a mistake that its server could answer. */
  isHeldBack: boolean
  warnings: string[]
  result: DebugResponse | null
  /** What went out, whether it was answered or not; null where the host has not sent it. */
  sent: SentRequest | null
  scriptReport: ScriptReport | null
  consoleEntries: ConsoleEntry[]
  messages: StreamEvent[]
  /** How many older ones have made way for these. */
  forgottenMessages: number
  /** A connection is open. */
  connected: boolean
  /** A request is under way, or a connection is being opened. */
  running: boolean
  /** When it was last sent. */
  startedAt: number
  /** What it called then: whatever is typed since says nothing about what became of it. */
  lastCall: Pick<RequestState, 'requestMethod' | 'url'>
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
  isHeldBack: false,
  warnings: [],
  result: null,
  sent: null,
  scriptReport: null,
  consoleEntries: [],
  messages: [],
  forgottenMessages: 0,
  connected: false,
  running: false,
  startedAt: 0,
  lastCall: { requestMethod: '', url: '' },
  sending: false,
  awaitingMessage: false,
  showSessionLog: false,
  discovery: null,
  discoveryLoading: false,
  discoveryError: null,
}
