// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react'
import { load } from 'js-yaml'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useDocumentStore } from '../../documents/use-document-store'
import type { OpenApiDocument, Operation } from '../../openapi/document'
import { i18nReady } from '../../platform/texts-ready'
import { codeHost, route } from '../test/code-host'
import { endScan, useLiveScan } from './live-scan'
import ScanDialog from './scan-dialog'

vi.mock('../../reference/definition/operation-documentation', () => ({ OperationDocumentation: () => null }))

// A page without a layout can compare no texts.
vi.mock('../result/json-diff', () => ({
  // Writes both sides out as JSON, which the last test parses to see what is being compared.
  JsonDiff: (sides: object) => <pre>{JSON.stringify(sides)}</pre>,
}))

vi.stubGlobal('CSS', { escape: String })
Element.prototype.scrollIntoView = () => {}
Element.prototype.scrollTo = () => {}
// jsdom does no layout and reports a height of 0, so elements that ask for their height are told
// 600.
vi.spyOn(Element.prototype, 'clientHeight', 'get').mockReturnValue(600)
/**
 * Finds the text first and then the button around it, so the text has to be unique on the page.
 */
const button = async (name: string | RegExp) => (await screen.findByText(name)).closest('button')!
const press = async (name: string) => fireEvent.click(await button(name))
const pet = { type: 'object', properties: { name: { type: 'string' } } }

/**
 * Hands back a function that waits for the dialog to ask for closing and then unmounts it. The
 * mock does not change the `open` prop, so without the unmounting a second dialog would be
 * rendered beside the first.
 */
async function open() {
  const onClose = vi.fn()
  render(<ScanDialog open onClose={onClose} />)
  return async () => {
    await waitFor(() => expect(onClose).toHaveBeenCalled())
    cleanup()
  }
}
/**
 * Covers a whole scan, from the choice of a folder to the result. The start button stays disabled
 * until a folder is known, and the appearance of the import button, under either of its names,
 * tells that the result is there.
 */
async function scan(choose: 'Select project folder' | 'Change folder' = 'Select project folder') {
  await press(choose)
  await waitFor(async () => expect((await button('Start scan')).disabled).toBe(false))
  await press('Start scan')
  await button(/^(Create|Update current) specification$/)
}
/**
 * JSON is read by the YAML loader as well, so this works for created documents and for those a
 * test has written as JSON.
 */
const pathsIn = (text: string) => Object.keys((load(text) as { paths: object }).paths)
const documents = () =>
  useDocumentStore.getState().documents.map(({ name, value }) => `${name}: ${pathsIn(value).join(' ')}`)

beforeEach(async () => {
  await i18nReady
  useDocumentStore.setState({ documents: [], activeId: null })
})
// The scan is kept outside the component, so unmounting alone would let it leak into the next
// test.
afterEach(() => {
  cleanup()
  endScan()
  vi.stubGlobal('workspaceApi', undefined)
})

// Creates documents for two services of one folder, adds a second one for the shop, and then
// checks which document each later update reaches.
test('each program of a folder becomes a document of its own, and what its code gets later goes into that one', async () => {
  const host = codeHost(
    {
      '/mono': [route('/carts', pet), route('/pets', pet)],
      '/mono/shop': [route('/carts', pet)],
      '/mono/vet': [route('/pets', pet)],
      '/cats': [route('/cats', pet)],
    },
    ['shop', 'vet'].map((folder) => ({ folder, routes: 1 })),
  )
  const services = () => screen.queryByLabelText('This folder has several services')
  // Scans the parent folder first and then picks the service. The root has to end in the service's
  // own folder before anything is imported, since an import would otherwise cover the whole of
  // /mono.
  async function scanService(folder: string) {
    await scan()
    fireEvent.click(services()!)
    fireEvent.click(await screen.findByText(`${folder} · 1`, { selector: '[role="option"] *' }))
    await waitFor(() =>
      expect(useLiveScan.getState()).toMatchObject({ step: 'result', root: `/mono/${folder}` }),
    )
  }
  for (const folder of ['shop', 'vet']) {
    const closed = await open()
    await scanService(folder)
    await press('Create specification')
    await closed()
  }
  // Somebody wants the shop once more, to try something.
  let closed = await open()
  await scanService('shop')
  await press('Create new specification')
  await closed()
  // Creating anew leaves the first shop document alone and adds another of the same name.
  expect(documents()).toEqual(['shop.yaml: /carts', 'vet.yaml: /pets', 'shop.yaml: /carts'])

  // The next day they are files, and nobody has looked at them yet.
  const [shop, vet, trial] = useDocumentStore.getState().documents
  // Stands for the disk: loading reads from this map and saving writes to it. It keeps the order
  // shop, vet, trial, on which the last comparison depends.
  const files = new Map([shop!, vet!, trial!].map((each) => [each.id, each.value]))
  // A document as it is listed before its content has been loaded; an update has to load it first.
  const unread = (id: string) => ({
    id,
    name: id,
    path: `/docs/${id}.yaml`,
    value: '',
    hash: '1',
    loaded: false,
  })
  vi.stubGlobal('workspaceApi', {
    listDocuments: () => {},
    selectDocument: async () => ({ success: true }),
    loadDocument: async (id: string) => ({
      success: true,
      document: { ...unread(id), value: files.get(id), loaded: true },
    }),
    saveDocument: async ({ id, value }: { id: string; value: string }) => {
      files.set(id, value)
      return { success: true, document: { path: `/docs/${id}.yaml`, hash: '2', name: id } }
    },
  })
  const closedFile = { dirty: false, closed: false }
  useDocumentStore.setState({ documents: [...files.keys()].map((id) => ({ ...unread(id), ...closedFile })) })
  // Two documents now come from /mono/shop, and the trial is made the active one.
  await useDocumentStore.getState().select(trial!.id)
  // Each service gets one more route after its documents were made, which is what the updates have
  // to bring in.
  host.folders['/mono/shop']!.push(route('/orders', pet))
  host.folders['/mono/vet']!.push(route('/visits', pet))
  for (const folder of ['shop', 'vet']) {
    closed = await open()
    await scanService(folder)
    await press('Update current specification')
    await closed()
  }
  // For the shop, the active trial gets /orders and the first shop document stays at /carts. The
  // vet's update still goes to its own document, although the trial was selected at the start.
  expect([...files.values()].map(pathsIn)).toEqual([['/carts'], ['/pets', '/visits'], ['/carts', '/orders']])

  // Another folder has no such programs.
  await open()
  await scanService('shop')
  host.chosen = '/cats'
  // The first press leaves the result for the intro; the one inside `scan` then picks the folder
  // that the host now offers.
  await press('Change folder')
  await scan('Change folder')
  expect(services()).toBeNull()
})

test('who looks for an operation, corrects it and turns away is asked before that is gone', async () => {
  const host = codeHost({ '/shop': [route('/carts', pet), route('/userGroups'), route('/users', pet)] })
  await open()
  await scan()
  // 'Preview GET ' has 12 characters, so the slice leaves just the path.
  const shown = () => screen.queryAllByLabelText(/^Preview GET/).map((eye) => eye.ariaLabel?.slice(12))
  expect(shown()).toEqual(['/carts', '/userGroups', '/users'])
  // The leading space and the capitals must not matter. 'userg' is in /userGroups but not in
  // /users, so one operation remains.
  fireEvent.change(screen.getByLabelText('Find an API'), { target: { value: ' USERG' } })
  await waitFor(() => expect(shown()).toEqual(['/userGroups']))
  fireEvent.click(screen.getByLabelText('Preview GET /userGroups'))

  const correct = async (summary: string) => {
    await press('Edit this endpoint')
    fireEvent.change(screen.getByLabelText('Summary'), { target: { value: summary } })
    // Nothing leads away from half an edit.
    expect(screen.queryByText('Create specification')).toBeNull()
  }
  await correct('Who belongs')
  // The host fails the next call of that name only: the same button is pressed again right after
  // and succeeds, with the typed summary still in place.
  host.failing.add('validateDocument')
  await press('Save edits for review')
  await screen.findByText('No validateDocument now.')
  await press('Save edits for review')
  await button('Create specification')
  // A second edit is begun and discarded, so the summary saved before it is the one that has to
  // reach the document.
  await correct('Who belongs together')
  await press('Discard changes')

  // The saved correction makes Cancel ask first.
  await press('Cancel')
  await screen.findByText('Discard what was completed?')
  // Two buttons now read Cancel, and the last one in the page belongs to the question; the first
  // is in the dialog's footer.
  fireEvent.click(screen.getAllByText('Cancel').at(-1)!)
  await waitFor(() => expect(screen.queryByText('Discard what was completed?')).toBeNull())
  // Failing to store the sidecar does not undo the import: a warning is shown and the document is
  // there all the same.
  host.failing.add('writeSidecar')
  await press('Create specification')
  await screen.findByText(/snapshot could not be saved: No writeSidecar now/)
  const [made] = useDocumentStore.getState().documents
  expect(load(made!.value)).toMatchObject({ paths: { '/userGroups': { get: { summary: 'Who belongs' } } } })
})

test('a model is asked about what its user has ticked, and the document says what was accepted of that', async () => {
  // Only index 0, /carts, gets a response schema; the other three come without one and so need
  // review.
  const host = codeHost({
    '/shop': ['/carts', '/orders', '/pets', '/users'].map((path, at) => route(path, at ? undefined : pet)),
  })
  const asked: string[] = []
  // Records the order of the questions. /users gets no usable answer, the others a schema for
  // status 200.
  host.answer = (path) => {
    asked.push(path)
    const outcome =
      path === '/users' ? { outcome: 'insufficient' as const } : { responseSchemas: { 200: pet } }
    return { confidence: 'high', ...outcome }
  }
  let isClosed = await open()
  await press('Select project folder')
  await waitFor(async () => expect((await button('Start scan')).disabled).toBe(false))
  host.failing.add('run')
  await press('Start scan')
  await screen.findByText('No run now.')
  const cancel = vi.spyOn(window.codeScanApi!, 'cancel')
  // A promise that never settles holds the dialog in the scanning step, so that there is something
  // to cancel. It replaces one call only, and the next scan runs normally again.
  vi.spyOn(window.codeScanApi!, 'run').mockReturnValueOnce(new Promise(() => {}))
  await press('Start scan')
  await press('Cancel scan')
  expect(cancel).toHaveBeenCalled()
  await isClosed()

  isClosed = await open()
  await scan()
  const shown = () => screen.queryAllByLabelText(/^Preview GET/).map((eye) => eye.ariaLabel?.slice(12))
  // Switching the filter on hides /carts; switching it off brings all four back.
  fireEvent.click(screen.getByLabelText('Needs review'))
  expect(shown()).toEqual(['/orders', '/pets', '/users'])
  fireEvent.click(screen.getByLabelText('Needs review'))
  expect(shown()).toHaveLength(4)
  // Also the one that seems to lack nothing.
  await button('Review selected (4)')
  await press('Clear selection')
  expect((await button('Review selected (0)')).disabled).toBe(true)
  // Selects the three operations with gaps; taking /pets out leaves the two that are asked about.
  await press('Select pending endpoints')
  fireEvent.click(screen.getByLabelText('Select for AI review GET /pets'))
  await press('Review selected (2)')
  await screen.findByText('Ready to review')
  await screen.findByText('AI needs more evidence. Existing gaps remain open.', { selector: 'small' })
  expect(asked).toEqual(['/orders', '/users'])

  // What was found waits for whoever looks something up.
  fireEvent.keyDown(document.activeElement!, { key: 'Escape' })
  await isClosed()
  await open()
  fireEvent.click(await screen.findByLabelText('Select ready suggestions'))
  // Just one of the two answers is a suggestion, since the one for /users was insufficient.
  await press('Accept (1)')
  await press('Finalize and review spec')
  await press('Create specification')
  await waitFor(() => expect(useDocumentStore.getState().documents).toHaveLength(1))
  const { paths } = load(useDocumentStore.getState().documents[0]!.value) as OpenApiDocument
  const known = Object.entries(paths!).map(([path, { get }]) => [
    path,
    Object.keys((get as Operation).responses ?? {}),
  ])
  // /carts has its response from the code and /orders from the accepted suggestion. /pets was
  // never asked about and /users got no answer, so both stay empty.
  expect(known).toEqual([
    ['/carts', ['200']],
    ['/orders', ['200']],
    ['/pets', []],
    ['/users', []],
  ])
})

test('what somebody has taken out of the document comes back one by one, and what the code has lost stays', async () => {
  const all = ['/carts', '/old', '/orders', '/users', '/visits']
  const host = codeHost({ '/shop': all.map((path) => route(path, pet)) })
  let isClosed = await open()
  await scan()
  await press('Create specification')
  await isClosed()
  const { id, value } = useDocumentStore.getState().documents[0]!
  const made = load(value) as OpenApiDocument
  // Keeps /carts and /old, as if somebody had deleted the other three from the document.
  const paths = Object.fromEntries(Object.entries(made.paths!).slice(0, 2))
  useDocumentStore.getState().update(id, JSON.stringify({ ...made, paths }))

  // The code loses /old and gains /new; the three deleted routes are still in it.
  host.folders['/shop'] = ['/carts', '/orders', '/users', '/visits', '/new'].map((path) => route(path, pet))
  isClosed = await open()
  await scan()
  // The deleted routes do not count as new, because the code had them in the previous scan too.
  // Only /new and /old make up the difference.
  await screen.findByText('1 new · 1 removed')
  // All of them say what they said when the document was made.
  await button('Review selected (0)')
  const leftOut = () =>
    screen.queryAllByText('Add').map((add) => add.closest('li')!.querySelector('code')!.textContent)
  // Routes that the code still has but the document has lost are offered for adding back, not
  // added on their own.
  expect(leftOut()).toEqual(['/orders', '/users', '/visits'])
  // Somebody is faster than the host.
  for (const at of [1, 1, 2]) fireEvent.click(screen.getAllByText('Add')[at]!)
  await waitFor(() => expect(leftOut()).toEqual(['/orders']))
  await press('Update current specification')
  await isClosed()
  // /old stays although the code has lost it, /orders stays out because nobody added it, and the
  // routes that come in follow those already there.
  expect(documents()).toEqual(['shop.yaml: /carts /old /new /users /visits'])
})

test('each button in the result of a scan is about the operation beside it', async () => {
  const paths = ['/carts', '/orders', '/users']
  const host = codeHost({ '/shop': paths.map((path) => route(path)) })
  const asked: string[] = []
  // Each schema carries its path as title, so an answer that ended up at the wrong operation would
  // show.
  host.answer = (path) => {
    asked.push(path)
    return { confidence: 'high', responseSchemas: { 200: { title: path } } }
  }
  await open()
  await scan()
  // The path also appears outside the tree, so the selector limits the search to tree items.
  fireEvent.click(screen.getByText('/orders', { selector: '[role="treeitem"] *' }))
  expect(screen.getByText(/^handle/).textContent).toBe("handle('GET /orders')")

  // Reviews a single operation by its own button. Its suggestion is rejected, so the comparison
  // afterwards has nothing to show, and no other path may have been asked about.
  fireEvent.click(screen.getByLabelText('AI review GET /orders'))
  await press('Reject')
  await screen.findByText('Rejected')
  await press('Finalize and review spec')
  const comparison = async () => fireEvent.click(await screen.findByText(/^Before completion \//))
  await comparison()
  await screen.findByText(/so nothing was changed/)
  expect(asked).toEqual(['/orders'])

  // The earlier rejection does not take /orders out: all three are selected and asked about again.
  await press('Review selected (3)')
  await waitFor(() => expect(screen.getAllByText('Ready to review')).toHaveLength(3))
  fireEvent.click(screen.getByLabelText('Select ready suggestions'))
  // All three suggestions were ticked; unticking /carts leaves two to accept and one that is
  // neither accepted nor rejected, which brings up the warning.
  fireEvent.click(screen.getByLabelText('GET /carts'))
  await press('Accept (2)')
  await press('Finalize and review spec')
  // One of the three is left out on purpose.
  const warning = await screen.findByRole('dialog', { name: 'Finish without the other suggestions?' })
  // The button in the warning reads the same as the one behind it, so the search stays within the
  // warning.
  fireEvent.click(within(warning).getByText('Finalize and review spec'))
  await comparison()
  const entries = await screen.findByLabelText('Proposed changes')
  expect(entries.textContent).toBe('GET /ordersGET /users')
  // Choosing the second entry has to change the comparison; the title in the new schema shows that
  // it really is the one for /users.
  fireEvent.change(entries, { target: { value: 'GET /users' } })
  const { before, after } = JSON.parse(
    entries.parentElement!.parentElement!.querySelector('pre')!.textContent,
  )
  expect([before.responses, after.responses[200].content['application/json'].schema]).toMatchObject([
    {},
    { title: '/users' },
  ])
})
