// @vitest-environment jsdom
import { IDBFactory } from 'fake-indexeddb'
import { beforeEach, expect, test, vi } from 'vitest'
import { newPage } from '../../documents/test/new-page'
import type { ReviewFinding } from '../model/findings'
import { changedLines, withMarks } from '../model/line-marks'
import type { FileChange } from '../model/records'
import { change, lines, snapshotOf, workspaceOf } from '../model/test/records'
import type { FileReviewState } from './file-review-state'

const state = (parts: Partial<FileReviewState> = {}): FileReviewState => ({
  status: 'done',
  completed: 1,
  total: 1,
  judged: '',
  findings: [],
  ...parts,
})

const root = '/project'

/** The page as it is after it was loaded: only what was kept is there. */
async function open(project = root) {
  // The imports have to follow newPage and be dynamic, so that the stores start empty. The records
  // are opened before the read marks, because openReadMarks fills its store from them.
  await newPage()
  const { openReviewRecords } = await import('./review-records')
  await openReviewRecords(project)
  const { useReviewProgressStore } = await import('./progress-store')
  const triage = await import('./triage')
  const read = await import('./read-marks')
  triage.openTriage(project)
  read.openReadMarks(project)
  return {
    triage,
    read,
    /** Answers what is known of the file. */
    show(...changes: FileChange[]) {
      // The first hundred changes are followed within activate itself, so the state of the first
      // one can be read right after the call.
      const workspace = workspaceOf(snapshotOf({}), changes)
      useReviewProgressStore.getState().activate({ root: project, language: 'en' }, workspace)
      return useReviewProgressStore.getState().files[changes[0]!.path]
    },
    // Parts that aren't named fall back to a review that is done, with no line judged and nothing
    // found.
    update: (path: string, parts: Partial<FileReviewState>) =>
      useReviewProgressStore.getState().update({ [path]: state(parts) }),
  }
}

const finding = (parts: Partial<ReviewFinding>) =>
  ({ id: 'id', path: 'a.ts', side: 'new', line: 1, title: 'Breaks', ...parts }) as ReviewFinding
/**
 * Marks as they are after a model has seen the whole change.
 */
const everyLine = (of: FileChange) => withMarks('', of, changedLines(of))

// A new factory means an empty database, so no test finds the records of the one before.
beforeEach(() => {
  localStorage.clear()
  vi.stubGlobal('indexedDB', new IDBFactory())
})

test('the review of one project takes no place from another', async () => {
  const edited = change('a.ts', '', 'a\n')
  const evidence = 'x'.repeat(1_000_000)
  const projects = ['/one', '/two', '/three', '/four']
  // All four are written before any is read again, so a project that a later one had pushed out
  // would be missed below.
  for (const project of projects) {
    const { show, update } = await open(project)
    show(edited)
    update('a.ts', { judged: everyLine(edited), findings: [finding({ title: project, evidence })] })
  }
  for (const project of projects) {
    expect((await open(project)).show(edited)!.findings).toEqual([finding({ title: project, evidence })])
  }
})

test('what is found late shows in its own project, not at the file of the same name in the one open now', async () => {
  const edited = change('a.ts', '', 'a\n')
  const [file] = snapshotOf({ 'a.ts': 'a\n' }).files
  const { show } = await open()
  const { keepFound, useReviewProgressStore } = await import('./progress-store')
  // The owner is fixed to /project, like a review that began there and ends after the user has
  // gone elsewhere.
  const find = (title: string) => keepFound({ root, language: 'en' }, file!, [finding({ title })])
  const shown = () => useReviewProgressStore.getState().files
  show(edited)
  find('early')
  expect(shown()).toMatchObject({ 'a.ts': { findings: [{ title: 'early' }] } })
  const next = { root: '/next', language: 'en' }
  useReviewProgressStore.getState().activate(next, workspaceOf(snapshotOf({}), [edited]))
  // The root on view is now /next, so keepFound writes the record and returns before it touches
  // the store.
  find('late')
  expect(shown()).toEqual({})
  // There is one such record per file, so the later finding has replaced the early one.
  expect(show(edited)!.findings).toEqual([finding({ title: 'late' })])
})

test('when another branch changes everything, all files are followed, one after another', async () => {
  const { show, update } = await open()
  // 250 is more than the 100 that are followed at once, so 150 are left to the steps. Each call
  // makes new objects, and since activate knows a change by its identity, every state has to come
  // from the records again.
  const filesOf = (text: string) => Array.from({ length: 250 }, (_, index) => change(`${index}.ts`, '', text))
  show(...filesOf('a\nb\n'))
  for (const one of filesOf('a\nb\n')) update(one.path, { judged: everyLine(one) })
  const { allFollowed, reviewStateOf, useReviewProgressStore } = await import('./progress-store')
  const done = () =>
    Object.values(useReviewProgressStore.getState().files).filter(({ status }) => status === 'done').length
  show(...filesOf('a\nc\n'))
  // Whatever has been followed so far is pending, as the line c was never judged; the other files
  // have no state yet.
  expect(done()).toBe(0)
  await allFollowed()
  expect([done(), Object.keys(useReviewProgressStore.getState().files).length]).toEqual([0, 250])
  show(...filesOf('a\nb\n'))
  // This is the last of the 250, far behind the first hundred. reviewStateOf follows a waiting
  // file itself instead of leaving it to its turn.
  expect(reviewStateOf('249.ts')).toMatchObject({ status: 'done' })
  await allFollowed()
  expect(done()).toBe(250)
})

test('an edit elsewhere takes away no finding, and no reason of a failure', async () => {
  const { show, update } = await open()
  const [one, two] = [lines(5, (line) => `one ${line}`), lines(6, (line) => `two ${line}`)]
  const other = change('b.ts', 'x\n', 'y\n')
  const after = (text: string) => change('a.ts', one + two, text)
  const first = after(two + one)
  show(first, other)
  update('a.ts', { judged: everyLine(first), findings: [finding({ side: 'old', line: 3 })] })
  // No line of it was judged and nothing found, so it is the new error that makes update keep this
  // state.
  update('b.ts', { status: 'failed', completed: 0, error: 'It is busy.', errorStatus: 503 })
  // What has moved is now said to have stayed.
  for (const from of [3, 4]) {
    const shorter = after(two.split('\n').slice(from).join('\n') + one)
    expect(show(shorter, other)!.findings).toEqual([finding({ side: 'old', line: 3 })])
    expect(show(other, shorter)).toMatchObject({ status: 'failed', error: 'It is busy.' })
    // Keeps the state as it was carried over, so the next round builds on that one and not just on
    // the first.
    update('a.ts', show(shorter, other)!)
  }
  expect(show(change('b.ts', 'x\n', 'z\n')), 'an edit is no new try').toMatchObject({
    status: 'failed',
    error: 'It is busy.',
  })
})

const code = 'function save(user) {\n  check(user)\n  return store(user)\n}\n'

test.each([
  ['an indent', code.replace(/^/gm, '  '), 3, undefined],
  ['a formatter', code.replace(/$/gm, ';').replace('check(user)', 'check( user )'), 3, undefined],
  ['an edit of its line', code.replace('store(user)', 'store(user, now)'), 3, true],
  ['a deletion', code.replace('  return store(user)\n', ''), 3, true],
])('what the user has decided of a finding outlives %s', async (_, text, line, hasChanged) => {
  const { show, update, triage } = await open()
  const first = change('a.ts', '', code)
  show(first)
  // Both are at the same line but only the first gets a decision. Once that line has changed, the
  // undecided one is left out, which is why one finding or two are expected below.
  const found = [finding({ line: 3 }), finding({ id: 'undecided', line: 3 })]
  update('a.ts', { judged: everyLine(first), findings: found })
  triage.judge('id', 'confirmed')
  // On a fresh page nothing is left in memory, so the finding and the decision both come from the
  // records.
  const later = (await open()).show(change('a.ts', '', text))!
  // Findings come along even after a mere indent, but the review of the new text doesn't count as
  // done.
  expect(later.status).toBe('pending')
  expect(later.findings[0]).toEqual(finding({ line, ...(hasChanged && { hasChanged }) }))
  expect(later.findings).toHaveLength(hasChanged ? 1 : 2)
  if (hasChanged) {
    const { closeFinding } = await import('./progress-store')
    closeFinding(later.findings[0]!)
    // Another beginning makes this a different change with the same text, and the closed finding
    // must not return there. The state kept for the first text is a separate one, so it still has
    // both findings.
    expect((await open()).show(change('a.ts', 'x\n', text))!.findings).toEqual([])
  }
  // Whoever takes it back finds everything.
  expect((await open()).show(first)!.findings).toEqual(found)
})

test('a file that was renamed brings along what is known of it, and is not called read', async () => {
  const { read, show, update, triage } = await open()
  const first = change('a.ts', '', code)
  show(first)
  update('a.ts', { judged: everyLine(first), findings: [finding({ line: 3 })] })
  triage.judge('id', 'dismissed')
  read.markRead(first, 0, true)
  const renamed = change('b.ts', '', code)
  const { followRenames } = await import('./follow-renames')
  // followRenames looks up records by the root of the snapshot, so it has to be the one they were
  // kept under. a.ts is in neither the snapshot nor the workspace, which makes it a candidate for
  // the former name of b.ts.
  const snapshot = { ...snapshotOf({ 'b.ts': code }), root }
  followRenames(snapshot, workspaceOf(snapshot, [renamed]))
  // This has to come after followRenames, since activate looks for states under the new path only.
  expect(show(renamed)).toMatchObject({ status: 'pending', findings: [{ path: 'b.ts', line: 3 }] })
  const { marks } = read.useReadMarks.getState()
  expect([read.isAllRead(marks, renamed), read.isLineRead(marks, renamed, 'new', 2)]).toEqual([false, true])
})

test('what is marked as wrong goes to no agent, and a report may speak of all that an agent was given', async () => {
  const { triage } = await open()
  for (const id of ['one', 'two']) triage.setChosen(id, true)
  triage.noteGiven('now', [{ id: 'one' }])
  // Dismissing takes the id out of the choice but leaves it in given. The second call for the same
  // state of the code adds to the list, so both ids remain there.
  triage.judge('one', 'dismissed')
  triage.noteGiven('now', [{ id: 'two' }])
  expect(triage.useTriage.getState()).toMatchObject({ chosen: ['two'], given: { now: ['one', 'two'] } })
})

test('a project whose folder was renamed brings along its reviews', async () => {
  const first = change('a.ts', '', code)
  const { show, update, triage } = await open()
  show(first)
  update('a.ts', { judged: everyLine(first), findings: [finding({ line: 3 })] })
  triage.judge('id', 'confirmed')
  const { openReviewRecords } = await import('./review-records')
  // The second argument is the root that the project had before. Afterwards the new root alone is
  // enough to find everything.
  await openReviewRecords('/renamed', root)
  const renamed = await open('/renamed')
  expect(renamed.show(first)).toMatchObject({ status: 'done', findings: [{ line: 3 }] })
  expect(renamed.triage.useTriage.getState().dispositions).toEqual({ id: 'confirmed' })
})

test('an edit that was read in one file is still to be read in another', async () => {
  const { read } = await open()
  // The two edits are alike down to the text, so only the path can tell their marks apart.
  const changes = ['a.ts', 'b.ts'].map((path) => change(path, 'one\n', 'two\n'))
  read.markRead(changes[0]!, 0, true)
  const { marks } = read.useReadMarks.getState()
  expect(changes.map((one) => read.isAllRead(marks, one))).toEqual([true, false])
  // The search starts behind b.ts, wraps round to a.ts, which is read, and ends there. The file it
  // starts from is never offered, even though it is unread.
  expect(read.nextUnread(marks, workspaceOf(snapshotOf({}), changes), 'b.ts')).toBeUndefined()
})

test('after an edit only the lines that are new are still to be read', async () => {
  const { read } = await open()
  const first = change('c.ts', '', 'one\ntwo\nthree\n')
  read.markRead(first, 0, true)
  const edited = change('c.ts', '', 'one\n2\nthree\n')
  const { marks } = read.useReadMarks.getState()
  expect([read.isBlockRead(marks, edited, 0), read.partlyRead(marks, edited)]).toEqual([false, new Set([0])])
  expect(read.isAllRead(marks, first)).toBe(true)
})

test('what was read in one comparison stays read when something is read in another', async () => {
  const now = 'a\nB\nc\nD\n'
  // Both comparisons end in the same text, but B is a changed line only in the first, while D is
  // one in both. Each therefore needs a state of its own.
  const [sinceCommit, sinceRound] = [change('a.ts', 'a\nb\nc\nd\n', now), change('a.ts', 'a\nB\nc\nd\n', now)]
  const first = await open()
  first.read.markRead(sinceCommit, 0, true)
  first.read.markRead(sinceRound, 0, true)
  const { read } = await open()
  const isRead = (of: FileChange, block: number) =>
    read.isBlockRead(read.useReadMarks.getState().marks, of, block)
  expect([isRead(sinceCommit, 0), isRead(sinceRound, 0)]).toEqual([true, true])
  // Only the state with the same lines as this comparison is replaced, so the other keeps its
  // marks.
  read.markRead(sinceCommit, 0, false)
  expect([isRead(sinceCommit, 0), isRead(sinceRound, 0)]).toEqual([false, true])
})

test('reviews that an earlier version has left in the browser move over, whole', async () => {
  const edited = change('src/a.ts', '', 'one\ntwo\n')
  const judged = everyLine(edited)
  const pair = (revision: string, entry: object, project = root) => {
    // The first part has to equal promptVersion: statesOf passes over states of any other prompt,
    // and nothing would show after the move.
    const key = ['change-review-v8.1-behavior-evidence', project, 'base', revision, 'en']
    return [JSON.stringify(key), entry]
  }
  const found = finding({ path: 'src/a.ts', line: 2 })
  // Two reviews share a project and a file, and the one that judged less stands later in the list;
  // the full one with its finding must still be shown.
  const stored = {
    'korrindal.review.sessions.v1': [
      pair('one', { files: { 'src/a.ts': state({ judged, findings: [found] }) } }),
      pair('one', { files: { 'src/a.ts': state({ judged: 'a' }) } }),
      pair('one', { files: { 'src/a.ts': state({ judged }) } }, '/other'),
    ],
    'korrindal.review.decisions.v1': [
      pair('one', { chosen: ['id'], dispositions: { id: 'confirmed' }, reports: [] }),
      pair('two', { chosen: [], dispositions: { other: 'dismissed' }, reports: [] }),
    ],
    // Without the prints that came later.
    [`korrindal.review.read:${root}`]: { 'src/a.ts': judged.slice(0, 6) },
  }
  for (const [key, value] of Object.entries(stored)) localStorage.setItem(key, JSON.stringify(value))
  // This is no whole JSON, so moveReviews leaves the key out of its list and it is the only one to
  // remain.
  localStorage.setItem('korrindal.review.read:/odd', '{"a')
  const { show, triage, read } = await open()
  expect(show(edited)).toMatchObject({ status: 'done', findings: [found] })
  expect(triage.useTriage.getState()).toMatchObject({
    dispositions: { id: 'confirmed', other: 'dismissed' },
    given: { one: ['id'] },
  })
  expect(read.isAllRead(read.useReadMarks.getState().marks, edited)).toBe(true)
  // All projects move at the first opening, so this one is found although its old keys are gone by
  // now.
  expect((await open('/other')).show(edited)).toMatchObject({ status: 'done', findings: [] })
  expect({ ...localStorage }).toEqual({ 'korrindal.review.read:/odd': '{"a' })

  // That version was opened once more by mistake.
  const decided = pair('one', {
    chosen: [],
    dispositions: { id: 'dismissed', late: 'confirmed' },
    reports: [],
  })
  // What the records already hold outweighs what arrives late: id stays confirmed against the
  // stored dismissal, while the decision on late is new and is added.
  localStorage.setItem('korrindal.review.decisions.v1', JSON.stringify([decided]))
  expect((await open()).triage.useTriage.getState()).toMatchObject({
    dispositions: { id: 'confirmed', other: 'dismissed', late: 'confirmed' },
  })
})
