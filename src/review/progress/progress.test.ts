// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import { change, snapshotOf, workspaceOf } from '../model/test/records'
import type { FileReviewState } from './file-review-state'
import { blockId, isAllRead, markRead, useReadMarks } from './read-marks'
import { readStoredMap, writeStoredMap } from './stored-map'

const state = (parts: Partial<FileReviewState> = {}): FileReviewState => ({
  ...{ status: 'done', completed: 1, total: 1, judged: { 'new a 0': 1 }, findings: [] },
  ...parts,
})

beforeEach(() => localStorage.clear())

async function open() {
  vi.resetModules()
  const { useReviewProgressStore } = await import('./progress-store')
  const { reviewKey } = await import('./review-key')
  const keyOf = (root: string) => reviewKey({ root }, nothing)
  return { store: useReviewProgressStore, decisions: await import('./decisions'), keyOf }
}

const nothing = workspaceOf(snapshotOf({}), [])

test('the reviews that were used last are kept, and those that were only looked at cost no place', async () => {
  const { store, keyOf } = await open()
  for (let count = 0; count < 21; count++) {
    store.getState().activate(keyOf(`review ${count}`), nothing)
    store.getState().update({ 'a.ts': state({ status: 'running' }) })
  }
  for (let count = 0; count < 30; count++) store.getState().activate(keyOf(`saved ${count}`), nothing)
  const later = (await open()).store
  const filesOf = (root: string) => {
    later.getState().activate(keyOf(root), nothing)
    return later.getState().files
  }
  expect(filesOf('review 0')).toEqual({})
  expect(filesOf('review 1')).toEqual({ 'a.ts': state({ status: 'pending' }) })
})

test('what is unreadable is left out, one by one', async () => {
  const good = { files: { 'a.ts': state() } }
  const pairs = [
    ['good', good],
    ['count', { ...good, files: { 'a.ts': state({ completed: 2 }) } }],
    ['lines', { ...good, files: { 'a.ts': state({ judged: { a: -1 } }) } }],
    ['finding', { ...good, files: { 'a.ts': state({ findings: [{ id: 1 }] as never }) } }],
    ['odd', good, 1],
  ]
  localStorage.setItem('korrindal.review.sessions.v1', JSON.stringify(pairs))
  localStorage.setItem('korrindal.review.decisions.v1', '[["a"')
  const { store, decisions } = await open()
  for (const [key] of pairs) {
    store.getState().activate(key as string, nothing)
    expect(Object.keys(store.getState().files)).toEqual(key === 'good' ? ['a.ts'] : [])
  }
  expect(decisions.readDecisions('a')).toEqual({ chosen: [], dispositions: {}, reports: [] })
  decisions.storeDecisions('a', { chosen: ['x'], dispositions: { x: 'confirmed' }, reports: [] })
  expect((await open()).decisions.readDecisions('a').chosen).toEqual(['x'])
})

test('where room is short, the oldest reviews go', () => {
  const long = 'x'.repeat(900_000)
  writeStoredMap('map', new Map(['a', 'b', 'c'].map((key) => [key, { long }])))
  expect([...readStoredMap('map', () => true).keys()]).toEqual(['b', 'c'])
  const setItem = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new Error('full')
  })
  writeStoredMap('map', new Map([['d', {}]]))
  setItem.mockRestore()
  expect(localStorage.getItem('map')).toBeNull()
})

test('an edit that was read in one file is still to be read in another', () => {
  const changes = ['a.ts', 'b.ts'].map((path) => change(path, 'one\n', 'two\n'))
  const workspace = workspaceOf(snapshotOf({}), changes)
  markRead(blockId(workspace, changes[0]!, 0), true)
  const { marks } = useReadMarks.getState()
  expect(changes.map((one) => isAllRead(marks, workspace, one))).toEqual([true, false])
})
