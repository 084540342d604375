// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useAiBackend } from '../ai/ai-backend'
import type { AiChatRequest } from '../bridge/services/ai'
import type { Evidence, FileChange } from './model/records'
import { change, entry, lines, snapshotOf, workspaceOf } from './model/test/records'
import { useReviewProgressStore } from './progress/progress-store'
import { findingLanguage } from './progress/review-language'
import { initial } from './quality/quality-state'
import { useQualityStore } from './quality-store'
import { readRecentProjects } from './recent-projects'

const store = useQualityStore
/**
 * Reads the store afresh on each call. A state kept in a variable would go stale after the next
 * action.
 */
const state = () => store.getState()

/** The parts of what a model is asked that the tests look at. */
interface Question {
  requiredOutput: { path: string; retry: boolean }
  file: { source: string; startLine: number }
  files: object[]
}

/** A model that gives these answers, one after another. */
function model(...answers: object[]) {
  // Puts a fake chat bridge on the window and returns the list of questions, which grows as they
  // are asked. Tests can therefore check what was sent, and how often, after the action has ended.
  const asked: Question[] = []
  const request = async ({ url, body }: AiChatRequest) => {
    const answer = (value: object, status = 200) => ({
      success: true,
      status,
      statusText: '',
      bodyText: JSON.stringify(value),
    })
    // Anything but a chat completion gets a 404 and is not recorded, so the counts cover real
    // questions only.
    if (!url.endsWith('/chat/completions')) return answer({}, 404)
    // The body is JSON, and so is the text of its second message; the first one holds the rules.
    // Hence the two rounds of parsing.
    asked.push(JSON.parse(JSON.parse(body).messages[1].content))
    // When the prepared answers run out, the model finds nothing, so a test lists only the answers
    // that matter to it.
    const next = answers.shift() ?? { findings: [] }
    // An answer such as `{ status: 402 }` stands for a failed request with that status, not for
    // content.
    if ('status' in next) return answer({}, next.status as number)
    return answer({ choices: [{ message: { content: JSON.stringify(next) } }] })
  }
  Object.assign(window, { aiChatApi: { request, cancel: async () => ({ success: true }) } })
  return asked
}

/**
 * `runChecks` reads this variable when it is called, so a test can assign other results between
 * two runs.
 */
let evidence: Partial<Evidence>[] = []
const host = {
  scan: vi.fn(),
  choose: vi.fn(),
  writeTests: vi.fn(async (): Promise<object> => ({ success: true })),
  applyRemediation: vi.fn(async () => ({ success: true })),
}

/** A project whose files import each other in a row: a ← b ← c. */
const texts = {
  'a.ts': 'export const a = 1\n',
  'b.ts': "import './a'\n",
  'c.ts': "import './b'\n",
  'd.ts': 'd\n',
}
/**
 * The imports are what makes b.ts and c.ts depend on a.ts; nothing leads to d.ts.
 */
const symbols = {
  'a.ts': entry(),
  'b.ts': entry({ imports: ['./a'] }),
  'c.ts': entry({ imports: ['./b'] }),
  'd.ts': entry(),
}
const snapshot = snapshotOf(texts, symbols)

/**
 * Opens the project through the store's own action. Scanning gives the same answer as choosing, so
 * a refresh in the middle of a test changes nothing. The expectation inside stops a test whose
 * project did not open.
 */
async function open(changes: FileChange[] = [change('a.ts', '', texts['a.ts'])], files = snapshot) {
  const answer = { success: true, snapshot: files, changes, revisions: [] }
  host.choose.mockResolvedValue(answer)
  host.scan.mockResolvedValue(answer)
  expect(await state().choose('/project')).toBe(true)
}

beforeEach(() => {
  localStorage.clear()
  // `setState` merges, so a field that is left out keeps its value from the test before. The
  // snapshot is therefore cleared by name.
  store.setState({ ...initial, snapshot: undefined })
  useAiBackend.setState({ backend: { kind: 'service' } })
  const runChecks = async () => ({ success: true, evidence, breakerState: 'closed' })
  Object.assign(window, {
    qualityApi: host,
    runnerApi: { runChecks, onVerificationProgress: () => () => {} },
  })
})
afterEach(() => Object.assign(window, { qualityApi: undefined, runnerApi: undefined, aiChatApi: undefined }))

test('who chooses no project stays where he is; a chosen one is remembered once', async () => {
  host.choose.mockResolvedValueOnce({ success: true, canceled: true })
  // Calling off the choice is no error: the answer has no snapshot, so the result is false and the
  // error stays empty. A refusal gives false as well, but with its text.
  expect([await state().choose(), state().error]).toEqual([false, ''])
  host.choose.mockResolvedValueOnce({ success: false, error: 'This folder is gone.' })
  expect([await state().choose(), state().error]).toEqual([false, 'This folder is gone.'])
  await open()
  // The same folder is opened a second time, and the list of recent projects must still hold it
  // once.
  await open()
  expect(readRecentProjects().map(({ path }) => path)).toEqual(['/project'])

  // With no changes of its own, the project shows those of its last revision, and that revision is
  // selected.
  const revision = { id: 'r1', createdAt: '', changes: [change('d.ts', 'x\n', 'd\n')] }
  host.scan.mockResolvedValueOnce({ success: true, snapshot, changes: [], revisions: [revision] })
  await state().refresh()
  expect([state().selectedRevisionId, state().changes]).toEqual(['r1', revision.changes])
})

test('what depends on a change is reviewed with it, each state of a file once', async () => {
  await open()
  // A finding without its path; each answer adds one, so that the same finding can name the right
  // or the wrong file.
  const found = { priority: 'P1', line: 1, title: 'T', evidence: 'e', recommendation: 'r' }
  const asked = model(
    { findings: [{ ...found, path: 'b.ts' }] },
    { findings: [{ ...found, path: 'a.ts' }], testAssessment: 'No tests.' },
  )
  // The first answer to a.ts names b.ts, which is not the file in question, so a.ts is asked again
  // with `retry` set. The second answer is accepted. b.ts and c.ts follow, as they reach a.ts
  // through their imports, and both get the default answer without findings. That makes four
  // questions for three files.
  await state().review()
  expect(state().error).toBe('')
  expect(asked.map(({ requiredOutput }) => [requiredOutput.path, requiredOutput.retry])).toEqual([
    ['a.ts', false],
    ['a.ts', true],
    ['b.ts', false],
    ['c.ts', false],
  ])
  expect([state().progress, state().total, state().findings]).toEqual([3, 3, [{ ...found, path: 'a.ts' }]])
  // Nothing has changed since, so the known answers are used: still four questions and one
  // finding.
  await state().review()
  expect([asked.length, state().findings.length]).toEqual([4, 1])

  // They stand in the review of the project, also of files that have not changed, and stay there.
  const edited = snapshotOf({ ...texts, 'a.ts': `new\n${texts['a.ts']}` })
  const { activate } = useReviewProgressStore.getState()
  activate({ root: '/project', language: findingLanguage() }, workspaceOf(edited, []), edited.files)
  const { files } = useReviewProgressStore.getState()
  expect(files['a.ts']!.findings).toMatchObject([{ title: 'T', line: 2, side: 'new' }])
  expect(files['b.ts']).toMatchObject({ status: 'done', findings: [] })

  // Another text of a file is another matter, and the others are still known.
  const text = 'export const a = 2\n'
  const later = snapshotOf({ ...texts, 'a.ts': text }, symbols)
  // The hash is set by hand, so that this a.ts is surely another state of the file.
  later.files[0]!.hash = 'another'
  await open([change('a.ts', texts['a.ts'], text)], later)
  await state().review()
  // Only the fifth question is new, and it is about a.ts. The progress still reaches 3, because
  // files with a known answer count too, and the old finding is gone with the old text.
  expect(asked.slice(4).map(({ requiredOutput }) => requiredOutput.path)).toEqual(['a.ts'])
  expect([state().progress, state().findings]).toEqual([3, []])
})

test('a long file is reviewed in pieces, with the numbers of its own lines', async () => {
  // Each line begins with its own number, so the start of a piece can be compared with the
  // `startLine` that was sent along.
  const long = lines(1000, (line) => `${line} ${'x'.repeat(35)}`)
  await open([], snapshotOf({ 'long.ts': long }))
  const asked = model({ findings: [], testAssessment: 'Fine.' }, { findings: [], testAssessment: 'Poor.' })
  await state().review()
  const pieces = asked.map(({ file }) => file)
  // Joined together, the pieces give the file again: nothing is lost at the borders and nothing is
  // sent twice.
  expect(pieces.map(({ source }) => source).join('')).toBe(long)
  for (const { source, startLine } of pieces) expect(source).toMatch(new RegExp(`^${startLine} `))
  expect(pieces.length).toBe(3)
  // The assessments of the pieces are joined, and a later one is marked with the line where its
  // piece starts. The third piece got the default answer, which has no assessment, and so adds
  // nothing.
  expect(state().reviews['long.ts']!.testAssessment).toBe(`Fine.\n[${pieces[1]!.startLine}] Poor.`)
})

test('only tests that were looked at twice are proposed, and the user decides', async () => {
  await open()
  const draft = { path: 'a.test.ts', content: 'test()' }
  // The second file has the path of an existing one and must be dropped, even though the reviewing
  // answer repeats it.
  const files = [draft, { ...draft, path: 'a.ts' }]
  model({ files }, { reviewed: true, files })
  await state().propose()
  expect([state().drafts, state().error]).toEqual([[draft], ''])
  // Calling off the writing keeps the drafts, so the user can try again. Only the next call, which
  // succeeds, empties them.
  host.writeTests.mockResolvedValueOnce({ success: true, canceled: true })
  await state().writeTests()
  expect(state().drafts).toEqual([draft])
  await state().writeTests()
  expect([state().drafts, state().writingTests]).toEqual([[], false])

  // The second answer lacks `reviewed: true`, so it does not count as a look at the drafts, and
  // none are kept.
  model({ files: [draft] }, { files: [draft] })
  await state().propose()
  expect([state().drafts, state().error]).toEqual([[], expect.stringContaining('No drafts were accepted')])
  // Here the second question itself fails. The error is the one for the review of the tests and
  // carries the status.
  model({ files: [draft] }, { status: 402 })
  await state().propose()
  expect(state().error).toMatch(/Test quality review failed \(402\)/)
})

test('what was called off comes to nothing: no tests, no verdict, no repair', async () => {
  await open([], snapshotOf({ 'z.ts': 'broken\n' }))
  const draft = { path: 'z.test.ts', content: 'test()' }
  const asked = model({ files: [draft] }, { reviewed: true, files: [draft] })
  const { request } = window.aiChatApi!
  // Cancels after the second answer has arrived but before the caller gets it. This is the latest
  // moment at which good drafts could still slip into the state.
  window.aiChatApi!.request = async (question) => {
    const answer = await request(question)
    if (asked.length === 2) state().cancel()
    return answer
  }
  await state().propose()
  expect(state()).toMatchObject({ drafts: [], running: false, error: '' })

  // These results would pass if they counted, so a missing verdict can only come from `canceled`.
  evidence = [{ id: 'e', status: 'pass', verification: 'verified', startedAt: '' }]
  const stopped = { success: true, canceled: true, evidence, breakerState: 'closed' }
  const { runChecks } = window.runnerApi!
  window.runnerApi!.runChecks = async () => stopped as Awaited<ReturnType<typeof runChecks>>
  await state().runVerification()
  expect(state()).toMatchObject({ verdict: undefined, verifying: false, error: '' })

  const patch = { path: 'z.ts', before: 'broken\n', after: 'whole\n' }
  const repair = { id: 'r', evidenceId: 'e', patch, rationale: '', createdAt: '' }
  // The repair is put into the state directly, since only applying it is of interest here.
  store.setState({ remediations: [{ ...repair, status: 'proposed', author: 'ai' }] })
  host.applyRemediation.mockResolvedValueOnce({ success: true, canceled: true } as { success: true })
  await state().applyRemediation('r')
  expect(state().remediations[0]!.status).toBe('proposed')
})

test('a changed lockfile has to be approved before the checks count', async () => {
  evidence = [{ id: 'e', status: 'pass', verification: 'verified', startedAt: '' }]
  await open([change('a.ts', '', 'x\n'), change('package-lock.json', '', '{}\n')])
  await state().runVerification()
  // Of the two changes only the lockfile is out of scope. The check itself passes, so the failing
  // verdict comes from the drift alone, and approving that path turns it into a pass.
  expect(state().drift.map(({ kind }) => kind)).toEqual(['lockfile'])
  expect(state().verdict).toMatchObject({ status: 'fail', summary: '1 out-of-scope change detected.' })
  await state().approveDrift('package-lock.json')
  expect([state().drift, state().verdict!.status]).toEqual([[], 'pass'])
})

test('the checks fail where a change breaks an API for its callers', async () => {
  const changes = [
    { breaking: true, message: 'GET /pets was removed.' },
    { breaking: false, message: 'GET /dogs was added.' },
  ]
  // Stands in for the worker that compares the documents. It sends null once after construction
  // and then one result for each job. Both messages wait for a microtask, so a handler that is
  // assigned right after construction still receives them.
  class Comparer {
    onmessage = (_: { data: unknown }) => {}
    constructor() {
      queueMicrotask(() => this.onmessage({ data: null }))
    }
    postMessage() {
      queueMicrotask(() => this.onmessage({ data: { result: { changes } } }))
    }
  }
  vi.stubGlobal('Worker', Comparer)
  evidence = [{ id: 'e', status: 'pass', verification: 'verified', startedAt: '' }]
  // Only the first file has the name of an API document; a.ts must add no evidence of this kind.
  await open([change('openapi.yaml', 'old\n', 'new\n'), change('a.ts', '', 'x\n')])
  await state().runVerification()
  // The result of the runner comes first, then the two of the document. One breaking change out of
  // two is enough to fail the comparison, and with it the verdict, although the document itself is
  // valid.
  expect(state().evidence.map(({ status, stdout }) => [status, stdout])).toEqual([
    ['pass', undefined],
    ['pass', 'OpenAPI document is valid.'],
    ['fail', 'BREAKING: GET /pets was removed.\ninfo: GET /dogs was added.'],
  ])
  expect(state().verdict!.status).toBe('fail')
})

test('a repair is made for a whole file that holds no secret', async () => {
  const secret = "const password = 'x7Kq9-vLm2'\n"
  await open([], snapshotOf({ 'z.ts': 'broken\n', 'keys.ts': secret }))
  evidence = [
    { id: 'e', kind: 'test', status: 'fail', verification: 'verified', stdout: 'z.ts:1', stderr: '' },
  ]
  // A repair is requested by the id of a piece of evidence, so the failed check has to be in the
  // state first.
  await state().runVerification()
  // `unfit` overrides parts of this good answer: a text equal to the present one, a file that was
  // not offered, and a text with a redaction mark in it.
  const repair = { path: 'z.ts', after: 'whole\n', rationale: 'It was broken.' }
  // The last one would write over a secret that it has never seen.
  const unfit = [{ after: 'broken\n' }, { path: 'keys.ts' }, { after: 'key = "[redacted]"\n' }]
  const asked = model(...unfit.map((more) => ({ ...repair, ...more })), repair)
  // Three answers are refused and the fourth is taken. Asking again for the same evidence works
  // because a refused answer leaves no repair behind.
  for (const error of [/Invalid/, /Invalid/, /Invalid/, /^$/]) {
    await state().requestRemediation('e')
    expect(state().error).toMatch(error)
  }
  // The model sees the file named in the output of the failed check, and not keys.ts.
  expect(asked[0]!.files).toEqual([{ path: 'z.ts', content: 'broken\n' }])
  await state().applyRemediation(state().remediations[0]!.id)
  expect(state().remediations[0]!.status, 'its check still fails').toBe('applied')
  // From now on the check passes, so applying the repair once more moves it from `applied` to
  // `reverified`.
  evidence = [{ ...evidence[0], status: 'pass' }]
  await state().applyRemediation(state().remediations[0]!.id)
  expect(host.applyRemediation).toHaveBeenCalledWith({ path: 'z.ts', before: 'broken\n', after: 'whole\n' })
  expect(state().remediations[0]!.status).toBe('reverified')
})
