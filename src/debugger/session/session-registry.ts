import { onDocumentGone } from '../../documents/on-document-gone'
import { forgetHistory } from '../../editor/document-history'
import type { EndpointLocation } from '../../openapi/move-operation'
import type { DraftDirtyTracker } from './draft-tracker'
import type { LiveSession } from './live-session'
import { idleRun, type RunState } from './model/session-state'
import { type SessionTarget, sessionKeyOf } from './session-target'

/** Sessions live as long as their tabs, shown or not. Their code is loaded with the debugger, this file earlier. */
const sessions = new Map<string, LiveSession>()

/** Sessions whose tab another one has taken over; the last one left stands last. */
let left: string[] = []
const mostLeft = 8

export function liveSession(key: string): LiveSession | undefined {
  left = left.filter((other) => other !== key)
  return sessions.get(key)
}

export const registerSession = (key: string, session: LiveSession): void => {
  sessions.set(key, session)
}

/** The last runs of requests that have become others, until their new sessions begin. */
const passedOn = new Map<string, RunState>()

/** A quick request is now an operation, or one is a quick request again: what it was answered stays in view. */
export function passOnRun(from: string, to: string): void {
  const state = sessions.get(from)?.store.getState()
  if (!state || state.running || state.connected) return
  const names = Object.keys(idleRun) as (keyof RunState)[]
  const run = Object.fromEntries(names.map((name) => [name, state[name]])) as unknown as RunState
  const known = sessions.get(to)
  if (known) known.store.setState(run)
  else passedOn.set(to, run)
}

export function takePassedRun(key: string): RunState | undefined {
  const run = passedOn.get(key)
  passedOn.delete(key)
  return run
}

/** Names the undo history of its body. */
export const bodyHistoryOf = (key: string): string => `body:${key}`

/** Ends all that runs in a session: its tab was closed. */
export function closeDebugSession(key: string): void {
  const session = liveSession(key)
  sessions.delete(key)
  session?.end()
  forgetHistory(bodyHistoryOf(key))
}

onDocumentGone((gone) => {
  for (const [key, { documentId }] of [...sessions]) if (documentId === gone) closeDebugSession(key)
})

/** Its tab now shows another request. Whoever comes back soon finds the last answer still there. */
export function leaveDebugSession(key: string): void {
  if (!liveSession(key)) return
  left.push(key)
  if (left.length > mostLeft) closeDebugSession(left[0]!)
}

/** An operation has moved in its document: its session goes along, with its answer or open connection. */
export function moveDebugSession(documentId: string, from: EndpointLocation, to: EndpointLocation): void {
  const key = sessionKeyOf({ documentId, ...from })
  const session = sessions.get(key)
  if (!session) return
  const target: SessionTarget = { documentId, ...to }
  session.move(target)
  sessions.delete(key)
  sessions.set(sessionKeyOf(target), session)
}

/** Whether one of the answers in view says it. */
export const isInAnswer = (text: string): boolean =>
  [...sessions.values()].some(({ store }) => store.getState().result?.body.includes(text))

/** For whoever closes a tab, and asks first. */
export const draftTracker = (key: string): DraftDirtyTracker | undefined => sessions.get(key)?.tracker
export const isDraftDirty = (key: string): boolean => draftTracker(key)?.dirty ?? false
