import type { ProtocolSendOptions } from '../../../bridge/services/protocol'
import type { Routed } from '../../../request/model/transport-options'

/** Options with everything that the page may leave to the user's settings. */
export type RequestOrder = Routed<ProtocolSendOptions> & {
  /** Where it may go, and what its scripts send, without a question; anywhere if they are missing. */
  knownHosts?: string[]
  /** Whoever has sent it reads a long answer's text from its bytes. */
  takesUnread?: boolean
}
