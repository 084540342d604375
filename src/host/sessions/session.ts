import type { GrpcCallKind } from '../../request/model/grpc-call-kind'
import type { Routed } from '../../request/model/transport-options'
import type { SessionLog } from './session-log'

/** A live connection. It ends when the signal with which it was opened is aborted. */
export interface Session {
  methodKind?: GrpcCallKind
  /** Settles once the message is written, for MCP with the server's answer. */
  send(message: unknown): Promise<unknown>
  /** Says that no more messages come, and waits for the end of the call. */
  finish?(): Promise<void>
}

/** Resolves once the connection is usable. */
export type OpenSession<Options> = (
  options: Routed<Options>,
  log: SessionLog,
  closed: AbortSignal,
) => Promise<Session>

/** A server has answered a JSON-RPC request with an error: an answer, not a broken connection. */
export class RpcRefusal extends Error {
  constructor(
    readonly code: number,
    message: string,
  ) {
    super(message)
  }
}

/** The message does not fit its definition, and was not sent. */
export class UnfitMessage extends Error {}
