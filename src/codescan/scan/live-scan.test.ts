// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { useCodeScanDialogOpenStore } from '../../platform/panels/code-scan-dialog-store'
import { appToaster } from '../../ui-kit/app-toaster'
import { routeOf } from '../gaps/gap-review'
import type { GapReview, ScanOperation, ScanResult } from '../model/records'
import {
  endScan,
  leaveReview,
  resumeScan,
  reviewGaps,
  saveOperation,
  startScan,
  useLiveScan,
} from './live-scan'

/**
 * Already in path order, so the indexes used below match the order in which reviews are shown.
 */
const paths = ['/carts', '/orders', '/pets']
const operationAt = (path: string): ScanOperation => ({
  method: 'GET',
  path,
  parameters: [],
  responses: [],
  gaps: ['response'],
  confidence: 'low',
})
const reviewAt = (path: string): GapReview => ({
  id: path,
  method: 'GET',
  path,
  gaps: ['response'],
  request: { handlerSource: '', gaps: ['response'], contract: {} },
})
/**
 * Consistent with the fixtures above: three operations, three partial routes and one review for
 * each path.
 */
const result: ScanResult = {
  project: { operations: paths.map(operationAt), components: [], unresolved: [] },
  report: { filesScanned: 1, frameworks: [], routesConfirmed: 0, routesPartial: 3, gaps: [] },
  sidecar: { routes: [] },
  document: { openapi: '3.1.0' },
  documentValid: true,
  gapReviews: paths.map(reviewAt),
}

// Stands in for the bridge to the desktop side. The proposal for /pets never settles, which keeps
// one request under way when the page is restarted; the others answer at once with their path as
// the title.
window.codeScanApi = {
  proposeGap: async ({ path }: GapReview) =>
    path === '/pets'
      ? new Promise(() => {})
      : { success: true, resolution: { bodySchema: { title: path }, confidence: 'high' } },
  // Merges the resolution into the operation, so an accepted proposal can be recognised by its
  // bodySchema.
  applyGap: async ([operation]: ScanOperation[], _: GapReview, { resolution }: { resolution: object }) => ({
    success: true,
    applied: true,
    operation: { ...operation, ...resolution },
  }),
  validateDocument: async () => ({ success: true, document: {}, documentValid: true }),
  cancel: async () => ({ success: true }),
  onProgress: () => () => {},
} as unknown as typeof window.codeScanApi

const review = () => useLiveScan.getState().review!
const states = () =>
  paths.map((path) => {
    const { status, draft } = routeOf(review().store.getState(), reviewAt(path))
    // Whitespace is removed so that the formatting of a draft doesn't matter in comparisons.
    return [status, draft.replaceAll(/\s/g, '')]
  })

/** The page is another one, the records are the same. */
const restart = () => useLiveScan.setState(useLiveScan.getInitialState(), true)

test('what a model has proposed, and what the user made of it, is there again after a crash', async () => {
  useLiveScan.setState({ step: 'result', root: '/shop', result })
  await reviewGaps(new Set(paths.map((path) => `GET ${path}`)))
  await vi.waitFor(() => expect(states()[1]![0]).toBe('proposed'))
  review().accept(reviewAt('/carts'))
  // Deliberately cut off in the middle of the JSON: a draft that can't be parsed yet has to
  // survive as well.
  review().edit(reviewAt('/orders'), '{"bodySchema": {"title": "Ord')
  const before = states()

  // Puts back the very object that the store began with. resumeScan compares by identity and does
  // nothing for any other state.
  restart()
  await resumeScan()
  expect(useLiveScan.getState()).toMatchObject({ step: 'review', root: '/shop' })
  // /carts and /orders return exactly as they were. The request for /pets was still open, so it
  // comes back as idle with an empty draft.
  expect(states()).toEqual([...before.slice(0, 2), ['idle', '']])
  expect(review().store.getState().operations[0]).toMatchObject({
    bodySchema: { title: '/carts' },
    review: { outcome: 'applied' },
  })
  review().edit(reviewAt('/orders'), '{"bodySchema": {"title": "Order"}}')

  restart()
  await resumeScan()
  // The draft is complete JSON now, and its preview has to be worked out again after the restart,
  // hence the wait.
  await vi.waitFor(() =>
    expect(routeOf(review().store.getState(), reviewAt('/orders')).preview).toMatchObject({
      bodySchema: { title: 'Order' },
    }),
  )

  // The dialog was opened once more while another scan is running.
  restart()
  // A state other than the initial one, so the kept records must not replace it.
  useLiveScan.setState({ step: 'scanning' })
  await resumeScan()
  expect(useLiveScan.getState()).toMatchObject({ step: 'scanning', review: undefined })

  // Leaving forgets only the review; the completed result is still kept and resumes at its own
  // step. Ending the scan below forgets both, which leads back to the intro.
  leaveReview()
  restart()
  await resumeScan()
  expect(useLiveScan.getState()).toMatchObject({ step: 'result', review: undefined })
  endScan()
  restart()
  await resumeScan()
  expect(useLiveScan.getState().step).toBe('intro')
})

test('whoever has closed the dialog hears when the review has ended', async () => {
  const { setOpen } = useCodeScanDialogOpenStore.getState()
  const tell = vi.spyOn(appToaster, 'create').mockReturnValue('')
  // The open dialog comes first because the spy adds up its calls: none after the first round, one
  // after the second.
  for (const isOpen of [true, false]) {
    setOpen(isOpen)
    useLiveScan.setState({ step: 'result', root: '/shop', result })
    await reviewGaps(new Set(['GET /carts']))
    await vi.waitFor(() => expect(review().store.getState().isAskingAll).toBe(false))
    expect(tell).toHaveBeenCalledTimes(isOpen ? 0 : 1)
    endScan()
  }
  // The dialog is closed after the last round, so only the action of the toast can open it again.
  const { action } = tell.mock.lastCall![0]
  action!.onClick()
  expect(useCodeScanDialogOpenStore.getState().open).toBe(true)
})

test('what is still found out about an earlier scan has no say in the one on the screen', async () => {
  const answers: (() => void)[] = []
  // Holds an answer back until its entry in the list is called, so the scan can be ended while the
  // request is under way.
  const later = <Answer>(answer: Answer) =>
    new Promise<Answer>((resolve) => answers.push(() => resolve(answer)))
  // A separate object, since a late completion is recognised by the identity of the result it
  // began with.
  const other = { ...result, document: { openapi: '3.2.0' } }
  vi.spyOn(window.codeScanApi!, 'validateDocument').mockImplementation(() =>
    later({ success: true, document: { openapi: '3.1.0' }, documentValid: true }),
  )
  Object.assign(window.codeScanApi!, {
    onProgress: () => () => {},
    run: () => later({ success: true, ...result }),
  })
  // Four cases: a save or a scan that is overtaken, each followed by another result or by none.
  for (const begin of [() => saveOperation(operationAt('/pets'), { summary: 'Mine' }), startScan]) {
    for (const next of [{ step: 'result', root: '/other', result: other } as const, undefined]) {
      useLiveScan.setState({ step: 'result', root: '/shop', result })
      const late = begin()
      endScan()
      if (next) useLiveScan.setState(next)
      // Compared by identity at the end, so even an update that writes equal values would fail the
      // test.
      const shown = useLiveScan.getState()
      // The request has to be waiting before it is answered; taking it off the list leaves that
      // empty for the next case.
      await vi.waitFor(() => expect(answers).toHaveLength(1))
      answers.pop()!()
      await late
      expect(useLiveScan.getState()).toBe(shown)
    }
  }
})
