// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { useDocumentStore } from '../../documents/use-document-store'
import type { LiveSession } from './live-session'
import { idleRun } from './model/session-state'
import {
  closeDebugSession,
  isDraftDirty,
  isInAnswer,
  leaveDebugSession,
  liveSession,
  moveDebugSession,
  passOnRun,
  registerSession,
  takePassedRun,
} from './session-registry'
import { sessionKeyOf } from './session-target'

/**
 * Stands in for a live session with just the members that the registry touches. The tracker is
 * dirty as soon as state has a key named dirty, whatever its value.
 */
function session(key: string, state: object = {}, documentId = 'd') {
  const own = {
    documentId,
    store: { getState: () => ({ ...idleRun, ...state }), setState: vi.fn() },
    tracker: { dirty: 'dirty' in state },
    move: vi.fn(),
    end: vi.fn(),
  }
  registerSession(key, own as unknown as LiveSession)
  return own
}

test('of the tabs that were left the last eight stay as they were; who comes back to one keeps it', () => {
  const names = Array.from({ length: 10 }, (_, index) => `left ${index}`)
  const all = names.map((name) => session(name))
  // The indexes of the sessions that were ended, so [1, 2] means 'left 1' and 'left 2'.
  const ended = () => all.flatMap(({ end }, index) => (end.mock.calls.length > 0 ? [index] : []))
  for (const name of names.slice(0, 8)) leaveDebugSession(name)
  // An unknown key must not take a place: as a ninth entry it would push out 'left 0'.
  leaveDebugSession('never opened')
  expect(ended()).toEqual([])
  // Looking a session up takes it off the list of those left, which now holds 1 to 7.
  expect(liveSession('left 0')).toBe(all[0])
  leaveDebugSession('left 8')
  expect(ended(), 'one is in use again').toEqual([])
  // The list held 1 to 8, so the ninth entry ends the oldest, 'left 1'. Leaving 'left 0' again
  // puts it last, and 'left 2' is the next to go.
  leaveDebugSession('left 9')
  expect(ended()).toEqual([1])
  leaveDebugSession('left 0')
  expect(ended()).toEqual([1, 2])
  expect(liveSession('left 2')).toBe(undefined)
  // Closing all ten empties the registry, which the tests share, and shows that the two already
  // gone are not ended twice.
  for (const name of names) closeDebugSession(name)
  expect(all.map(({ end }) => end.mock.calls.length)).toEqual(Array(10).fill(1))
})

test('a session goes with its operation, and ends with its document alone', () => {
  const from = { path: '/pets', method: 'get' }
  const to = { path: '/animals', method: 'post' }
  const keyAt = (place: typeof from) => sessionKeyOf({ documentId: 'd', ...place })
  const [mine, other] = [session(keyAt(from), { dirty: true }), session('other', {}, 'e')]
  // Both documents have to be there first, so that taking 'd' away below is noticed as a document
  // that has gone.
  useDocumentStore.setState({ documents: [{ id: 'd' }, { id: 'e' }] as never })
  // No session stands at the place this move starts from, so nothing may happen.
  moveDebugSession('d', to, from)
  expect(mine.move).not.toHaveBeenCalled()
  moveDebugSession('d', from, to)
  expect(mine.move).toHaveBeenCalledWith({ documentId: 'd', ...to })
  expect([liveSession(keyAt(from)), liveSession(keyAt(to))]).toEqual([undefined, mine])
  expect([isDraftDirty(keyAt(to)), isDraftDirty('other'), isDraftDirty('none')]).toEqual([true, false, false])
  useDocumentStore.setState({ documents: [{ id: 'e' }] as never })
  expect([mine.end.mock.calls.length, other.end.mock.calls.length]).toEqual([1, 0])
  closeDebugSession('other')
})

test('the last answer goes on with the request that it has become, once, and never one that still runs', () => {
  const result = { body: 'the answer' }
  session('quick', { result, url: 'https://a.test' })
  expect([isInAnswer('answer'), isInAnswer('question')]).toEqual([true, false])
  passOnRun('quick', 'later')
  // The url is not handed on: only the fields that idleRun names travel. Taking the run removes
  // it, hence undefined the second time.
  expect(takePassedRun('later')).toEqual({ ...idleRun, result })
  expect(takePassedRun('later')).toBe(undefined)
  const known = session('known')
  // The target already has a session, so the run is written straight into its store and nothing is
  // kept for later.
  passOnRun('quick', 'known')
  expect(known.store.setState).toHaveBeenCalledWith({ ...idleRun, result })
  expect(takePassedRun('known')).toBe(undefined)
  for (const busy of ['running', 'connected']) {
    session(busy, { result, [busy]: true })
    passOnRun(busy, 'later')
    expect(takePassedRun('later'), busy).toBe(undefined)
  }
})
