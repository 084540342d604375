/** An open connection, whoever holds it. */
export interface Connection {
  /** @param problem what to say of a failure without words */
  send: (message: unknown, problem?: string) => Promise<void>
  /** gRPC: says that no more messages will come, and waits for the end of the call. */
  finish?: () => Promise<void>
}
