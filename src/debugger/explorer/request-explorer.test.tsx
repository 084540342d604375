// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, renderHook, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { MemoryRouter } from 'react-router'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useDocumentProblems } from '../../documents/active-document/document-problems'
import { useDocumentStore } from '../../documents/use-document-store'
import { parseSpecCached } from '../../openapi/parse-spec'
import { i18nReady } from '../../platform/texts-ready'
import { useScratchRequestStore } from '../../request/scratch-request-store'
import { appToaster } from '../../ui-kit/app-toaster'
import { RequestExplorer } from './request-explorer'

// Drives the rendered explorer through its menus, dialogs, keys and buttons, then checks either
// the document's text in the store or the calls to the mocked callbacks. Before each test a
// document under a new id goes into the store and the explorer is mounted on it. An edit travels
// from the menu through the explorer to the stored text, and from there back into the rows. As
// that takes a few turns, checks of the outcome mostly wait.
vi.spyOn(Element.prototype, 'clientHeight', 'get').mockReturnValue(900)
// jsdom lays nothing out and reports heights as 0, while the tree is virtualized and draws rows by
// the height it has. 900 leaves room for the few rows here.
vi.spyOn(HTMLElement.prototype, 'offsetHeight', 'get').mockReturnValue(900)
// jsdom has no CSS.escape; String hands the text back unchanged.
vi.stubGlobal('CSS', { escape: String })
// jsdom implements neither of these two scrolling methods on elements, so calls to them would
// throw.
Element.prototype.scrollIntoView = () => {}
Element.prototype.scrollTo = () => {}

/**
 * List has two tags and so two rows, the first under pets, the second under admin. Hide stands
 * under pets alone, and shop begins without operations. The text must end inside paths with a line
 * break: the last test appends a broken entry there.
 */
const value = `openapi: 3.2.0
tags: [{name: pets}, {name: admin}, {name: shop}]
paths:
  /pets:
    get: {summary: List, tags: [pets, admin]}
  /shows:
    delete: {summary: Hide, operationId: hidePet, tags: [pets]}
`
const remove = vi.fn()
/**
 * Only remove is cleared between tests. Calls of this mock pile up, so tests look at its last
 * call.
 */
const open = vi.fn()
/**
 * Never cleared either: the test that compares the whole list of calls relies on no other test
 * beginning a quick request.
 */
const begin = vi.fn()
/**
 * The setup also puts a clipboard stub on navigator, which the copying tests spy on and read.
 */
const user = userEvent.setup()
/**
 * Reads the text anew with each call, so that a waiting check sees the latest edit.
 */
const parsed = () => parseSpecCached(useDocumentStore.getState().documents[0]!.value) as never
/**
 * The name is a pattern that matches anywhere in the row's name: "List" finds both of its rows, in
 * the order of the tree, and "^pets" only a row that begins so.
 */
const row = (name: string) => screen.findAllByRole('treeitem', { name: new RegExp(name) })
/**
 * A plain string has to match the whole name: "Delete" doesn't pick "Delete operation?".
 */
const choose = async (name: string) => user.click(await screen.findByRole('menuitem', { name }))

let turn = 0
beforeEach(async () => {
  // Rows and menu entries are found by their English texts, which have to be loaded before the
  // first render.
  await i18nReady
  // Each remembers which of its folders are open.
  const id = `shop ${++turn}`
  const shop = { id, name: 'Shop', value, path: null, hash: null, dirty: false, closed: false }
  useDocumentStore.setState({ documents: [shop], activeId: id, ready: true })
  remove.mockClear()
  render(
    <MemoryRouter>
      <RequestExplorer documentId={id} onNewRequest={begin} onOpen={open} onDelete={remove} />
    </MemoryRouter>,
  )
})
afterEach(cleanup)

test('an operation that goes to another folder stays in those that it was not taken from', async () => {
  await user.click(screen.getByRole('button', { name: 'Expand all' }))
  // The second row is the one under admin. The explorer takes the folder to leave from the row's
  // parent, so admin gives way to shop and pets stays.
  const [, inAdmin] = await row('List')
  fireEvent.contextMenu(inAdmin!)
  await choose('Move to folder')
  await choose('shop')
  await waitFor(() => expect(parsed()).toHaveProperty('paths./pets.get.tags', ['pets', 'shop']))
})

test('an operation is deleted by a second click', async () => {
  await user.click(screen.getByRole('button', { name: 'Expand all' }))
  fireEvent.contextMenu((await row('List'))[0]!)
  await choose('Delete')
  // The first click only turns the entry into a question; the callback waits for the second.
  expect(remove).not.toHaveBeenCalled()
  await choose('Delete operation?')
  expect(remove).toHaveBeenCalledOnce()
})

test('folders are made, named and taken away in their place, and lose nothing', async () => {
  await user.click(screen.getByRole('button', { name: 'Expand all' }))
  const folder = async (name: string, item: string) => {
    fireEvent.contextMenu((await row(`^${name}`))[0]!)
    await choose(item)
  }
  const field = () => screen.findByLabelText<HTMLInputElement>('Folder name')
  const tags = () => (parsed() as { tags: object[] }).tags
  await folder('shop', 'New subfolder')
  await user.type(await field(), 'carts{Enter}')
  await waitFor(() => expect(tags()).toContainEqual({ name: 'carts', parent: 'shop' }))
  await folder('pets', 'Rename folder')
  await user.clear(await field())
  await user.type(await field(), 'admin{Enter}')
  // The name is taken by another folder, so Enter is refused and the dialog stays open for the
  // next try.
  await screen.findByText(/already exists/)
  await user.clear(await field())
  await user.type(await field(), 'animals{Enter}')
  // The new name takes the old one's position: [pets, admin] becomes [animals, admin].
  await waitFor(() => expect(parsed()).toHaveProperty('paths./pets.get.tags', ['animals', 'admin']))
  // Two rows again means that the renamed folder is still open. Its id changes with its name, so
  // the explorer has to add the new id to the expanded ones.
  await waitFor(async () => expect(await row('List')).toHaveLength(2))

  const copied = vi.spyOn(navigator.clipboard, 'writeText')
  fireEvent.contextMenu((await row('List'))[0]!)
  await choose('Copy path')
  await waitFor(() => expect(copied).toHaveBeenCalledWith('/pets'))
  await folder('animals', 'Delete folder')
  // The question that follows carries the folder's name, so it is found by that.
  await user.click(await screen.findByRole('menuitem', { name: /animals/ }))
  await waitFor(() => expect(parsed()).toHaveProperty('paths./pets.get.tags', ['admin']))
  // Deleting a folder takes its tag from the operation but doesn't delete the operation, so this
  // callback stays out of it.
  expect(remove).not.toHaveBeenCalled()
})

test('what is new begins where its menu was opened, and each row opens its own request', async () => {
  await user.click(screen.getByRole('button', { name: 'Expand all' }))
  // Picks the entries one after another, which also leads through submenus.
  const menu = async (name: string, ...items: string[]) => {
    fireEvent.contextMenu((await row(name))[0]!)
    for (const item of items) await choose(item)
  }
  await menu('^admin', 'New HTTP operation')
  fireEvent.change(await screen.findByLabelText('Path'), { target: { value: '/carts' } })
  fireEvent.change(screen.getByLabelText('Operation name'), { target: { value: 'Carts' } })
  await user.click(screen.getByRole('button', { name: 'Save to specification' }))
  await waitFor(() =>
    expect(parsed()).toHaveProperty('paths./carts', {
      get: {
        summary: 'Carts',
        operationId: 'getCarts',
        tags: ['admin'],
        responses: { 200: { description: 'Successful response' } },
      },
    }),
  )
  const opened = () => open.mock.lastCall?.[0]?.metadata
  await waitFor(() => expect(opened()).toMatchObject({ path: '/carts', method: 'get' }))
  await menu('List', 'Open')
  // The paths alternate between /carts and /pets, so each check needs a new call and can't pass on
  // the one before.
  expect(opened()).toMatchObject({ path: '/pets', method: 'get' })
  fireEvent.click((await row('Carts'))[0]!)
  expect(opened()).toMatchObject({ path: '/carts', method: 'get' })
})

test('the button above the list adds an operation, and who leaves a question has changed nothing', async () => {
  const { value } = useDocumentStore.getState().documents[0]!
  await user.click(screen.getByRole('button', { name: 'Expand all' }))
  fireEvent.contextMenu((await row('^shop'))[0]!)
  await choose('New subfolder')
  await user.type(await screen.findByLabelText('Folder name'), 'carts{Escape}')
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
  // Hides the mock of the same name: here it presses the button in the explorer's header.
  const begin = () => user.click(screen.getByRole('button', { name: 'New HTTP operation' }))
  await begin()
  await user.click(await screen.findByRole('button', { name: 'Cancel' }))
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
  // Compares the text itself, so even a rewrite with the same meaning would fail.
  expect(useDocumentStore.getState().documents[0]!.value).toBe(value)
  await begin()
  fireEvent.change(await screen.findByLabelText('Path'), { target: { value: '/carts' } })
  await user.click(screen.getByRole('button', { name: 'Save to specification' }))
  await waitFor(() => expect(parsed()).toHaveProperty('paths./carts.get'))
  await waitFor(() => expect(open.mock.lastCall?.[0].metadata).toMatchObject({ path: '/carts' }))
})

test('an entry of a menu opens, copies, begins or shows what its row stands for, or says why not', async () => {
  const { id } = useDocumentStore.getState().documents[0]!
  const scratch = useScratchRequestStore.getState().addDraft(id, 'http')
  // The store changes outside of an event, so act lets the explorer redraw before its rows are
  // searched.
  act(() => void useScratchRequestStore.getState().saveDraft(scratch.id))
  await user.click(screen.getByRole('button', { name: 'Expand all' }))
  const menu = async (name: string, ...items: string[]) => {
    fireEvent.contextMenu((await row(name))[0]!)
    for (const item of items) await choose(item)
  }
  await menu('^Quick requests', 'New quick request', 'MCP')
  expect(begin.mock.calls).toEqual([['mcp']])
  await menu('Hide', 'Copy operation ID')
  await waitFor(async () => expect(await navigator.clipboard.readText()).toBe('hidePet'))
  await menu('Hide', 'Edit source')
  const { result } = renderHook(() => useDocumentProblems((state) => state.asked))
  // The place is asked for as a list of keys that leads to the operation in the document.
  expect(result.current).toEqual(['paths', '/shows', 'delete'])
  await user.dblClick((await row('Hide'))[0]!)
  // The two clicks select the row and open it without the flag; the double click then opens it
  // once more as permanent.
  expect(open.mock.lastCall).toEqual([expect.objectContaining({ name: 'Hide' }), true])

  const notices = vi.spyOn(appToaster, 'create')
  const locateDocument = vi.fn(async () => ({ success: false, error: 'The folder is gone.' }))
  vi.stubGlobal('workspaceApi', { locateDocument })
  // The document began without a path; now it has one, as if it came from a file.
  act(() =>
    useDocumentStore.setState(({ documents }) => ({
      documents: documents.map((each) => ({ ...each, path: '/shop.yaml' })),
    })),
  )
  await menu('Hide', 'Open in terminal')
  await waitFor(() => expect(notices.mock.lastCall?.[0].title).toBe('The folder is gone.'))
  vi.stubGlobal('workspaceApi', undefined)
})

test('an operation that is moved among its neighbours stands there in the document as well', async () => {
  await user.click(screen.getByRole('button', { name: 'Expand all' }))
  const [list] = await row('List')
  fireEvent.click(list!)
  list!.focus()
  // The key goes to whatever has the focus, hence the call of focus before it.
  fireEvent.keyDown(document.activeElement!, { key: 'ArrowDown', altKey: true })
  const names = () =>
    screen.getAllByRole('treeitem').flatMap(({ textContent }) => /List|Hide/.exec(textContent) ?? [])
  // Before the move the order was List, Hide under pets and List under admin. Rows of folders
  // match nothing and drop out.
  await waitFor(() => expect(names()).toEqual(['Hide', 'List', 'List']))
  expect(parsed()).toHaveProperty('paths./pets.get.tags', ['pets', 'admin'])
})

test('the open request is found in the list again, whatever was closed over it', async () => {
  await user.click(screen.getByRole('button', { name: 'Expand all' }))
  fireEvent.click((await row('Hide'))[0]!)
  const { pointer } = open.mock.lastCall![0].metadata
  // Unmounting and rendering again under the same id stands for coming back to a document whose
  // folders are remembered.
  cleanup()
  const { id } = useDocumentStore.getState().documents[0]!
  render(
    <MemoryRouter>
      <RequestExplorer
        documentId={id}
        active={{ pointer }}
        onNewRequest={begin}
        onOpen={open}
        onDelete={remove}
      />
    </MemoryRouter>,
  )
  await row('Hide')
  await user.click(screen.getByRole('button', { name: 'Collapse all' }))
  // The active request hasn't changed, so nothing unfolds its folder again until the button asks
  // for it.
  expect(screen.queryByRole('treeitem', { name: /Hide/ })).toBeNull()
  await user.click(screen.getByRole('button', { name: 'Locate current endpoint' }))
  await row('Hide')
})

test('a folder keeps its name without a complaint, and a text that can’t be read has no menus', async () => {
  await user.click(screen.getByRole('button', { name: 'Expand all' }))
  fireEvent.contextMenu((await row('^pets'))[0]!)
  await choose('Rename folder')
  const field = await screen.findByLabelText<HTMLInputElement>('Folder name')
  await user.type(field, 's')
  // The field is back at the folder's own name, which must not count as taken.
  await user.type(field, '{Backspace}')
  expect(screen.queryByText(/already exists/)).toBeNull()
  await user.type(field, '{Enter}')
  await waitFor(() => expect(screen.queryByLabelText('Folder name')).toBeNull())

  // The list is never closed, so the text can't be parsed.
  act(() => useDocumentStore.getState().update(useDocumentStore.getState().activeId!, `${value}  broken: [`))
  await screen.findByText(/This is how it last could be read/)
  // The rows of the last readable text are still there, but the explorer passes no menu handler
  // while the text is broken.
  fireEvent.contextMenu((await row('List'))[0]!)
  expect(screen.queryByRole('menuitem')).toBeNull()
})
