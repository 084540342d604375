// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import type { FileReviewState } from './progress-store'
import { readStoredMap, writeStoredMap } from './stored-map'

const state = (parts: Partial<FileReviewState> = {}): FileReviewState => ({
  ...{ status: 'done', completed: 1, total: 1, findings: [] },
  ...parts,
})

beforeEach(() => localStorage.clear())

async function open() {
  vi.resetModules()
  const { useReviewProgressStore } = await import('./progress-store')
  return { store: useReviewProgressStore, decisions: await import('./decisions') }
}

test('the reviews that were used last are kept, and those that were only looked at cost no place', async () => {
  const { store } = await open()
  for (let count = 0; count < 21; count++) {
    store.getState().activate(`review ${count}`)
    store.getState().markBatch(0, { 'a.ts': state({ status: 'running' }) })
  }
  for (let count = 0; count < 30; count++) store.getState().activate(`saved ${count}`)
  const later = (await open()).store
  const filesOf = (key: string) => {
    later.getState().activate(key)
    return later.getState().files
  }
  expect(filesOf('review 0')).toEqual({})
  expect(filesOf('review 1')).toEqual({ 'a.ts': state({ status: 'pending' }) })
  expect(later.getState().completedBatches).toEqual([0])
})

test('what is unreadable is left out, one by one', async () => {
  const good = { files: { 'a.ts': state() }, completedBatches: [0] }
  const pairs = [
    ['good', good],
    ['count', { ...good, files: { 'a.ts': state({ completed: 2 }) } }],
    ['batch', { ...good, completedBatches: [-1] }],
    ['finding', { ...good, files: { 'a.ts': state({ findings: [{ id: 1 }] as never }) } }],
    ['odd', good, 1],
  ]
  localStorage.setItem('korrindal.review.sessions.v1', JSON.stringify(pairs))
  localStorage.setItem('korrindal.review.decisions.v1', '[["a"')
  const { store, decisions } = await open()
  for (const [key] of pairs) {
    store.getState().activate(key as string)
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
