/*
 * Keeps one live session for each key: the registered one is handed back while its operation keeps
 * its protocol, and is otherwise closed and replaced by a new one under the same key.
 */
import type { OpenApiDocument } from '../../openapi/document'
import { operationProtocol } from '../../openapi/operation-protocol'
import { createLiveSession, type LiveSession } from './live-session'
import { findTarget } from './open-request'
import { closeDebugSession, liveSession, registerSession, takePassedRun } from './session-registry'
import { type SessionTarget, sessionKeyOf } from './session-target'

/** The session of this target, made when there is none; undefined while nobody knows its operation. */
export function openDebugSession(
  target: SessionTarget,
  document: OpenApiDocument | null,
): LiveSession | undefined {
  const key = sessionKeyOf(target)
  const known = liveSession(key)
  const found = document ? findTarget(target, document) : undefined
  // Without a document, or when the target is no longer found in it, a session that is already
  // open stays as it is.
  if (!found || known?.protocol === operationProtocol(found.op)) return known
  closeDebugSession(key)
  const session = createLiveSession(target, found, takePassedRun(key))
  registerSession(key, session)
  return session
}
