// @vitest-environment jsdom
import { IDBFactory } from 'fake-indexeddb'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { FirstChanges, WorkspaceChoice } from '../../bridge/services/quality'
import { change, snapshotOf, workspaceOf } from '../model/test/records'
import { openReviewRecords } from '../progress/review-records'
import { useQualityStore } from '../quality-store'
import { openFile, useReviewView } from '../workbench/review-view'
import { followProject, useReviewProject } from './review-project'

/**
 * Must match the text in review-project word for word, since the loader compares it to tell a busy
 * host from a real failure.
 */
const busy = { success: false, error: 'A project operation is already in progress.' }

/** A host that answers when it is told to. */
function host() {
  // Every question in the order it was asked; the tests answer by index and count the entries to
  // see how often the host was called.
  const asked: { choice: WorkspaceChoice; answer: (answer: object) => void }[] = []
  let onChange: (event: { root: string }) => void = () => {}
  let onFirst: (first: FirstChanges) => void = () => {}
  Object.assign(window, {
    qualityApi: {
      reviewWorkspace: (choice: WorkspaceChoice) => new Promise((answer) => asked.push({ choice, answer })),
      onScanProgress: () => () => {},
      // Keeps the listener that followProject registers, so that a test can send first changes
      // itself.
      onFirstChanges: (listener: typeof onFirst) => {
        onFirst = listener
        return () => {}
      },
      onWorkspaceChanged: (listener: typeof onChange) => {
        onChange = listener
        return () => {}
      },
    },
  })
  return {
    asked,
    changed: (root: string) => onChange({ root }),
    first: (first: FirstChanges) => onFirst(first),
  }
}

/**
 * The content is the root itself, so the same path differs between projects.
 */
const projectAt = (root: string) => ({ ...snapshotOf({ 'a.ts': root }), root })

/**
 * A round id that is not empty makes the answer an ended round.
 */
function loaded(root: string, roundId = '') {
  const snapshot = projectAt(root)
  const reviewWorkspace = { ...workspaceOf(snapshot, [change('a.ts', '', root)]), roundId }
  return { success: true, snapshot, reviewWorkspace }
}

/**
 * Runs what is already due and the promises behind it, but not the 500 ms pause between two tries.
 */
const settled = () => vi.advanceTimersByTimeAsync(0)
const rootShown = () => useReviewProject.getState().snapshot?.root
let stop = () => {}

// The records are opened before the clock is faked, so nothing in that step has to wait for a
// timer that stands still.
beforeEach(async () => {
  localStorage.clear()
  vi.stubGlobal('indexedDB', new IDBFactory())
  for (const root of ['/a', '/b']) await openReviewRecords(root)
  vi.useFakeTimers()
})
afterEach(() => {
  // Has to come before the reset: a subscriber still listening would take the missing snapshot for
  // a change of project.
  stop()
  useQualityStore.setState({ snapshot: undefined, scanning: false })
  vi.useRealTimers()
})

test('another project gets its own changes, not those that were still on their way', async () => {
  const { asked } = host()
  localStorage.setItem('quality.reviewScope:/b', 'git')
  useQualityStore.setState({ snapshot: projectAt('/a') })
  stop = followProject()
  await settled()
  openFile('a.ts')
  useQualityStore.setState({ snapshot: projectAt('/b') })
  await settled()
  expect(useReviewView.getState()).toMatchObject({ selected: '', panel: 'overview' })
  // One question at a time.
  expect(asked).toHaveLength(1)
  // Nobody wants this answer any more, but it has to arrive before the queued question for '/b'
  // can be asked.
  asked[0]!.answer(loaded('/a'))
  await settled()
  expect(rootShown()).toBeUndefined()
  expect(asked[1]!.choice).toEqual({ scope: 'git', roundId: '' })
  // The host has not followed yet.
  asked[1]!.answer(loaded('/a'))
  // The answer names the wrong root, so the loader waits its 500 ms and asks a third time.
  await vi.advanceTimersByTimeAsync(500)
  asked[2]!.answer(loaded('/b'))
  await settled()
  expect(rootShown()).toBe('/b')
  expect(useReviewProject.getState().loading).toBe(false)
})

// The two changes of '/a' set one flag, and '/other' is not the open project, so a single load
// follows the first.
test('several changes during a load lead to one more, and an ended round stays as it is', async () => {
  const { asked, changed } = host()
  useQualityStore.setState({ snapshot: projectAt('/a') })
  stop = followProject()
  await settled()
  changed('/a')
  changed('/a')
  changed('/other')
  asked[0]!.answer(loaded('/a'))
  await settled()
  expect(asked).toHaveLength(2)
  asked[1]!.answer(loaded('/a', 'round-2'))
  await settled()
  // The round on view has an id now, so this change starts no load and the count stays at 2.
  changed('/a')
  await settled()
  expect(asked).toHaveLength(2)
})

test('a busy host is asked again for a while; what was loaded stays on view', async () => {
  const { asked, changed } = host()
  useQualityStore.setState({ snapshot: projectAt('/a') })
  stop = followProject()
  await settled()
  asked[0]!.answer(loaded('/a'))
  await settled()
  changed('/a')
  await settled()
  // Question 0 was the first load; the eight tries after the change are 1 to 8, which makes nine
  // in all.
  for (let count = 1; count <= 8; count++) {
    asked[count]!.answer(busy)
    await vi.advanceTimersByTimeAsync(500)
  }
  expect(asked).toHaveLength(9)
  expect(useReviewProject.getState().error).toMatch(/busy/)
  expect(rootShown()).toBe('/a')
})

test('whoever reads the first changes of a project goes on reading when all is there', async () => {
  const { asked, first } = host()
  useQualityStore.setState({ snapshot: projectAt('/a') })
  stop = followProject()
  await settled()
  asked[0]!.answer(loaded('/a'))
  await settled()
  // The quality store still holds the former project while the first changes of '/b' are shown, as
  // during a real scan.
  const opening = async () => {
    useQualityStore.setState({ scanning: true })
    first({ root: '/b', workspace: loaded('/b').reviewWorkspace })
    await settled()
    openFile('a.ts')
  }
  await opening()
  expect([rootShown(), useReviewProject.getState().snapshot?.awaitsSymbols]).toEqual(['/b', true])
  // It could not be read to its end.
  useQualityStore.setState({ scanning: false })
  // The scan has ended while '/b' is on view and '/a' is still the chosen project, which counts as
  // failed and loads '/a' again.
  await settled()
  asked[1]!.answer(loaded('/a'))
  await settled()
  expect(rootShown()).toBe('/a')

  await opening()
  // Both go in one update: the end of the scan alone would look like a failure and throw away what
  // is being read.
  useQualityStore.setState({ scanning: false, snapshot: projectAt('/b') })
  await settled()
  expect(rootShown()).toBe('/b')
  asked[2]!.answer(loaded('/b'))
  await settled()
  // The full load replaces the first changes in place; the view is not begun anew, so the opened
  // file stays selected.
  expect(useReviewProject.getState()).toMatchObject({ isBeginning: false, loading: false })
  expect(useReviewView.getState()).toMatchObject({ selected: 'a.ts', panel: 'source' })
})
