import type { SessionOpenOptions } from '../../bridge/services/session'
import type { Routed } from '../../request/model/transport-options'
import type { Session } from './session'
import type { SessionLog } from './session-log'

/**
 * Opens a connection of any protocol that has some, and loads the protocol's client when it is first used.
 *
 * @param folder the user's data, where the policy for local programs lies
 */
export async function openSession(
  options: Routed<SessionOpenOptions>,
  log: SessionLog,
  closed: AbortSignal,
  folder: string,
): Promise<Session> {
  switch (options.kind) {
    case 'websocket':
      return (await import('./websocket')).openWebSocket(options, log, closed)
    case 'grpc':
      return (await import('./grpc/grpc')).openGrpc(options, log, closed)
    case 'mcp':
      return (await import('./mcp/mcp')).openMcp(options, log, closed, folder)
  }
}
