// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { useDocumentStore } from '../../documents/use-document-store'
import { routeOf } from '../gaps/gap-review'
import { buildDocument } from '../model/build-document'
import type { GapReview, ScanOperation, ScanProject } from '../model/records'
import { markOf } from '../model/scan-marks'
import { issueKey, leaveIssue, openIssue, resumeIssue, reviewIssue, useLiveIssues } from './scan-issue'

const operation: ScanOperation = {
  method: 'GET',
  path: '/pets/{id}',
  parameters: [],
  responses: [],
  gaps: [],
  confidence: 'low',
}
/**
 * The code calls the variable `{id}` while the documents below say `{name}`, so the review is
 * matched by the shape of its path.
 */
const review: GapReview = {
  id: 'GET /pets/{id}',
  method: 'GET',
  path: '/pets/{id}',
  gaps: [],
  request: { handlerSource: 'list()', gaps: [], contract: {} },
}
const runReview = vi.fn(async () => ({
  success: true,
  project: { operations: [operation], components: [], unresolved: [] },
  gapReviews: [review],
}))
window.codeScanApi = {
  // Answers with the first folder asked for, which lets the tests check how the root was worked
  // out.
  findFolder: async ([root]: string[]) => ({ success: true, root }),
  runReview,
  proposeGap: async () => ({
    success: true,
    resolution: { bodySchema: { title: 'Pet' }, confidence: 'high' },
  }),
  applyGap: async () => ({ success: true, applied: true, operation }),
  validateDocument: async () => ({ success: true, document: {}, documentValid: true }),
  cancel: async () => ({ success: true }),
  onProgress: () => () => {},
} as unknown as typeof window.codeScanApi

test('a review that was opened from a mark is there again after the application has ended', async () => {
  const value = JSON.stringify({
    paths: { '/pets/{name}': { get: {} } },
    'x-korrindal-scan': { root: '../server' },
  })
  const shop = {
    id: 'shop',
    name: 'Shop',
    value,
    path: '/shop/docs/api.json',
    hash: null,
    dirty: false,
    closed: false,
  }
  useDocumentStore.setState({ documents: [shop], activeId: 'shop' })
  const issue = openIssue({ documentId: 'shop', path: '/pets/{name}', method: 'get' })!
  // Looked up at each call, because resuming puts a new run into the store.
  const run = () => useLiveIssues.getState()[issueKey(issue)]?.run
  const state = () => routeOf(run()!.store.getState(), review)

  await reviewIssue(issue)
  // `../server` counts from `/shop/docs`, where the document lies, which gives `/shop/server`. The
  // reference is spelled as in the document, with `{name}`.
  expect(runReview).toHaveBeenCalledWith('/shop/server', undefined, undefined, ['GET /pets/{name}'])
  // `reviewIssue` does not wait for the proposals, so the test has to.
  await vi.waitFor(() => expect(state().status).toBe('proposed'))
  run()!.reject(review)

  // Replacing the whole state empties the memory as a restart would, while the document records
  // stay.
  useLiveIssues.setState({}, true)
  await resumeIssue(issue)
  expect(state()).toMatchObject({ status: 'rejected', resolution: { bodySchema: { title: 'Pet' } } })
  // Undoing the rejection brings back the proposal, so the resumed run can still be worked with.
  run()!.undo(review)
  expect(state().status).toBe('proposed')

  // Leaving also drops the kept record, so after another emptied store there is nothing to resume.
  leaveIssue(issue)
  useLiveIssues.setState({}, true)
  await resumeIssue(issue)
  expect(run()).toBeUndefined()
})

// The number counts the parameters left after the move: `/api/pets/{name}` still needs `name`,
// `/pets` has no variable for it.
test.each([
  ['/api/pets/{name}', 1],
  ['/pets', 0],
])(
  'an operation that answers at %s goes there, and its code is found all the same',
  async (address, left) => {
    const get = { parameters: [{ name: 'name', in: 'path', required: true, schema: { type: 'string' } }] }
    const value = JSON.stringify({ paths: { '/pets/{name}': { get } }, 'x-korrindal-scan': { root: '.' } })
    const shop = {
      id: 'moved',
      name: 'Shop',
      value,
      path: '/shop/api.json',
      hash: null,
      dirty: false,
      closed: false,
    }
    useDocumentStore.setState({ documents: [shop], activeId: 'moved' })
    Object.assign(window.codeScanApi!, {
      // Returns the operation it was given and adds only the address, which is what makes
      // finalizing move it.
      applyGap: async ([known]: ScanOperation[]) => ({
        success: true,
        applied: true,
        operation: { ...known, address },
      }),
      finalizeReview: async (project: ScanProject) => ({
        success: true,
        document: buildDocument(project),
        documentValid: true,
      }),
    })
    const issue = openIssue({ documentId: 'moved', path: '/pets/{name}', method: 'get' })!
    await reviewIssue(issue)
    const run = useLiveIssues.getState()[issueKey(issue)]!.run!
    const route = () => routeOf(run.store.getState(), review)
    await vi.waitFor(() => expect(route().status).toBe('proposed'))
    run.accept(run.reviews[0]!)
    // The second argument is the message of a failed expectation, so the run's own error shows up
    // there.
    expect(await run.finalize(), run.store.getState().error).toBe(true)

    const { paths } = JSON.parse(useDocumentStore.getState().documents[0]!.value)
    expect(Object.keys(paths)).toEqual([address])
    // `foundAt` holds the path from before the move, under which the code is known.
    expect(markOf(paths[address].get)).toMatchObject({ foundAt: '/pets/{name}', status: 'no-gaps' })
    expect(paths[address].get.parameters ?? []).toHaveLength(left)
    // The issue is opened at the new address, yet the scan must ask for `/pets/{name}`. The root
    // `.` is the document's own folder, `/shop`.
    await reviewIssue(openIssue({ documentId: 'moved', path: address, method: 'get' })!)
    expect(runReview).toHaveBeenLastCalledWith('/shop', undefined, undefined, ['GET /pets/{name}'])
  },
)
