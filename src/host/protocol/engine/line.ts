import type { ProtocolSendAnswer } from '../../../bridge/services/protocol'
import type { SessionEvent } from '../../../bridge/services/session'
import type { RequestOrder } from './run-request'

/** What the host tells the engine's process, and what it hears. */
export type ToEngine =
  | { id: number; order: RequestOrder }
  | { id: number; stop: true }
  | { id: number; host: string; isAllowed: boolean }
  | { expectsScripts: true }
export type FromEngine =
  | { id: number; event: SessionEvent }
  | { id: number; answer: ProtocolSendAnswer }
  /** A script wants to speak to it. */
  | { id: number; host: string }
