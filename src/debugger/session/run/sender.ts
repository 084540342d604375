import type { ParsedOperation } from '../debug-session'
import type { DebugSessionStore } from '../debug-session-store'
import type { PreparedRequest } from '../model/prepared-request'
import type { RequestContext } from '../model/request-context'
import type { AwaitedReply } from './awaited-reply'
import type { EventQueue } from './event-queue'
import type { Run } from './run'

/** Of a session, what its roads out write to. */
export interface Sender {
  store: DebugSessionStore
  events: EventQueue
  reply: AwaitedReply
}

/** One request on its way. Each road checks after every wait whether its run is still the one that counts. */
export interface Sending extends Sender {
  run: Run
  /** False when the user has stopped it, or begun another. */
  isCurrent: () => boolean
  context: RequestContext
  request: PreparedRequest
  parsed: ParsedOperation
}
