// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, renderHook, screen, waitFor, within } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { MemoryRouter } from 'react-router'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useDocumentProblems } from '../../documents/active-document/document-problems'
import { openImportEvent } from '../../documents/import/open-import-dialog'
import { FileSyncDialog } from '../../documents/merge/file-sync-dialog'
import { documentRecords } from '../../documents/records/document-records'
import { recordKey } from '../../documents/records/record-store'
import { useDocumentStore } from '../../documents/use-document-store'
import { upgradeText } from '../../openapi/upgrade/upgrade-text'
import { useLayoutSettingsStore } from '../../platform/layout-settings'
import { goTo, RouterAccess } from '../../platform/navigation'
import { useBottomPanelStore } from '../../platform/panels/bottom-panel-store'
import { useCodeScanDialogOpenStore } from '../../platform/panels/code-scan-dialog-store'
import { useTroubleshootStore } from '../../platform/panels/troubleshoot-store'
import { i18nReady } from '../../platform/texts-ready'
import { setHostedLink, useHostedLinks } from '../../reference/docs-tool/hosting/hosted-links'
import { appToaster } from '../../ui-kit/app-toaster'
import { ProblemsNotice } from '../preview/problems-notice'
import { MainLayout } from './main-layout'

// Puts both texts into one `pre` as "original|modified", so a test can look for the two sides of a
// comparison in one string.
vi.mock('../../editor/lazy-views', () => ({
  DiffCodeEditor: ({ original, modified }: { original: string; modified: string }) => (
    <pre>{`${original}|${modified}`}</pre>
  ),
}))
// The terminal is replaced by nothing; the tests check the panel's store and size, not what a
// terminal prints.
vi.mock('../../tools/main-terminal', () => ({ default: () => null }))
// jsdom has no `scrollIntoView`, so code that calls it would throw without this.
Element.prototype.scrollIntoView = () => {}
// Room for all of the list.
vi.spyOn(Element.prototype, 'clientHeight', 'get').mockReturnValue(800)
/**
 * Only the spy is made here. `beforeEach` sets the width to 0, with which the tests find the
 * narrow rail; the test of the full list sets 300 before it renders again.
 */
const width = vi.spyOn(Element.prototype, 'clientWidth', 'get')

// The sidebar asks as it is loaded.
vi.hoisted(() => {
  // Hoisted above the imports, because `matchMedia` is asked while modules load and jsdom doesn't
  // provide it. Every query gets the answer "no match".
  const narrow = { matches: false, addEventListener() {}, removeEventListener() {} }
  window.matchMedia = () => narrow as unknown as MediaQueryList
})

/**
 * A document as the host reports it. The text, name and path follow from the id: "cats" gives
 * "cats.yaml" with the text "title: cats". The hash "first" lets a test see when a save or a
 * change on the disk has brought a later one.
 */
const record = (id: string) => ({
  ...{ id, name: `${id}.yaml`, value: `title: ${id}`, path: `/${id}.yaml`, hash: 'first' },
})
const moved = { ...record('cats'), path: '/elsewhere/cats.yaml' }
/**
 * Has no answer of its own: a test that saves has to queue one for each save.
 */
const saveDocument = vi.fn()
const relocateDocument = vi.fn(async () => ({ success: true, document: moved }))
const removeDocument = vi.fn(async () => ({ success: true }))
const revealDocument = vi.fn(async (_: string) => ({ success: true }))
const loadDocument = vi.fn(async (id: string): Promise<object> => ({ success: true, document: record(id) }))

/**
 * user-event waits between its steps with `setTimeout`, which is faked below. Unless it can move
 * that clock itself, it depends on the clock's own progress.
 */
const user = userEvent.setup({ advanceTimers: (ms) => vi.advanceTimersByTimeAsync(ms) })
/**
 * The getter itself, so each `state()` gives the store as it is now and not as it was when the
 * test began.
 */
const state = useDocumentStore.getState
const documentOf = (id: string) => state().documents.find((each) => each.id === id)
const press = async (name: string) => user.click(await screen.findByRole('button', { name }))
/**
 * Edits "pets" through the store, as no real editor is rendered. `act` makes sure the page has
 * caught up before the next line.
 */
const typed = (text: string) => act(() => state().update('pets', text))

/**
 * Renders the whole layout at the specification page. `RouterAccess` stands inside the router so
 * that `goTo` works from outside React. Tests that need another size or other documents call
 * `cleanup`, change these and call this again.
 */
async function open() {
  render(
    <MemoryRouter initialEntries={['/spec']}>
      <RouterAccess />
      <MainLayout>content</MainLayout>
      <FileSyncDialog />
    </MemoryRouter>,
  )
  await screen.findByText('content')
}
beforeEach(async () => {
  await i18nReady
  width.mockReturnValue(0)
  // Only the timeouts are faked, and they also run on with real time, so `waitFor` and `findBy`
  // still come to an end. Tests jump ahead by hand where the code waits for a pause in typing.
  vi.useFakeTimers({ shouldAdvanceTime: true, toFake: ['setTimeout', 'clearTimeout'] })
  const documents = ['pets', 'cats'].map(record)
  // Has to be in place before `initialize`, which reads the documents from the host.
  vi.stubGlobal('workspaceApi', {
    ...{ saveDocument, relocateDocument, removeDocument, loadDocument, revealDocument },
    listDocuments: async () => ({ success: true, documents, activeId: 'pets' }),
    selectDocument: async () => ({ success: true }),
    updateBaseline: async () => ({ success: true }),
    locateDocument: async (id: string) => ({ success: true, dir: `/folder of ${id}` }),
    getFilePath: async () => ({ success: true }),
    getWorkspaceSpec: async () => ({ success: true }),
  })
  await state().initialize()
  // The store is shared by all tests in this module. Texts, pins, errors and conflicts of the test
  // before are overwritten here, so each one begins with two clean documents and "pets" in front.
  useDocumentStore.setState({
    documents: documents.map((each) => ({ ...each, dirty: false, closed: false })),
    ...{ activeId: 'pets', error: null, conflicts: [] },
  })
  await open()
})
afterEach(() => {
  cleanup()
  vi.useRealTimers()
  // Clears the recorded calls, so that expectations such as "called once" count within one test.
  vi.clearAllMocks()
})

test('a save that fails says so until one works; what was typed meanwhile can still be saved', async () => {
  // The host's answer to a save: the same document under a new hash.
  const file = (hash: string) => ({ success: true, document: { ...record('pets'), hash } })
  expect(document.title).not.toMatch(/^•/)
  typed('title: Dogs')
  expect(document.title).toMatch(/^• pets/)
  saveDocument.mockResolvedValueOnce({ success: false, error: 'The disk is full.' })
  await press('Save')
  await screen.findByText('The disk is full.')
  expect(documentOf('pets')!.dirty).toBe(true)
  await press('Dismiss')
  expect(screen.queryByText('The disk is full.')).toBeNull()
  expect(state().error).toBeNull()

  // Keeps the second save pending: `written` becomes the promise's `resolve`, and the test decides
  // when the host answers. That opens the gap in which more is typed.
  let written = (_: object) => {}
  saveDocument.mockReturnValueOnce(new Promise((resolve) => (written = resolve)))
  await press('Save')
  await waitFor(() => expect(saveDocument).toHaveBeenCalledTimes(2))
  typed('title: Horses')
  await act(async () => written(file('second')))
  await waitFor(() => expect(screen.queryByText('The disk is full.')).toBeNull())
  // The answer belongs to the older text. The hash moves on to "second", but the newer text stays
  // and still counts as unsaved.
  expect(documentOf('pets')).toMatchObject({ value: 'title: Horses', dirty: true, hash: 'second' })
  // The save worked, yet the document is dirty again, so the footer must not announce it as saved.
  expect(screen.queryByText('Saved pets.yaml')).toBeNull()

  saveDocument.mockResolvedValueOnce(file('third'))
  await press('Save')
  // The button goes only when nothing is left to save, which also shows that the third save
  // covered the newer text.
  await waitFor(() => expect(screen.queryByRole('button', { name: 'Save' })).toBeNull())
  expect(screen.getByText('Saved pets.yaml')).toBeDefined()
})

test('who saves a document hears once that the scripts of its requests are not in its file', async () => {
  const scripts = { before: 'console.log(1)', after: '' }
  // The scripts are kept in the records beside the document, not in its text; that is what the
  // notice tells about.
  documentRecords.keep(recordKey('pets', 'request', 'one'), { request: { scripts } })
  const notices = vi.spyOn(appToaster, 'create')
  const told = () => notices.mock.calls.filter(([{ title }]) => /script/i.test(`${title}`)).length
  // Two saves in a row: the count is 1 after the first and must still be 1 after the second.
  for (const hash of ['second', 'third']) {
    typed(`title: ${hash}`)
    saveDocument.mockResolvedValueOnce({ success: true, document: { ...record('pets'), hash } })
    await press('Save')
    await waitFor(() => expect(documentOf('pets')).toMatchObject({ hash, dirty: false }))
    // Waits until the save is over entirely, so a notice that comes at its end is counted too and
    // the next round finds a button it can press.
    await waitFor(() => expect(state().saving).toEqual([]))
    expect(told()).toBe(1)
  }
})

test('who edits what another program changes is asked once the keys rest, each time anew', async () => {
  // Reports a change on the disk as the host would, with the new text and its hash.
  const change = (value: string, hash: string) =>
    act(async () => state().diskChanged({ id: 'pets', path: '/pets.yaml', value, hash, missing: false }))
  typed('title: mine')
  await change('title: theirs', 'second')
  // The document has unsaved edits, so the conflict is there at once, but the question waits: a
  // dialog in the middle of typing would catch the next keys.
  expect(screen.queryByRole('dialog')).toBeNull()
  fireEvent.keyDown(document.body, { key: 'a' })
  typed('title: mine, too')
  await act(() => vi.advanceTimersByTimeAsync(1000))
  // The left side is the latest typed text and not the one from when the file changed, so the
  // comparison is made when the dialog opens.
  await screen.findByText('title: mine, too|title: theirs')
  await press('Keep my edits')
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
  expect(documentOf('pets')).toMatchObject({ value: 'title: mine, too', dirty: true })

  // A new hash makes this a new conflict. The earlier "Keep my edits" answers only for the change
  // it was given to.
  await change('title: theirs again', 'third')
  await act(() => vi.advanceTimersByTimeAsync(1000))
  await press('Load disk version')
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
  expect(documentOf('pets')).toMatchObject({ value: 'title: theirs again', dirty: false, hash: 'third' })

  typed('title: mine again')
  // A deleted file has neither text nor hash. The question comes for it as well, and keeping the
  // edits leaves them unsaved.
  const gone = { id: 'pets', path: '/pets.yaml', value: null, hash: null, missing: true }
  await act(async () => state().diskChanged(gone as never))
  await act(() => vi.advanceTimersByTimeAsync(1000))
  await press('Keep my edits')
  expect(documentOf('pets')).toMatchObject({ value: 'title: mine again', dirty: true })
})

test('a file that is gone can be found again from the notice', async () => {
  // Makes "cats" a document whose text hasn't been loaded, so that opening it has to ask the host.
  useDocumentStore.setState(({ documents }) => ({
    documents: documents.map((each) => (each.id === 'cats' ? { ...each, value: '', loaded: false } : each)),
  }))
  loadDocument.mockResolvedValueOnce({ success: false, code: 'missing', error: 'The file is gone.' })
  await user.click(await screen.findByRole('button', { name: /cats/ }))
  await screen.findByText(/The file is gone/)
  // A failed load must not bring an empty document to the front; the one before stays active.
  expect(state().activeId).toBe('pets')
  await press('Where is it now?')
  // Finding the file also finishes what the click had begun: the document opens without a second
  // click.
  await waitFor(() => expect(state().activeId).toBe('cats'))
  expect(relocateDocument).toHaveBeenCalledWith('cats')
  expect(screen.queryByText(/The file is gone/)).toBeNull()
})

test('the menu of a document renames it, and removes it only after a question', async () => {
  const menu = async (name: RegExp, item: string) => {
    fireEvent.contextMenu(await screen.findByRole('button', { name }))
    await user.click(await screen.findByRole('menuitem', { name: item }))
  }
  await menu(/cats/, 'Rename')
  const field = await screen.findByRole<HTMLInputElement>('textbox', { name: 'Document name' })
  await user.clear(field)
  // The spaces round the name are typed on purpose: the store must get "Lions" alone.
  await user.type(field, ' Lions {Enter}')
  expect(state().documents.map(({ name }) => name)).toEqual(['pets.yaml', 'Lions'])

  const warning = /unsaved changes, which will be lost/
  // Two rounds through the same dialog. In the first the document is clean, so no warning is
  // expected, and "Cancel" leaves it in the list. The edit at the end of that round makes it
  // dirty, so the second must warn before "Remove" takes it away.
  for (const answer of ['Cancel', 'Remove']) {
    await menu(/Lions/, 'Remove')
    const dialog = await screen.findByRole('dialog')
    // The rename changed only the name in the list; the dialog still shows the path of the file.
    within(dialog).getByText('/cats.yaml')
    expect(warning.test(dialog.textContent!)).toBe(answer === 'Remove')
    await user.click(within(dialog).getByRole('button', { name: answer }))
    await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
    if (answer === 'Cancel') act(() => state().update('cats', 'title: Typed'))
  }
  expect(removeDocument).toHaveBeenCalledExactlyOnceWith('cats')
  expect(state().documents.map(({ id }) => id)).toEqual(['pets'])
})

test('the list holds conversations under their documents, and keys lead through all of it', async () => {
  cleanup()
  width.mockReturnValue(300)
  await open()
  const list = document.querySelector<HTMLElement>('.kr-document-rows')!
  // Reads the rows in the order of the page, documents and conversations alike, so one comparison
  // covers order, nesting and what is folded away.
  const rows = () => [...list.querySelectorAll('.kr-list-main')].map((row) => row.textContent)
  // Limits a search to the list item round a document's name, which includes the conversations
  // under it.
  const under = (name: string) => within(within(list).getByText(name).closest('li')!)
  expect(rows()).toEqual(['pets.yaml', 'Start a conversation', 'cats.yaml'])
  await user.click(under('cats.yaml').getByRole('button', { name: 'Pin to top' }))
  expect(rows()).toEqual(['cats.yaml', 'pets.yaml', 'Start a conversation'])

  act(() => under('pets.yaml').getByText('pets.yaml').closest('button')!.focus())
  await user.keyboard('{ArrowUp}')
  expect(document.activeElement!.textContent).toBe('cats.yaml')
  // The first key unfolds the document, the second steps to its first conversation. That gives
  // four rows: two documents with one conversation each.
  await user.keyboard('{ArrowRight}{ArrowRight}')
  expect(rows()).toHaveLength(4)
  expect(document.activeElement!.textContent).toBe('Start a conversation')
  // The way back: the first key goes up to the document, the second folds it, and three rows are
  // left.
  await user.keyboard('{ArrowLeft}{ArrowLeft}{End}')
  expect(rows()).toHaveLength(3)

  await user.click(under('cats.yaml').getByRole('button', { name: 'Actions for cats.yaml' }))
  await user.click(await screen.findByRole('menuitem', { name: 'New conversation' }))
  await waitFor(() => expect(state().activeId).toBe('cats'))
  // The new conversation joins the one that was there, hence two under "cats.yaml". "pets.yaml" is
  // no longer in front and shows none.
  expect(rows()).toEqual(['cats.yaml', ...Array(2).fill('Start a conversation'), 'pets.yaml'])
  await user.click(within(list).getAllByRole('button', { name: 'Conversation actions' })[0]!)
  await user.click(await screen.findByRole('menuitem', { name: 'Delete conversation' }))
  await press('Remove')
  await waitFor(() => expect(rows()).toEqual(['cats.yaml', 'Start a conversation', 'pets.yaml']))

  // Another document's menu is about that document, and its conversation leads there.
  fireEvent.contextMenu(within(list).getByText('pets.yaml'))
  // "Rename" is found only in a document's menu, so it proves that the target of the
  // conversation's menu before has been replaced.
  await screen.findByRole('menuitem', { name: 'Rename' })
  await user.keyboard('{Escape}')
  act(() => within(list).getByText('pets.yaml').closest('button')!.focus())
  await user.keyboard('{ArrowRight}{ArrowRight}{ArrowLeft}')
  expect(document.activeElement!.textContent).toBe('pets.yaml')
  // Index 1 because the first match belongs to "cats.yaml", which stands higher in the list; this
  // one is under "pets.yaml".
  await user.click(within(list).getAllByText('Start a conversation')[1]!)
  await waitFor(() => expect(state().activeId).toBe('pets'))
  fireEvent.click(within(list).getByText('cats.yaml'))
  await waitFor(() => expect(state().activeId).toBe('cats'))
  const menu = async (name: string, item: string) => {
    fireEvent.contextMenu(within(list).getByText(name))
    await user.click(await screen.findByRole('menuitem', { name: item }))
  }
  await menu('pets.yaml', 'Open')
  await waitFor(() => expect(state().activeId).toBe('pets'))
  await menu('cats.yaml', 'Unpin')
  // Conversations are left out, as only the order of the documents matters here: unpinned,
  // "cats.yaml" falls back behind "pets.yaml".
  expect(rows().filter((row) => row?.endsWith('.yaml'))).toEqual(['pets.yaml', 'cats.yaml'])

  // What was opened stays so while others are looked at.
  const dogs = { ...record('dogs'), dirty: false, closed: false }
  act(() => useDocumentStore.setState(({ documents }) => ({ documents: [...documents, dogs] })))
  const isOpen = (name: string) => under(name).queryByRole('button', { expanded: true }) !== null
  // Clicks only if the document is folded, since a click on an open one would fold it.
  if (!isOpen('cats.yaml')) fireEvent.click(under('cats.yaml').getByRole('button', { expanded: false }))
  fireEvent.click(within(list).getByText('dogs.yaml'))
  await waitFor(() => expect(state().activeId).toBe('dogs'))
  expect(isOpen('cats.yaml')).toBe(true)
})

test('a list without room shows page by page, also once some of them are gone', async () => {
  cleanup()
  // A height of 80 leaves room for two documents, so five make the pages a b, c d and e.
  const height = vi.spyOn(Element.prototype, 'clientHeight', 'get').mockReturnValue(80)
  const ids = ['a', 'b', 'c', 'd', 'e']
  const documents = ids.map((id) => ({ ...record(id), dirty: false, closed: false }))
  useDocumentStore.setState({ documents, activeId: 'a' })
  await open()
  const shown = () =>
    [...document.querySelectorAll('.kr-document-rail button')].map((each) => each.ariaLabel?.[0])
  expect(shown()).toEqual(['a', 'b'])
  await press('Later documents')
  await press('Later documents')
  expect(shown()).toEqual(['e'])
  await press('Earlier documents')
  expect(shown()).toEqual(['c', 'd'])
  await press('Later documents')
  // The third page is in view when only a, b and c remain. It no longer exists, so the list has to
  // fall back to the second page, which now holds c alone.
  act(() => useDocumentStore.setState({ documents: documents.slice(0, 3), activeId: null }))
  expect(shown()).toEqual(['c'])
  // The spy is shared by the file, so the tests that follow need the large height back.
  height.mockReturnValue(800)
})

test('one document that was never saved can be before it goes; the one in front is not meant', async () => {
  act(() =>
    useDocumentStore.setState(({ documents }) => ({
      documents: documents.map((each) => (each.id === 'cats' ? { ...each, path: null, dirty: true } : each)),
    })),
  )
  fireEvent.contextMenu(await screen.findByRole('button', { name: /cats/ }))
  await user.click(await screen.findByRole('menuitem', { name: 'Remove' }))
  saveDocument.mockResolvedValueOnce({ success: true, document: { ...record('cats'), hash: 'second' } })
  await press('Save first')
  // "pets" is in front, yet exactly one save is expected, and it is for "cats".
  await waitFor(() => expect(saveDocument.mock.calls).toMatchObject([[{ id: 'cats' }]]))
  // Saving first is not a removal: the document stays in the list until it is removed expressly.
  expect(removeDocument).not.toHaveBeenCalled()
})

test('each press leads to the next problem, and one that was put away hides no other', async () => {
  const { result } = renderHook(() => useDocumentProblems(({ asked }) => asked))
  // Builds a specification with one path for each name, whose response refers to a component that
  // doesn't exist. Each name therefore stands for one problem that can be told from the others.
  const document = (...names: string[]) => {
    const paths = names.map(
      (name) => `/${name}: {get: {responses: {'200': {$ref: '#/components/responses/${name}'}}}}`,
    )
    return `openapi: 3.1.0\ninfo: {title: A, version: '1'}\npaths: {${paths.join(', ')}}\n`
  }
  typed(document('one', 'two', 'three'))
  // The problems are worked out some time after the last edit, so the clock is moved on before
  // they are looked for.
  await act(() => vi.advanceTimersByTimeAsync(2000))
  // The fourth press repeats "one": after the last of three problems the button begins again at
  // the first.
  for (const name of ['one', 'two', 'three', 'one']) {
    await press('3 problems')
    expect(result.current).toContain(`/${name}`)
  }
  cleanup()
  render(<ProblemsNotice />)
  await press('Dismiss')
  expect(screen.queryByText(/one/)).toBeNull()
  // The dismissed problem is gone from the text and two others remain. The notice has to come back
  // for them, so a dismissal mustn't silence the notice as a whole.
  typed(document('two', 'three'))
  await act(() => vi.advanceTimersByTimeAsync(2000))
  await screen.findByText(/two/)
})

test('the list makes way for requests in a small window, and is elsewhere as its user left it', async () => {
  const isOpen = () => screen.queryByRole('button', { name: 'Collapse sidebar' }) !== null
  act(() => goTo('/test'))
  expect(isOpen()).toBe(false)
  await press('Expand sidebar')
  expect(isOpen()).toBe(true)
  await press('Collapse sidebar')
  expect(isOpen()).toBe(false)
  act(() => goTo('/docs'))
  // The handle exists beside an open list. The list was collapsed on the test page just before, so
  // that choice doesn't carry over to the other pages.
  await screen.findByRole('separator', { name: 'Resize navigation sidebar' })
  fireEvent.click(document.querySelector('.kr-file-list-home')!)
  expect(document.querySelector('.kr-work-modes [aria-current]')!.ariaLabel).toBe('Home')
})

test('the panel below opens for the document that was meant, and shows what is pressed', async () => {
  vi.stubGlobal('cloudHostingApi', {})
  // Gives the tab in view, or "closed", and the text of the command that waits for the terminal.
  const panel = () => {
    const { isCollapsed, activeTab, pendingCommand } = useBottomPanelStore.getState()
    return [isCollapsed ? 'closed' : activeTab, pendingCommand?.text]
  }
  fireEvent.contextMenu(await screen.findByRole('button', { name: /cats/ }))
  await user.click(await screen.findByRole('menuitem', { name: 'Open in terminal' }))
  // The command names the folder of "cats", although "pets" is the active document: the menu's
  // target counts.
  await waitFor(() => expect(panel()).toEqual(['terminal', expect.stringContaining('/folder of cats')]))
  // The order matters. "Collapse panel" is the label of the button whose tab is open, so it can be
  // found only after a tab was opened, and the last step opens the panel again from the closed
  // state.
  for (const [button, shown] of [
    ['Open console', 'console'],
    ['Open application storage', 'application'],
    ['Collapse panel', 'closed'],
    ['Open terminal', 'terminal'],
  ] as const) {
    await press(button)
    expect(panel()[0]).toBe(shown)
    const { flexGrow } = document.querySelector<HTMLElement>('[data-id="terminal"]')!.style
    // An open tab isn't enough if the panel has no height, so its share of the space is checked as
    // well.
    expect(Number(flexGrow) > 5, 'room to read it').toBe(shown !== 'closed')
  }
})

test('each way to add a document leads there, and a published one is taken back before it goes', async () => {
  const opened: string[] = []
  // Two of the three ways announce themselves as window events, which are only recorded here. The
  // code scan opens through a store instead, so it is checked apart and is missing from the list.
  for (const name of ['korrindal:new-api', openImportEvent]) {
    window.addEventListener(name, () => opened.push(name))
  }
  for (const item of ['Import link or text', 'New specification', 'Scan code to API']) {
    await press('Add document')
    await user.click(await screen.findByRole('menuitem', { name: item }))
  }
  expect(opened).toEqual([openImportEvent, 'korrindal:new-api'])
  expect(useCodeScanDialogOpenStore.getState().open).toBe(true)

  const link = { documentId: 'public', organizationId: 'o', mcpEnabled: false }
  const start = vi.fn(async (_: string, __: object) => ({ success: true, link }))
  vi.stubGlobal('cloudHostingApi', { start, cancel: async () => ({}), listOpen: async () => [] })
  // Marks "cats" as published, which makes the removal dialog offer "Unpublish".
  act(() => setHostedLink('cats', link))
  fireEvent.contextMenu(await screen.findByRole('button', { name: /cats/ }))
  await user.click(await screen.findByRole('menuitem', { name: 'Remove' }))
  await press('Unpublish')
  await waitFor(() => expect(start).toHaveBeenCalledOnce())
  expect(start.mock.lastCall).toMatchObject(['cats', { action: 'unpublish', existing: link }])
  await waitFor(() => expect(useHostedLinks.getState().cats).toBeUndefined())
  // Taking back the publication is a step of its own; the document is still there afterwards.
  expect(removeDocument).not.toHaveBeenCalled()
})

test('the sidebar leads to each place and back, by keys as well', async () => {
  const here = () => document.querySelector('.kr-work-modes [aria-current]')?.ariaLabel
  await press('Code Review')
  expect(here()).toBe('Code Review')
  // The focus is still on the button just pressed, so the arrow moves to the next place and Enter
  // opens it.
  await user.keyboard('{ArrowDown}{Enter}')
  expect(here()).toBe('Home')
  await press('Docs')
  expect(here()).toBe('Docs')
  await screen.findByRole('dialog', { name: /documentation/i })
  await press('API Workspace')
  // Set to closed here, so that `true` at the end can come only from the presses that follow.
  act(() => useTroubleshootStore.getState().setOpen(false))
  await press('Code Review')
  await press('API Workspace')
  expect(useTroubleshootStore.getState().open).toBe(true)
})

test('below the work area, a press turns the sides, shows the file, and a panel drawn shut stays so', async () => {
  vi.stubGlobal('cloudHostingApi', {})
  const orientation = () => useLayoutSettingsStore.getState().layoutSettings.splitterOrientation
  const before = orientation()
  const turns = ['Stack request and response', 'Show request and response side by side']
  // The setting may have been left either way, and the label names the layout a press leads to.
  // Starting from "vertical", the two labels come in the opposite order.
  if (before === 'vertical') turns.reverse()
  for (const turn of turns) {
    await press(turn)
    // The first press must change the direction and the second must bring it back, so the test
    // leaves the setting as it found it.
    expect(orientation() === before).toBe(turn === turns[1])
  }
  await press('Show file in folder: /pets.yaml')
  fireEvent.contextMenu(await screen.findByRole('button', { name: /cats/ }))
  await user.click(await screen.findByRole('menuitem', { name: 'Show in folder' }))
  // The footer's button is about the active document and the menu about its own row, hence "pets"
  // and then "cats".
  expect(revealDocument.mock.calls).toEqual([['pets'], ['cats']])

  cleanup()
  // jsdom does no layout and measures everything as 0, so resizing by keys needs a size to reckon
  // with.
  const room = { left: 0, top: 0, width: 1000, height: 800 } as DOMRect
  const measured = vi.spyOn(Element.prototype, 'getBoundingClientRect').mockReturnValue(room)
  await open()
  await press('Open console')
  const handle = await screen.findByRole('separator', { name: 'Resize panels' })
  act(() => handle.focus())
  await user.keyboard('{End}')
  // Drawing the panel shut with the handle has to reach the store too; otherwise the buttons would
  // still take it for open.
  await waitFor(() => expect(useBottomPanelStore.getState().isCollapsed).toBe(true))
  measured.mockRestore()
})

test('a document is downloaded and brought up to date from its own menu, whichever is in front', async () => {
  cleanup()
  vi.stubGlobal('cloudHostingApi', undefined)
  // jsdom has no workers, so this class does the upgrade in the test's own thread. The first
  // message, with null, comes in a microtask: by then whoever made the worker can have set
  // `onmessage`, which the constructor would be too early for.
  vi.stubGlobal(
    'Worker',
    class {
      onmessage = (_: { data: unknown }) => {}
      constructor() {
        queueMicrotask(() => this.onmessage({ data: null }))
      }
      async postMessage(text: Blob) {
        const result = { text: await upgradeText(await text.text()), lostComments: [] }
        this.onmessage({ data: { result } })
      }
    },
  )
  // A Swagger 2.0 text is what makes the upgrade item appear. It is set while nothing is rendered,
  // before the layout opens again.
  act(() => state().update('cats', "swagger: '2.0'\ninfo: {title: Cats, version: '1'}\npaths: {}\n"))
  const files: Blob[] = []
  // Collects the files that are offered for download. `push` returns the new length, so the first
  // address is "blob:1".
  vi.spyOn(URL, 'createObjectURL').mockImplementation((file) => `blob:${files.push(file as Blob)}`)
  await open()
  const menu = async (item: RegExp) => {
    fireEvent.contextMenu(await screen.findByRole('button', { name: /cats/ }))
    await user.click(await screen.findByRole('menuitem', { name: item }))
  }
  await menu(/^Download/)
  await waitFor(() => expect(files).toHaveLength(1))
  expect(await files[0]!.text()).toContain('title: Cats')
  await menu(/^Upgrade/)
  await waitFor(() => expect(documentOf('cats')!.value).toContain('openapi: 3'))
  // "pets" was in front all the time, and its text must be untouched.
  expect(documentOf('pets')!.value).toBe('title: pets')
})
