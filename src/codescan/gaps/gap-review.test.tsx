// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { i18nReady } from '../../platform/texts-ready'
import type { GapResolution, GapReview, ScanOperation, ScanProject } from '../model/records'
import { createGapReview, routeOf } from './gap-review'
import { GapReviewPanel } from './gap-review-panel'

// A page without a layout can compare no texts.
vi.mock('../result/json-diff', () => ({
  JsonDiff: ({ after }: { after: unknown }) => <pre>{JSON.stringify(after)}</pre>,
}))
vi.mock('../../reference/definition/operation-documentation', () => ({
  OperationDocumentation: ({ document }: { document: unknown }) => <pre>{JSON.stringify(document)}</pre>,
}))

const paths = ['/carts', '/orders', '/pets']
/**
 * The description of the response is the marker of these tests: as long as it reads like this, the
 * operation is as the scan left it.
 */
const project: ScanProject = {
  operations: paths.map((path) => ({
    ...{ method: 'GET', path, parameters: [], gaps: ['response'], confidence: 'low' },
    responses: [{ statusCode: '200', description: 'As the code says it', content: [] }],
  })),
  components: [],
  unresolved: [],
}
const reviews = paths.map((path): GapReview => {
  const request = { handlerSource: '', gaps: ['response'], contract: {} }
  return { id: path, method: 'GET', path, gaps: ['response'], request }
})

/** Answers of the model, and of the host that applies them, which wait until they are let go. */
const model = new Map<string, () => void>()
/**
 * Kept in the order of the calls, so a test can let a later answer go before an earlier one.
 */
let applied: (() => void)[] = []
let finalized: ScanOperation[] = []
const onBack = vi.fn()
const onDone = vi.fn()
/**
 * Puts the proposal's text where the scan's description was, so the finalized operations tell
 * which proposal they carry.
 */
const described = ({ path, ...operation }: ScanOperation, description: unknown) => ({
  ...{ ...operation, path },
  responses: [{ statusCode: '200', description, content: [] }],
})
/**
 * Does nothing until the model is first asked, which is when the run hands over its progress
 * listener.
 */
let tell = (_: { phase: string; detail: string }) => {}
/** Calls of the host that fail once. */
const failing = new Set<string>()
/**
 * `delete` tells whether the name was in the set and removes it at once, so the first call fails
 * and the next succeeds.
 */
const answer = (name: string) => async () =>
  failing.delete(name)
    ? { success: false, error: `No ${name} now.` }
    : { success: true, document: {}, documentValid: true }
window.codeScanApi = {
  proposeGap: ({ path }: GapReview) =>
    new Promise((resolve) => {
      const resolution = { rationale: `Model on ${path}`, confidence: 'high' }
      // A later question about the same path replaces the earlier resolver.
      model.set(path, () => resolve({ success: true, resolution }))
    }),
  applyGap: ([operation]: ScanOperation[], _: GapReview, decision: { resolution: GapResolution }) =>
    new Promise((resolve) => {
      // Only an edit made in these tests has a `bodySchema`. Edits wait in `applied` until let go,
      // while the model's own proposals, which have just a rationale, are applied at once.
      const { rationale, bodySchema } = decision.resolution
      const changed = described(operation!, bodySchema ? JSON.stringify(bodySchema) : rationale)
      const answer = () => resolve({ success: true, applied: true, operation: changed })
      if (bodySchema) applied.push(answer)
      else answer()
    }),
  validateDocument: async () => ({ success: true, document: {}, documentValid: true }),
  finalizeReview: answer('finalizeReview'),
  cancel: answer('cancel'),
  onProgress: (listener: typeof tell) => {
    tell = listener
    return () => {}
  },
} as unknown as typeof window.codeScanApi

// jsdom does no layout and reports 0 here; code that measures an element gets 600 px instead.
vi.spyOn(Element.prototype, 'clientHeight', 'get').mockReturnValue(600)
const user = userEvent.setup()
const press = (name: string | RegExp) => user.click(screen.getByRole('button', { name }))
const route = (path: string) => screen.getByTitle(`GET ${path}`)
const choice = (path: string) => screen.getByRole<HTMLInputElement>('checkbox', { name: `GET ${path}` })

beforeEach(async () => {
  await i18nReady
  // Only this list starts anew. Entries of `model` outlive a test until their path is asked about
  // again or the test clears them.
  applied = []
  const run = createGapReview({
    reviews,
    project,
    onFinalized: async (_, operations) => {
      finalized = operations
    },
  })
  render(<GapReviewPanel review={run} onBack={onBack} onDone={onDone} />)
})
afterEach(cleanup)

/**
 * Operations are asked about one after the other, so the resolver of a path may not exist yet;
 * this waits for the question before it answers.
 */
const say = async (path: string) => {
  await waitFor(() => expect(model.has(path)).toBe(true))
  model.get(path)!()
}

test('only what the user has ticked is accepted, and nothing that a model says after it was stopped', async () => {
  await press('Review selected (3)')
  await say('/carts')
  await say('/orders')
  await waitFor(() => expect(choice('/orders').disabled).toBe(false))
  // The question about `/pets` is left open on purpose, so that there is something to stop.
  await waitFor(() => expect(model.has('/pets')).toBe(true))
  // With the first cancel refused, the run reports it and `/pets` is still loading, so the stop
  // button is there for a second try. That one sets `/pets` back to idle.
  failing.add('cancel')
  await press('Stop AI review')
  await screen.findByText(/^Could not confirm cancellation/)
  await press('Stop AI review')
  await waitFor(() => expect(within(route('/pets')).queryByText('Not analyzed')).toBeTruthy())
  // This answer belongs to a turn that the stop has ended. The run drops it, which the `Not
  // analyzed` in the states below confirms.
  await say('/pets')

  // Rejecting in the navigation acts on the ticked operation, though another one may be open.
  // Undoing it makes the proposal ready again.
  await user.click(choice('/orders'))
  await user.click(within(screen.getByRole('navigation')).getByRole('button', { name: 'Reject' }))
  expect(within(route('/orders')).getByText('Rejected')).toBeTruthy()
  await user.click(route('/orders'))
  await press('Undo this change')
  await user.click(route('/carts'))
  await user.click(choice('/carts'))
  await press('Accept (1)')
  const states = () => paths.map((path) => route(path).querySelector('small')!.textContent)
  // `/orders` is ready once more but was not ticked again, so accepting took `/carts` alone.
  expect(states()).toEqual(['Accepted', 'Ready to review', 'Not analyzed'])
  await user.click(choice('/orders'))
  await press('Accept (1)')
  // The open operation is still `/carts`, so this takes back its acceptance, while `/orders` stays
  // accepted.
  await press('Undo this change')
  const finalize = async () => {
    await press('Finalize and review spec')
    const warning = await screen.findByRole('dialog', { name: 'Finish without the other suggestions?' })
    // The one undecided proposal is that of `/carts`; `/pets` has none and is not counted.
    expect(within(warning).getByText(/neither accepted nor rejected: 1\./)).toBeTruthy()
    await user.click(within(warning).getByRole('button', { name: 'Finalize and review spec' }))
  }
  // The first attempt fails in the host, which must leave the review open with its decisions, so
  // that the second can succeed with them.
  failing.add('finalizeReview')
  await finalize()
  await screen.findByText('No finalizeReview now.')
  expect(onDone).not.toHaveBeenCalled()
  await finalize()
  await waitFor(() =>
    expect(finalized.map(({ responses }) => responses[0]!.description)).toEqual([
      'As the code says it',
      'Model on /orders',
      'As the code says it',
    ]),
  )

  await waitFor(() => expect(onDone).toHaveBeenCalledOnce())

  // What was proposed would be gone.
  await press('Cancel')
  // Answers of the model exist, so a dialog has to be confirmed before the panel goes back.
  expect(onBack).not.toHaveBeenCalled()
  await press('Discard changes')
  expect(onBack).toHaveBeenCalled()
})

test('what is accepted is the last edit of a proposal, whichever answer comes last', async () => {
  await press('Analyze')
  await say('/carts')
  const editor = await screen.findByRole('textbox', { name: /Editable schema proposal/ })
  // Half a word is no mistake yet.
  fireEvent.focus(editor)
  fireEvent.change(editor, { target: { value: '{"bodySchema": {"ti' } })
  // Gives pending promises time to settle; without it the check for no error could pass before one
  // had a chance to appear.
  await new Promise(setImmediate)
  expect(screen.queryByText(/JSON/, { selector: '[data-variant="danger"] *' })).toBeNull()
  // Leaving the field is what lets the parse error of the unfinished draft show.
  fireEvent.blur(editor)
  await screen.findByText(/JSON/, { selector: '[data-variant="danger"] *' })
  for (const title of ['First', 'Second']) {
    fireEvent.change(editor, { target: { value: JSON.stringify({ bodySchema: { title } }) } })
  }
  // The unfinished draft failed to parse before it got to the host, so just the two valid edits
  // wait here.
  await waitFor(() => expect(applied).toHaveLength(2))
  const accept = screen.getByRole<HTMLButtonElement>('button', { name: 'Accept' })
  // An edit clears the preview, and without a preview there is nothing to accept.
  expect(accept.disabled).toBe(true)
  // The second edit is answered first. When the answer to the first comes afterwards, its draft is
  // no longer the current one, so the run throws that result away.
  applied[1]!()
  await screen.findByText(/Second/, { selector: 'pre' })
  applied[0]!()
  await new Promise(setImmediate)
  await user.click(accept)
  await press('Finalize and review spec')
  await waitFor(() => expect(finalized[0]!.responses[0]!.description).toBe('{"title":"Second"}'))
})

test('a question that failed says why, and what is asked again is refused for this operation alone', async () => {
  // The search ignores the space in front and the case: ` ORD` finds `/orders`.
  fireEvent.change(screen.getByRole('searchbox'), { target: { value: ' ORD' } })
  expect(screen.queryByTitle('GET /pets')).toBeNull()
  await user.click(route('/orders'))
  const refused = { success: false, reason: 'credits', diagnostic: 'http-402' }
  // Refuses one question; after it the spy falls back to the fake host above.
  vi.spyOn(window.codeScanApi!, 'proposeGap').mockResolvedValueOnce(refused as never)
  await press('Analyze')
  await screen.findByText(/insufficient credit.* \[http-402\]$/)
  // There is nothing that could be lost.
  onBack.mockClear()
  await press('Cancel')
  expect(onBack).toHaveBeenCalledOnce()

  // Drops resolvers left by earlier tests, so `say` below can only answer the new question.
  model.clear()
  await press('Analyze')
  const step = { review: '/orders', doing: 'code', names: ['Order', 'src/auth/'] }
  // A step that names another review comes first and must not show; only the one for `/orders` may
  // become the text below.
  tell({ phase: 'ai-gap-request', detail: JSON.stringify({ ...step, review: '/pets', names: ['Pet'] }) })
  tell({ phase: 'ai-gap-request', detail: JSON.stringify(step) })
  await screen.findByText('Reading more code: Order, src/auth/')
  await say('/orders')
  await user.click(await screen.findByRole('radio', { name: 'Document preview' }))
  // The mocked views print JSON, so the shown one is found by its opening brace.
  const shown = () => screen.getByText(/^{/, { selector: 'pre' }).textContent
  expect(shown()).toContain('Model on /orders')
  await user.click(screen.getByRole('radio', { name: 'Before completion' }))
  expect(shown()).toContain('As the code says it')
  // Ticked and unticked again, the operation must no longer count for the joint accept button.
  await user.click(choice('/orders'))
  await user.click(choice('/orders'))
  expect(screen.queryByRole('button', { name: /^Accept \(/ })).toBeNull()
  await press('Reject')
  await press('Finalize and review spec')
  // A rejected proposal leaves no trace: the operations go out equal to those of the scan.
  await waitFor(() => expect(finalized).toEqual(project.operations))
})

test('a service that refuses everybody is left alone, and one that comes back is asked on', async () => {
  const many = Array.from({ length: 9 }, (_, index) => ({
    ...reviews[0]!,
    id: `${index}`,
    path: `/${index}`,
  }))
  const operations = many.map(({ path }) => ({ ...project.operations[0]!, path }))
  // Works on the run without a panel, since only the order of questions and pauses matters here.
  const run = createGapReview({
    reviews: many,
    project: { ...project, operations },
    onFinalized: async () => {},
  })
  const states = () => many.map((review) => routeOf(run.store.getState(), review).status)
  const resolution = { outcome: 'no-change', confidence: 'high' }
  const propose = vi.spyOn(window.codeScanApi!, 'proposeGap')
  propose.mockResolvedValue({ success: false, reason: 'auth' } as never)
  await run.proposeAll()
  expect(run.store.getState()).toMatchObject({ stop: 'stopped', isAskingAll: false })
  expect(run.store.getState().error).toContain('rejected the API key')
  // The same failure three times in a row ends the round: three operations carry the error, and
  // the other six were not asked about.
  expect(states()).toEqual([...Array(3).fill('error'), ...Array(6).fill('idle')])

  vi.useFakeTimers()
  for (let times = 0; times < 3; times++) {
    // These three answers are used up first, by the first three operations; later questions get
    // the success set below.
    propose.mockResolvedValueOnce({ success: false, reason: 'network' } as never)
  }
  propose.mockResolvedValue({ success: true, resolution } as never)
  const all = run.proposeAll()
  // The pauses after the three failures add up to more than 60 seconds and at most 80, so here the
  // fourth question is still waiting and the next 20 seconds let the round finish.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(run.store.getState().error).toContain('Could not reach')
  expect(states()).toEqual([...Array(3).fill('error'), ...Array(6).fill('idle')])
  await vi.advanceTimersByTimeAsync(20_000)
  await all
  vi.useRealTimers()
  // The first three are not asked again within the round. A success in between also clears the
  // error of the service.
  expect(states()).toEqual([...Array(3).fill('error'), ...Array(6).fill('proposed')])
  expect(run.store.getState()).toMatchObject({ stop: 'none', error: '' })
})
