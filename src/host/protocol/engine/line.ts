import type { ProtocolSendAnswer } from '../../../bridge/services/protocol'
import type { SessionEvent } from '../../../bridge/services/session'
import type { Wish } from '../wish'
import type { RequestOrder } from './request-order'

/** What the host tells the engine's process, and what it hears. */
export type ToEngine =
  | { id: number; order: RequestOrder }
  | { id: number; stop: true }
  | { id: number; question: number; isGranted: boolean }
  | { expectsScripts: true }
export type FromEngine =
  | { id: number; event: SessionEvent }
  | { id: number; answer: ProtocolSendAnswer }
  /** The request waits for the answer. */
  | { id: number; question: number; wish: Wish }
