// @vitest-environment jsdom
import { afterEach, expect, test, vi } from 'vitest'
import { operationsOf } from '../../openapi/reading/operations'
import { useDocumentStore } from '../use-document-store'
import type { WorkspaceDocument } from '../workspace-document'
import { getActiveSpec } from './active-spec'
import './follow-title'

/**
 * Every reader that gets opened lands here with its `show`, so a test can answer in the worker's
 * stead, when and with what it likes. Hoisted, as the mock's factory below runs before the body of
 * the test file.
 */
const readers = vi.hoisted(
  () => [] as { read: ReturnType<typeof vi.fn>; show: (document: unknown, text: string) => void }[],
)
/** What the host says when a file beside a document has another text. */
const beside = vi.hoisted(() => {
  // Does nothing until a listener is registered, which then takes its place.
  const told = { changed: (_: { id: string }) => {} }
  const onBesideChanged = (listener: typeof told.changed) => {
    told.changed = listener
  }
  // Set in the hoisted block so that it exists before the imports of this file are evaluated.
  Object.assign(window, { workspaceApi: { listDocuments() {}, onBesideChanged } })
  return told
})
vi.mock('../../platform/spec-reader', () => ({
  openSpecReader(show: (document: unknown, text: string) => void) {
    readers.push({ read: vi.fn(), show })
    return { read: readers.at(-1)!.read, close: () => {} }
  },
}))
afterEach(() => void vi.useRealTimers())

const document = (id: string, value: string): WorkspaceDocument => ({
  id,
  value,
  name: id,
  path: null,
  hash: null,
  dirty: false,
  closed: false,
})
/**
 * Replaces all documents and puts the first in front. The spec follows the store synchronously, so
 * it can be asked for on the next line.
 */
const open = (...documents: WorkspaceDocument[]) =>
  useDocumentStore.setState({ documents, activeId: documents[0]!.id })

test('the last state that could be read stays while somebody types', () => {
  open(document('a', 'paths: {}'))
  expect(getActiveSpec()).toMatchObject({ documentId: 'a', document: { paths: {} }, isBroken: false })
  // The open brace can't be parsed. The document is still the same one, so its last tree stays and
  // only `isBroken` changes.
  useDocumentStore.getState().update('a', 'paths: {')
  expect(getActiveSpec()).toMatchObject({ document: { paths: {} }, isBroken: true })
  // Another document clears the state first: nothing of `a` may show through, although `b` can't
  // be read.
  open(document('b', '['))
  expect(getActiveSpec()).toMatchObject({ documentId: 'b', document: null, isBroken: true })
})

test('paths that stand in other files are there for whoever reads the document', async () => {
  const readBeside = vi.fn(async () => ({
    success: true,
    references: { './pets.yaml': '#/x-files/pets.yaml' },
    files: { 'pets.yaml': { get: { summary: 'List' } } },
  }))
  vi.stubGlobal('workspaceApi', { listDocuments: vi.fn(), readBeside })
  const summaries = () => operationsOf(getActiveSpec().whole).map(({ operation }) => operation.summary)
  open(document('split', 'paths: {/pets: {$ref: ./pets.yaml}}'))
  // Nobody takes them for gone meanwhile.
  expect(getActiveSpec()).toMatchObject({ document: { paths: {} }, whole: null })
  // The answer of `readBeside` arrives later and has the whole put together anew.
  await vi.waitFor(() => expect(summaries()).toEqual(['List']))
  useDocumentStore
    .getState()
    .update('split', 'paths: {/pets: {$ref: ./pets.yaml}, /own: {get: {summary: Own}}}')
  // No waiting here: the file is known by now, so the edit is joined with it at once, and the
  // count below stays at 1.
  expect(summaries()).toEqual(['List', 'Own'])
  expect(getActiveSpec().document).not.toHaveProperty('x-files')
  expect(readBeside).toHaveBeenCalledTimes(1)
  // They may have changed while somebody was in another window.
  window.dispatchEvent(new Event('focus'))
  // The focus has the file asked for again, but what was known stays on the screen until the
  // answer is there.
  expect([summaries(), readBeside.mock.calls.length]).toEqual([['List', 'Own'], 2])
  readBeside.mockResolvedValue({
    success: true,
    references: { './pets.yaml': '#/x-files/pets.yaml' },
    files: { 'pets.yaml': { get: { summary: 'All' } } },
  })
  window.dispatchEvent(new Event('focus'))
  await vi.waitFor(() => expect(summaries()).toEqual(['All', 'Own']))
  const references = { './pets.yaml': '#/x-files/pets.yaml' }
  readBeside.mockResolvedValue({
    success: true,
    references,
    files: { 'pets.yaml': { get: { summary: 'Few' } } },
  })
  // No focus this time: word from the host is enough to have the file read again.
  beside.changed({ id: 'split' })
  await vi.waitFor(() => expect(summaries()).toEqual(['Few', 'Own']))
  vi.unstubAllGlobals()
})

test('a long text is read when the typing pauses, and a late answer is dropped', () => {
  vi.useFakeTimers()
  // The run of x alone has the 49,152 characters from which a text counts as long. Being YAML, it
  // can't be read as JSON on the spot either, so it goes to the reader.
  const long = (title: string) => `title: ${title}\nx: ${'x'.repeat(49_152)}`
  open(document('long', long('a')))
  // A document that has just come to the front waits 0 ms, not the pause of 120.
  vi.advanceTimersByTime(0)
  const { read, show } = readers.at(-1)!
  expect(read.mock.calls).toEqual([[long('a')]])
  show({ title: 'a' }, long('a'))

  // `b` is typed at 0 ms and `c` at 100, which cancels the timer of `b`. At 200 only 100 ms have
  // passed since `c`; the 20 below complete the 120.
  for (const title of ['b', 'c']) {
    useDocumentStore.getState().update('long', long(title))
    vi.advanceTimersByTime(100)
  }
  expect(read).toHaveBeenCalledTimes(1)
  vi.advanceTimersByTime(20)
  expect(read.mock.calls.slice(1)).toEqual([[long('c')]])
  // The answer for `b` no longer matches the text that is followed, so it changes nothing, and the
  // reading goes on.
  show({ title: 'b' }, long('b'))
  expect(getActiveSpec()).toMatchObject({ document: { title: 'a' }, isReading: true })
  show({ title: 'c' }, long('c'))
  expect(getActiveSpec()).toMatchObject({ document: { title: 'c' }, isReading: false })
})

test('a huge document that somebody leaves and comes back to is read once', async () => {
  let time = 0
  // Each look at the clock finds it 10 ms later, so work that measures itself by it seems slow and
  // is still unfinished when the documents change.
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => (time += 10))
  const parse = vi.spyOn(JSON, 'parse')
  // 20,000 texts of 51 characters, with quotes and commas, come to about 1,080,000: above the
  // million from which a text is read in steps on the page.
  const huge = (title: string) =>
    document(title, JSON.stringify({ title, texts: Array(20_000).fill('x'.repeat(51)) }))
  const [a, b] = [huge('a'), huge('b')]
  // A title is parsed as a piece of its own, so its calls tell how often the reading of each
  // document got there.
  const titlesRead = () => parse.mock.calls.map(([text]) => text).filter((text) => /^"[ab]"$/.test(text))
  open(a)
  await vi.waitFor(() => expect(titlesRead()).toHaveLength(1))
  open(b)
  await vi.waitFor(() => expect(titlesRead()).toHaveLength(2))
  // While the first reading of `a` is under way, a second one is turned away. The first then shows
  // its result, as `a` is the followed text again.
  open(a)
  clock.mockRestore()
  await vi.waitFor(() => expect(getActiveSpec()).toMatchObject({ document: { title: 'a' } }), 20_000)
  expect(titlesRead()).toEqual(['"a"', '"b"'])
  parse.mockRestore()
})

test('a long document that was open before is there at once', async () => {
  // Fresh modules, because `active-spec` looks at the store once on import. The document therefore
  // has to be in the store before that import.
  vi.resetModules()
  const { useDocumentStore: store } = await import('../use-document-store')
  store.setState({ documents: [document('a', `{"title": "${'x'.repeat(49_152)}"}`)], activeId: 'a' })
  const spec = await import('./active-spec')
  // Long but not huge, and JSON: such a text is parsed at once when its document comes to the
  // front.
  expect(spec.getActiveSpec()).toMatchObject({ documentId: 'a', document: { title: expect.any(String) } })
})

test('a document without a file is called as its API, until somebody names it, and never as another one', () => {
  const text = (title: string) => `info: {title: ${title}}`
  const names = () => useDocumentStore.getState().documents.map(({ name }) => name)
  const documents = [document('Pets', text('Pets')), document('Shops', text('Shops'))]
  const { update, rename } = useDocumentStore.getState()
  useDocumentStore.setState({ documents, activeId: 'Pets' })
  // The name was the same as the old title, so it goes along with the new one.
  update('Pets', text('Animals'))
  expect(names()).toEqual(['Animals', 'Shops'])
  // `Shops` now bears the title of the document that was in front. Switching to it must not pass
  // for a change of title from `Animals` to `Shops`.
  rename('Shops', 'Animals')
  useDocumentStore.setState({ activeId: 'Shops' })
  expect(names()).toEqual(['Animals', 'Animals'])
  rename('Shops', 'Ours')
  // `Ours` was given by hand and isn't the title, so the new title leaves it alone.
  update('Shops', text('Stores'))
  expect(names()).toEqual(['Animals', 'Ours'])
  const file = { ...document('Toys', text('Toys')), path: '/Toys' }
  useDocumentStore.setState({ documents: [file], activeId: 'Toys' })
  update('Toys', text('Games'))
  expect(names(), 'a file has its own name').toEqual(['Toys'])
})
