// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import type { ReviewFinding } from '../model/findings'
import { changedLines, withMarks } from '../model/line-marks'
import { lineInHunk } from '../model/lines'
import { change, lines, snapshotOf, workspaceOf } from '../model/test/records'
import type { FileReviewState } from './file-review-state'
import { isAllRead, isBlockRead, markRead, nextUnread, partlyRead, useReadMarks } from './read-marks'
import { readStoredMap, writeStoredMap } from './stored-map'

const state = (parts: Partial<FileReviewState> = {}): FileReviewState => ({
  ...{ status: 'done', completed: 1, total: 1, judged: '', findings: [] },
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

test('an edit elsewhere takes away no finding, and no reason of a failure', async () => {
  const { store } = await open()
  const { reviewKey } = await import('./review-key')
  const show = (revision: string, after: string) => {
    const changes = [change('a.ts', text, after), change('b.ts', 'x\n', 'y\n')]
    const workspace = { ...workspaceOf(snapshotOf({}), changes), revision }
    store.getState().activate(reviewKey({ root: '/project' }, workspace), workspace)
    return changes[0]!
  }
  const [one, two] = [lines(5, (line) => `one ${line}`), lines(6, (line) => `two ${line}`)]
  const text = one + two
  const first = show('first', two + one)
  const found = { id: 'id', path: 'a.ts', side: 'old', line: 3, revision: 'first' } as ReviewFinding
  const judged = withMarks('', first, changedLines(first))
  const failed = state({ status: 'failed', completed: 0, judged: '', error: 'It is busy.', errorStatus: 503 })
  store.getState().update({ 'a.ts': state({ judged, findings: [found] }), 'b.ts': failed })
  // What has moved is now said to have stayed.
  for (const [revision, from] of [
    ['second', 3],
    ['third', 4],
  ] as const) {
    const shorter = two.split('\n').slice(from).join('\n')
    expect(lineInHunk(show(revision, shorter + one), 'old', 3)).toBe(false)
    const { files, update } = store.getState()
    expect(files['a.ts']!.findings).toEqual([{ ...found, revision }])
    expect(files['b.ts']).toMatchObject({ status: 'failed', error: 'It is busy.' })
    update(files)
  }
})

test('what is unreadable is left out, one by one', async () => {
  const good = { files: { 'a.ts': state() } }
  const pairs = [
    ['good', good],
    ['count', { ...good, files: { 'a.ts': state({ completed: 2 }) } }],
    ['lines', { ...good, files: { 'a.ts': state({ judged: 'a' }) } }],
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
  markRead(changes[0]!, 0, true)
  const { marks } = useReadMarks.getState()
  expect(changes.map((one) => isAllRead(marks, one))).toEqual([true, false])
  expect(nextUnread(marks, workspace, 'b.ts')).toBeUndefined()
})

test('after an edit only the lines that are new are still to be read', () => {
  const first = change('c.ts', '', 'one\ntwo\nthree\n')
  markRead(first, 0, true)
  const edited = change('c.ts', '', 'one\n2\nthree\n')
  const { marks } = useReadMarks.getState()
  expect([isBlockRead(marks, edited, 0), partlyRead(marks, edited)]).toEqual([false, new Set([0])])
  expect(isAllRead(marks, first)).toBe(true)
})

test('what was decided stays with the findings, also when somebody goes back to an earlier state', async () => {
  const { decisions } = await open()
  const keyOf = (revision: string) => JSON.stringify(['prompt', '/project', 'base', revision, 'en'])
  const decide = (revision: string, id: string, chosen: string[]) => {
    const { dispositions } = decisions.readDecisions(keyOf(revision))
    const next = { dispositions: { ...dispositions, [id]: 'confirmed' as const }, chosen, reports: [] }
    decisions.storeDecisions(keyOf(revision), next)
  }
  decide('one', 'a', ['a'])
  decide('two', 'b', ['a', 'b'])
  const whole = { dispositions: { a: 'confirmed', b: 'confirmed' }, chosen: ['a', 'b'], reports: [] }
  expect([decisions.readDecisions(keyOf('one')), decisions.readDecisions(keyOf('three'))]).toEqual([
    whole,
    whole,
  ])
  decisions.storeDecisions(keyOf('three'), { chosen: [], dispositions: {}, reports: [] })
  expect(decisions.readDecisions(keyOf('four')).chosen).toEqual([])
})
