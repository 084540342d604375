import type { CredentialHome } from '../../../request/model/credentials/credential-home'
import type { ParsedOperation } from '../../../request/model/sending/parsed-operation'
import type { PreparedRequest } from '../../../request/model/sending/prepared-request'
import type { RequestContext } from '../../../request/model/sending/request-context'
import type { DebugSessionStore } from '../debug-session-store'
import type { AwaitedReply } from './awaited-reply'
import type { EventQueue } from './event-queue'
import type { Run } from './run'

/** One request on its way, and where to tell what becomes of it. */
export interface Sending {
  request: PreparedRequest
  context: RequestContext
  parsed: ParsedOperation
  /** Where its credentials may go. */
  home: CredentialHome
  store: DebugSessionStore
  events: EventQueue
  reply: AwaitedReply
  run: Run
  /** False when the user has stopped it, or begun another. Asked after every wait. */
  isCurrent: () => boolean
}
