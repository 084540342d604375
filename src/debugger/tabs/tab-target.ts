/*
 * Turns a tab into the target of a debug session, where a quick request takes precedence over the
 * node's path and method.
 */
import type { SessionTarget } from '../session/session-target'
import type { WorkspaceTab } from './open-tabs'

/** What a tab of the debugger debugs. */
export function tabTarget(documentId: string, { scratchId, node }: WorkspaceTab): SessionTarget {
  const { path = '', method = '' } = node?.metadata ?? {}
  return scratchId ? { documentId, scratchId } : { documentId, path, method }
}
