// @vitest-environment jsdom
import { IDBFactory } from 'fake-indexeddb'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AiChatAnswer, AiChatRequest } from '../../bridge/services/ai'
import { newPage } from '../../documents/test/new-page'
import type { ReviewWorkspace } from '../model/records'
import type { ReviewContext } from '../model/review-context'
import { change, lines, snapshotOf, workspaceOf } from '../model/test/records'

/**
 * An answer stands for the whole HTTP response, an object with findings or a string for what the
 * model wrote. `never` leaves the request hanging, and a promise lets a test choose the moment of
 * the reply.
 */
type Reply = AiChatAnswer | { findings: object[] } | string | 'never' | Promise<{ findings: object[] }>

/**
 * `more` is a field that no review asks for; tests that compare with the whole object thereby
 * check that extra fields survive.
 */
const finding = (path: string, line: number, title = 'Breaks') => ({
  path,
  side: 'new',
  line,
  priority: 'P1',
  title,
  evidence: 'e',
  recommendation: 'r',
  category: 'robustness',
  confidence: 'high',
  more: 'kept',
})

/**
 * `success` stays true for error codes as well: the request got through, and the fault is in the
 * status.
 */
const status = (code: number): AiChatAnswer => ({
  success: true,
  status: code,
  statusText: '',
  bodyText: '{}',
})

/** A service that answers what it is told to, and finds nothing after that. */
function service(...replies: Reply[]) {
  // Fills while the review runs, so a test can wait for its length. Starting and finishing a task
  // is not recorded and uses up no reply.
  const asked: { system: string; context: ReviewContext; taskId: string; at: number }[] = []
  const request = async ({ url, body }: AiChatRequest): Promise<AiChatAnswer> => {
    const answer = (value: object) => ({ ...status(200), bodyText: JSON.stringify(value) }) as AiChatAnswer
    if (url.endsWith('/tasks/start')) return answer({ enabled: true, status: 'pending' })
    if (url.endsWith('/tasks/finish')) return answer({})
    const { messages, taskId } = JSON.parse(body)
    // Recorded before the reply is awaited, which makes a hanging request visible. `at` follows
    // the fake clock where a test sets one.
    asked.push({
      system: messages[0].content,
      context: JSON.parse(messages[1].content),
      taskId,
      at: Date.now(),
    })
    // Replies go out in the order of the requests, so a repeated attempt takes the next one in the
    // list.
    const next = replies.shift() ?? { findings: [] }
    const reply = next instanceof Promise ? await next : next
    // Has to precede the general case for strings, or the word would be sent as the text of the
    // model.
    if (reply === 'never') return new Promise(() => {})
    if (typeof reply === 'object' && 'success' in reply) return reply
    const content = typeof reply === 'string' ? reply : JSON.stringify(reply)
    return answer({ choices: [{ message: { content } }] })
  }
  // `cancel` reports success but settles no hanging request, so a review under `never` has to end
  // without its reply.
  Object.assign(window, { aiChatApi: { request, cancel: async () => ({ success: true }) } })
  return asked
}

/** The page as it is after it was loaded: only what was kept is there. */
async function open() {
  await newPage()
  await (await import('../progress/review-records')).openReviewRecords('/project')
  const { useAiBackend } = await import('../../ai/ai-backend')
  useAiBackend.setState({ backend: { kind: 'service' } })
  const { useReviewProgressStore } = await import('../progress/progress-store')
  const language = (await import('../progress/review-language')).findingLanguage()
  return {
    ...(await import('./live-review')),
    progress: useReviewProgressStore,
    // Activates a workspace without starting a review, which shows what the records alone bring
    // back.
    show: (workspace: ReviewWorkspace) =>
      useReviewProgressStore.getState().activate({ root: '/project', language }, workspace),
    // Reads the store at the time of the call, so the same function serves before and after a
    // step.
    fileOf: (path: string) => useReviewProgressStore.getState().files[path],
  }
}

/** So many changed files that several batches are needed. */
function manyFiles(count: number) {
  // The padding makes the order of the names that of the numbers: `f02.ts` comes before `f10.ts`.
  const paths = Array.from({ length: count }, (_, index) => `f${String(index).padStart(2, '0')}.ts`)
  // The text before is empty, so the three lines of each file are all new.
  const changes = paths.map((path) =>
    change(
      path,
      '',
      lines(3, (line) => `${path} ${line}`),
    ),
  )
  const snapshot = snapshotOf(Object.fromEntries(changes.map(({ path, after }) => [path, after])))
  return { snapshot, workspace: workspaceOf(snapshot, changes) }
}

// A new database for each test keeps records from leaking into the next one, while two calls of
// `open` within a test share it as a restart would.
beforeEach(() => void vi.stubGlobal('indexedDB', new IDBFactory()))
afterEach(() => {
  // Runs after a failed test too, so a fake clock can't reach the tests that follow.
  vi.useRealTimers()
  Object.assign(window, { aiChatApi: undefined })
})

test('a finding beside the changed lines is refused, and asked for once more', async () => {
  const { snapshot, workspace } = manyFiles(1)
  const asked = service(
    { findings: [finding('f00.ts', 1), finding('f00.ts', 9)] },
    { findings: [finding('f00.ts', 2)] },
  )
  const { startReview, fileOf } = await open()
  await startReview(snapshot, workspace)
  expect(asked).toHaveLength(2)
  expect(asked[0]!.system).not.toContain('Rejected')
  expect(asked[1]!.system).toContain('Rejected finding anchor {"path":"f00.ts","side":"new","line":9}')
  expect(fileOf('f00.ts')).toMatchObject({
    status: 'done',
    completed: 1,
    total: 1,
    findings: [
      { ...finding('f00.ts', 2), revision: workspace.revision, id: expect.stringMatching(/^[\da-f]{12}$/) },
    ],
  })
})

test('a model that is wrong twice has found nothing', async () => {
  const { snapshot, workspace } = manyFiles(1)
  // Two different faults use up the same two attempts: text that is no JSON, then a priority
  // outside P0 to P3.
  const asked = service('no review', { findings: [{ ...finding('f00.ts', 1), priority: 'high' }] })
  const { startReview, fileOf } = await open()
  await startReview(snapshot, workspace)
  expect(asked[1]!.system).toContain('Return only the JSON object.')
  expect(fileOf('f00.ts')).toMatchObject({ status: 'failed', completed: 0, findings: [] })
  expect(fileOf('f00.ts')!.error).toMatch(/invalid review/)
})

test('a stopped review goes on where it was, after a restart too, and pays for nothing twice', async () => {
  const { snapshot, workspace } = manyFiles(20)
  // Six files go into a request here: `f00` to `f05` and `f06` to `f11` are answered, and the one
  // that begins with `f12` hangs.
  const first = service({ findings: [finding('f00.ts', 1)] }, { findings: [] }, 'never')
  const page = await open()
  const running = page.startReview(snapshot, workspace)
  await vi.waitFor(() => expect(first).toHaveLength(3))
  expect(page.useLiveReview.getState().place).toEqual({ path: 'f12.ts', line: 1 })
  page.stopReview()
  // Resolves although the third reply never comes, so stopping must not wait for the service.
  await running
  expect(page.useLiveReview.getState()).toMatchObject({ running: false, stopping: false, error: '' })
  // Interrupted files count as not yet reviewed, not as failed.
  expect(page.fileOf('f12.ts')).toMatchObject({ status: 'pending', error: undefined })

  const second = service()
  // Stands for the restart: what `f00.ts` shows after it can come from the records alone.
  const later = await open()
  later.show(workspace)
  expect(later.fileOf('f00.ts')).toMatchObject({ status: 'done', findings: [{ title: 'Breaks' }] })
  await later.startReview(snapshot, workspace)
  const pathsIn = (asked: typeof first) =>
    asked.flatMap(({ context }) => context.files.map(({ path }) => path))
  // The interrupted third request is left out on purpose. Its files must turn up in the second
  // run, and the twelve answered ones must not, so that both lists together give the 20 paths once
  // and in order.
  expect([...pathsIn(first.slice(0, 2)), ...pathsIn(second)]).toEqual(
    workspace.changes.map(({ path }) => path),
  )
  expect(Object.values(later.progress.getState().files).every((file) => file.status === 'done')).toBe(true)
})

test('a review of another project ends the one that is running', async () => {
  const { snapshot, workspace } = manyFiles(1)
  service('never')
  const { startReview, showReview, progress } = await open()
  const running = startReview(snapshot, workspace)
  await vi.waitFor(() => expect(progress.getState().files['f00.ts']?.status).toBe('running'))
  // The same files under another root: the path alone must not tie them to the running review.
  showReview({ ...snapshot, root: '/other' }, workspace)
  await running
  // Checked after the old run has ended, so it would also catch a late write into the other
  // project.
  expect(progress.getState().files).toEqual({})
})

test('while somebody goes on writing, a review keeps its answers and asks for what is new', async () => {
  const { snapshot, workspace } = manyFiles(8)
  // Replaced as soon as the promise below is created, since its executor runs at once.
  let answer = (_: { findings: object[] }) => {}
  const asked = service(
    new Promise((resolve) => {
      answer = resolve
    }),
  )
  const { startReview, showReview, fileOf } = await open()
  const running = startReview(snapshot, workspace)
  // The edit has to come after the request is out, so that the answer refers to the older text.
  await vi.waitFor(() => expect(asked).toHaveLength(1))

  // Of the file under judgement a line is edited, and one comes before it; another file is written anew.
  const texts = { 'f00.ts': 'first\nf00.ts 1\nedited\nf00.ts 3\n', 'f06.ts': 'all new\n' }
  const changes = workspace.changes.map((one) =>
    one.path in texts ? change(one.path, '', texts[one.path as keyof typeof texts]) : one,
  )
  showReview(snapshot, { ...workspaceOf(snapshot, changes), revision: 'next' })
  answer({
    findings: [finding('f00.ts', 2, 'Edited meanwhile'), finding('f00.ts', 3), finding('f01.ts', 1)],
  })
  await running
  expect(fileOf('f00.ts')).toMatchObject({
    status: 'done',
    findings: [{ title: 'Breaks', line: 4 }],
  })
  expect(fileOf('f01.ts')).toMatchObject({ status: 'done', findings: [{ line: 1 }] })
  // The first request went out before the edit and is left out.
  const targets = asked
    .slice(1)
    .flatMap(({ context }) => context.targets.map(({ path, from, to }) => [path, from, to]))
  expect(targets).toEqual([
    ['f07.ts', 1, 3],
    ['f00.ts', 1, 1],
    ['f00.ts', 3, 3],
    ['f06.ts', 1, 1],
  ])
})

test('of code that was reviewed before only the lines that are new are judged', async () => {
  const old = lines(300)
  // Lines that are not named equal those of `old`, so each number given makes a change of one
  // line.
  const edited = (...at: number[]) =>
    lines(300, (line) => (at.includes(line) ? `edited ${line}` : `line ${line}`))
  const stateOf = (revision: string, texts: Record<string, string>) => {
    const snapshot = snapshotOf(texts)
    const changes = Object.entries(texts).map(([path, after]) => change(path, old, after))
    return { snapshot, workspace: { ...workspaceOf(snapshot, changes), revision } }
  }
  const first = stateOf('one', { 'a.ts': edited(10, 100, 200), 'b.ts': edited(50) })
  const titles = [
    finding('a.ts', 10, 'Rewritten'),
    finding('a.ts', 200, 'Moved'),
    finding('b.ts', 50, 'Kept'),
  ]
  service({ findings: titles })
  const page = await open()
  await page.startReview(first.snapshot, first.workspace)

  // Somebody goes on writing: two lines above, one of the edits again, and a file that was not there.
  const again = `new\nnew\n${edited(10, 100, 200).replace('edited 10\n', 'edited again\n')}`
  // The two lines on top shift the edits of `a.ts` from 10, 100 and 200 to 12, 102 and 202, and
  // the first of them also has new text.
  const second = stateOf('two', { 'a.ts': again, 'b.ts': edited(50), 'c.ts': edited(1) })
  const asked = service()
  const later = await open()
  later.show(second.workspace)
  const found = (path: string) => later.fileOf(path)?.findings.map(({ title, line }) => [title, line])
  // Nothing has been asked yet. `Rewritten` is gone with the text of its line, `Moved` follows
  // from 200 to 202, and `c.ts` has no entry because nothing of it was kept.
  expect([found('a.ts'), found('b.ts'), found('c.ts')]).toEqual([[['Moved', 202]], [['Kept', 50]], undefined])
  expect([later.fileOf('a.ts')!.status, later.fileOf('b.ts')!.status]).toEqual(['pending', 'done'])

  await later.startReview(second.snapshot, second.workspace)
  const targets = asked.flatMap(({ context }) =>
    context.targets.map(({ path, side, from }) => [path, side, from]),
  )
  expect(targets).toEqual([
    ['a.ts', 'new', 1],
    ['a.ts', 'new', 12],
    ['c.ts', 'old', 1],
    ['c.ts', 'new', 1],
  ])
  expect(later.fileOf('a.ts')).toMatchObject({ status: 'done', findings: [{ title: 'Moved' }] })
  // Who takes the edits back finds what was there.
  later.show(first.workspace)
  // The later review must not have overwritten what was kept for the earlier text.
  expect(found('a.ts')).toEqual([
    ['Rewritten', 10],
    ['Moved', 200],
  ])
})

test('an empty allowance ends a review, a fault of the service only a batch', async () => {
  const { snapshot, workspace } = manyFiles(20)
  // Twenty files make batches of 6, 6, 6 and 2. The first batch takes both 500 and 503, the second
  // succeeds, and the third meets 402.
  const asked = service(status(500), status(503), { findings: [] }, status(402))
  const { startReview, fileOf } = await open()
  await startReview(snapshot, workspace)
  // Four requests mean that 402 was not tried again and that the last batch was never sent, which
  // is why `f18.ts` stays pending.
  expect(asked).toHaveLength(4)
  // The status shown is that of the last attempt, 503 and not 500.
  expect(fileOf('f00.ts')).toMatchObject({ status: 'failed', errorStatus: 503 })
  expect(fileOf('f06.ts')).toMatchObject({ status: 'done' })
  expect(fileOf('f12.ts')).toMatchObject({ status: 'failed', errorStatus: 402 })
  expect(fileOf('f12.ts')!.error).toMatch(/allowance is exhausted/)
  expect(fileOf('f18.ts')).toMatchObject({ status: 'pending' })
})

test('a busy service is given time', async () => {
  const { snapshot, workspace } = manyFiles(20)
  const asked = service(status(429), status(429), status(429))
  const { startReview, fileOf } = await open()
  // Set after the page is open and before the review starts, so that its waiting runs on the fake
  // clock.
  vi.useFakeTimers()
  const running = startReview(snapshot, workspace)
  // Small steps bring each repeated request close to its due time; the rounding to seconds below
  // absorbs the rest.
  while (asked.length < 3) await vi.advanceTimersByTimeAsync(100)
  // The clock stands still here, so the third 429 must end the review without another wait.
  await running
  const [first, second, third] = asked.map(({ at }) => Math.round(at / 1000)) as [number, number, number]
  // The waits are 15 and then 45 seconds, and after three refusals the other batches are not
  // tried.
  expect([asked.length, second - first, third - second]).toEqual([3, 15, 45])
  expect(fileOf('f00.ts')).toMatchObject({ status: 'failed', errorStatus: 429, retryAt: undefined })
})

test('a long review is counted as several tasks', async () => {
  // At six files to a request, 78 files make 13 requests.
  const { snapshot, workspace } = manyFiles(6 * 13)
  const asked = service()
  const { startReview } = await open()
  await startReview(snapshot, workspace)
  const tasks = asked.map(({ taskId }) => taskId)
  // The first twelve requests share one task, and the thirteenth opens a second.
  expect([tasks.length, new Set(tasks.slice(0, 12)).size, new Set(tasks).size]).toEqual([13, 1, 2])
})

test('one in a writing that takes much room needs a new task sooner', async () => {
  // The character takes three bytes in UTF-8, so a line has about 1,200 bytes although it counts
  // just over 400 characters.
  const after = lines(480, (line) => `${line} ${'字'.repeat(400)}`)
  const snapshot = snapshotOf({ 'a.ts': after })
  const asked = service()
  const { startReview } = await open()
  await startReview(snapshot, workspaceOf(snapshot, [change('a.ts', '', after)]))
  // Two tasks for eight requests: fewer than the twelve that shared one above, so the size of the
  // text must count as well as the number of requests.
  expect([asked.length, new Set(asked.map(({ taskId }) => taskId)).size]).toEqual([8, 2])
})
