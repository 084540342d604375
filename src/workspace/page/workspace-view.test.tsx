// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { Fragment, useState } from 'react'
import { MemoryRouter } from 'react-router'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { flushEdits, holdEdit } from '../../base/held-edits'
import { walkTree } from '../../base/tree'
import { explorerTree } from '../../debugger/explorer/explorer-tree'
import type { RequestExplorerProps } from '../../debugger/explorer/request-explorer'
import type { LiveSession } from '../../debugger/session/live-session'
import { liveSession } from '../../debugger/session/session-registry'
import { journalKeyOf, sessionKeyOf } from '../../debugger/session/session-target'
import { openNewRequest, tabsOf } from '../../debugger/tabs/workspace-tabs'
import { useActiveSpec } from '../../documents/active-document/active-spec'
import { changeText, goBack } from '../../documents/active-document/edit-document'
import { chooseForAll } from '../../documents/environment/choose-environment'
import { openEnvironmentEvent } from '../../documents/environment/open-environment-dialog'
import { documentRecords } from '../../documents/records/document-records'
import { recordKey } from '../../documents/records/record-store'
import { operationAuthKey, readStoredAuth } from '../../documents/requests/auth-storage'
import { useDocumentStore } from '../../documents/use-document-store'
import { useVariablesStore } from '../../documents/variables/variables-store'
import { RouterAccess } from '../../platform/navigation'
import { ShortcutProvider } from '../../platform/shortcuts/shortcut-provider'
import { i18nReady } from '../../platform/texts-ready'
import { readJournal } from '../../request/draft-journal'
import { findScratchRequest, useScratchRequestStore } from '../../request/scratch-request-store'
import type { VariableTextEditorProps } from '../../request/variable-text/variable-text-editor'
import { appToaster } from '../../ui-kit/app-toaster'
import { WorkspaceView } from './workspace-view'

// A page without a layout can show none of these.
vi.mock('./workspace-body', () => ({
  /** As the real one, it belongs to the conversation that it was made for. */
  WorkspaceBody: ({ conversationId }: { conversationId: string }) => (
    <output>{useState(`Talks in ${conversationId}`)[0]}</output>
  ),
}))
vi.mock('../../debugger/http/http-operation-view', () => ({ HttpOperationView: () => null }))
// A plain input takes the place of the rich editor. It passes on the blur as well as the change,
// which the test about credentials depends on.
vi.mock('../../request/variable-text/variable-text-editor', () => ({
  VariableTextEditor: ({ value, ariaLabel, onChange, onBlur }: VariableTextEditorProps) => (
    <input
      aria-label={ariaLabel}
      value={value}
      onChange={({ target }) => onChange?.(target.value)}
      onBlur={onBlur}
    />
  ),
}))
vi.mock('../../debugger/explorer/request-explorer', () => ({
  RequestExplorer: ({ onOpen, onDelete }: RequestExplorerProps) => {
    // The list is built from the live document, so a changed text changes the buttons. Without a
    // whole document there are no nodes and no buttons.
    const document = useActiveSpec(({ whole }) => whole)
    const nodes = [...walkTree(document ? explorerTree(document, [], String) : [])]
    return (
      <nav>
        {nodes.map(
          ({ node }) =>
            node.metadata?.method && (
              <Fragment key={node.id}>
                <button type="button" onClick={() => onOpen(node)}>
                  Open {node.name}
                </button>
                <button type="button" onClick={() => onDelete(node)}>
                  Delete {node.name}
                </button>
              </Fragment>
            ),
        )}
      </nav>
    )
  },
}))
// Accepts the work and never calls back, so nothing that waits for an idle moment runs in the
// middle of a test.
vi.stubGlobal('requestIdleCallback', () => 0)
// jsdom does not provide this method, and a call to it would throw.
Element.prototype.scrollIntoView = () => {}

/**
 * The summaries become the names in the list and on the tabs, hence 'Open List' and 'Close Add'.
 * The schema is there to be chosen as a response body.
 */
const text = `openapi: 3.2.0
servers: [{url: https://a.test}]
paths:
  /pets:
    get: {summary: List}
    post: {summary: Add}
components: {schemas: {Pet: {type: object}}}
`
const user = userEvent.setup()
/**
 * Tabs out of sight stay in the DOM, so an element counts as seen only if neither it nor an
 * ancestor is inert or hidden. The last selector matches inline styles alone.
 */
const isSeen = (element: Element) =>
  !element.closest('[inert], [hidden], [aria-hidden="true"], [style*="display: none"]')
/** As people do it: a button that is off would not hear it. */
async function click(name: string) {
  // To ask for its role takes a hundred times as long in so large a page.
  const button = await waitFor(() => {
    // The whole label is compared, the aria-label before the text. 'Open List' therefore does not
    // match a longer label that contains it.
    const found = [...document.querySelectorAll('button')].filter(
      (each) => (each.ariaLabel ?? each.textContent) === name && isSeen(each),
    )
    // Exactly one has to be left. Two visible buttons of the same name fail here instead of the
    // first one being clicked by chance.
    expect(found).toHaveLength(1)
    return found[0]!
  })
  // Waited for separately, since a button may be on the page before it is ready. A click on a
  // disabled one would be lost without a word.
  await waitFor(() => expect(button.disabled).toBe(false))
  await user.click(button)
}
/** No key leads to this button. */
const close = async (name: string) => user.click(await screen.findByLabelText(`Close ${name}`))
const address = () => screen.findByLabelText<HTMLInputElement>('Request URL')
const tabs = () => [...document.querySelectorAll<HTMLElement>('[role="tab"]')]
const list = { path: '/pets', method: 'get' }
const current = () => useDocumentStore.getState().documents[0]!.value
/**
 * Goes up with each test, giving 'shop 1', 'shop 2' and so on. Tabs, sessions, drafts and records
 * are looked up by document id, so no test meets what another one left behind.
 */
let turn = 0
let documentId = ''
/**
 * Reads documentId when it is called, so it has to be called after beforeEach has set it. The
 * address '/test' puts the request tabs in front.
 */
const view = (conversationId: string) => (
  <MemoryRouter initialEntries={['/test']}>
    <RouterAccess />
    <ShortcutProvider>
      <WorkspaceView documentId={documentId} conversationId={conversationId} collapseButton={null} />
    </ShortcutProvider>
  </MemoryRouter>
)
let rerender: ReturnType<typeof render>['rerender']
/**
 * The cast hides that there may be no session. Tests that expect a closed one compare the result
 * with undefined or use optional chaining.
 */
const sessionOf = (method: string) =>
  liveSession(sessionKeyOf({ documentId, path: '/pets', method })) as LiveSession

beforeEach(async () => {
  await i18nReady
  documentId = `shop ${++turn}`
  const shop = {
    id: documentId,
    name: 'Shop',
    value: text,
    path: null,
    hash: null,
    dirty: false,
    closed: false,
  }
  useDocumentStore.setState({ documents: [shop], activeId: documentId })
  // The records have to be in memory before the view mounts, because the tests read and write them
  // through it at once.
  await documentRecords.fill(documentId)
  await act(async () => {
    rerender = render(view('first')).rerender
  })
})
afterEach(cleanup)

test('an edited request closes as its user says: not at all, without its edits, or once they are stored', async () => {
  await click('Open List')
  // Typing adds to what is there, so '/pets' becomes '/pets?limit=5'. An edited request is no
  // longer closed without a question.
  await user.type(await address(), '?limit=5')
  // It would outlive the application now.
  await waitFor(() => expect(readJournal(journalKeyOf({ documentId, ...list }))).toBeDefined())
  await close('List')
  await click('Cancel')
  expect(tabs()).toHaveLength(1)
  await close('List')
  await click('Discard changes')
  await waitFor(() => expect(tabs()).toEqual([]))
  await click('Open List')
  expect((await address()).value).toBe('/pets')

  await user.type(await address(), '?limit=7')
  const full = new Error('The disk is full.')
  // Two failures are lined up: the first meets 'Save request', the second the first 'Save and
  // close'. From the third call on the real function runs again, so the next attempt succeeds.
  vi.spyOn(documentRecords, 'written').mockRejectedValueOnce(full).mockRejectedValueOnce(full)
  const notices = vi.spyOn(appToaster, 'create')
  await click('Save request')
  await waitFor(() =>
    expect(notices.mock.lastCall?.[0]).toMatchObject({ type: 'error', title: 'Save failed' }),
  )
  // Makes 'limit=7' into 'limit=70'. The final check can thus tell the value typed after the
  // failed save from the one before it.
  await user.type(await address(), '0')
  await close('List')
  await click('Save and close')
  expect((await screen.findByRole('alert')).textContent).toContain('The disk is full.')
  // A failed save must not cost the tab, or the edits would go with it. The question stays open
  // and shows the reason.
  expect(tabs()).toHaveLength(1)
  await click('Save and close')
  await waitFor(() => expect(tabs()).toEqual([]))
  await click('Open List')
  expect((await address()).value).toBe('/pets?limit=70')
})

test('a closed tab ends its connection; a preview that makes way for another is only left', async () => {
  await click('Open List')
  await address()
  // Set by hand, as no real connection is made. What counts is whether the flag is still set after
  // the tab has gone.
  sessionOf('get').store.setState({ connected: true })
  await click('Open Add')
  await waitFor(() => expect(sessionOf('post')).toBeTruthy())
  // The first request was never edited, so its tab is still a preview and is replaced by the
  // second one. Its session is kept all the same, with its connection.
  expect(tabs()).toHaveLength(1)
  expect(sessionOf('get').store.getState().connected).toBe(true)
  // Held on to because sessionOf finds nothing after the close, while the flag has to be read
  // then.
  const { store } = sessionOf('post')
  store.setState({ connected: true })
  await close('Add')
  await waitFor(() => expect(sessionOf('post')).toBeUndefined())
  expect(store.getState().connected).toBe(false)
})

test('what an editor still held of a request that was given up does not come back, and one without its operation says so', async () => {
  await click('Open List')
  await user.type(await address(), '?limit=5')
  // Plays an editor that keeps its letters until it is asked for them. It releases itself first,
  // so that it runs a single time. The session is looked up only at that moment and may be gone by
  // then.
  const release = holdEdit(() => {
    release()
    sessionOf('get')?.store.getState().setUrl('https://a.test/pets?held=1')
  })
  await close('List')
  await click('Discard changes')
  await waitFor(() => expect(tabs()).toEqual([]))
  await click('Open List')
  // Asks for all edits still held, now that a new session for the same operation is open. If the
  // old letters reached it, the address would end in '?held=1'.
  act(() => flushEdits())
  expect((await address()).value).toBe('/pets')

  await user.type(await address(), '?limit=6')
  const gone = /does not have this operation any more/
  expect(screen.queryByText(gone)).toBeNull()
  // Takes out the whole line with its line break, so the text stays valid and '/pets' keeps its
  // post. The request loses its operation but must not lose what was typed.
  act(() => changeText(documentId, (known) => known.replace('    get: {summary: List}\n', '')))
  await screen.findByText(gone)
  expect((await address()).value).toBe('/pets?limit=6')
})

test('an environment that is chosen for all moves the open request, too; what it lacks is asked for first', async () => {
  const servers = ['Live', 'Trial'].map((name) => ({
    id: name,
    name,
    url: `https://${name.toLowerCase()}.test`,
  }))
  act(() => useVariablesStore.setState({ servers }))
  await click('Open List')
  await address()
  // The same name can stand in the menu more than once, so place says which entry is meant,
  // counted from 0.
  const choose = async (name: string, place: number) => {
    await user.click(screen.getByRole('button', { name: /^Environments/ }))
    const found = await screen.findAllByRole('menuitemradio', { name: new RegExp(name) })
    await user.click(found[place]!)
  }
  const url = () => sessionOf('get').store.getState().url
  await choose('Live', 1)
  await waitFor(() => expect(url()).toBe('https://live.test/pets'))
  await choose('Trial', 0)
  await waitFor(() => expect(url()).toBe('https://trial.test/pets'))

  const errands: unknown[] = []
  const note = (event: Event) => errands.push((event as CustomEvent).detail)
  window.addEventListener(openEnvironmentEvent, note)
  // The error is put into the session as text, without sending anything. The names before 'are not
  // defined' must arrive in the event as the list ['id', 'key'].
  act(() => sessionOf('get').store.setState({ error: 'Variables id, key are not defined.' }))
  await click('Manage environments')
  window.removeEventListener(openEnvironmentEvent, note)
  expect(errands).toEqual([{ missing: ['id', 'key'] }])
  // This store is not reset before each test, so the servers are taken out by hand.
  act(() => useVariablesStore.setState({ servers: [] }))
})

test('credentials may go to an address once its user has led the request there, and not for a look at it', async () => {
  const homes = () => documentRecords.get(recordKey(documentId, 'homes'))
  await click('Open List')
  // Entering the field and leaving it unchanged must record nothing; a mere look is no decision.
  await user.click(await address())
  await user.tab()
  expect(homes()).toBeUndefined()
  await user.clear(await address())
  await user.type(await address(), 'https://b.test/pets')
  // Still nothing after the typing, since a half-typed address could name a different host. It
  // counts when the field is left.
  expect(homes()).toBeUndefined()
  await user.tab()
  expect(homes()).toEqual({ chosen: ['https://b.test'] })
  // From now on it is the request's own.
  useVariablesStore.setState({ servers: [{ id: 'live', name: 'Live', url: 'https://live.test' }] })
  act(() => chooseForAll('live'))
  expect((await address()).value).toBe('https://b.test/pets')
})

test('of several open requests, those that are asked for close, and one that fails out of sight says so', async () => {
  const notices = vi.spyOn(appToaster, 'create')
  // Writes an error into the first session directly, whether or not its tab is in front.
  const fail = (error: string) => act(() => sessionOf('get').store.setState({ error }))
  await click('Open List')
  await user.type(await address(), '?limit=5')
  fail('In sight.')
  // The edited request keeps its tab this time, so there are two, and the first one goes out of
  // sight with its session alive.
  await click('Open Add')
  await waitFor(() => expect(sessionOf('post')).toBeTruthy())
  fail('Out of sight.')
  // Collects the descriptions of error notices and leaves the others out, as flatMap drops the
  // empty lists.
  const told = () =>
    notices.mock.calls.flatMap(([{ type, description }]) => (type === 'error' ? description : []))
  await waitFor(() => expect(told()).toContain('Out of sight.'))
  expect(told()).not.toContain('In sight.')

  fireEvent.contextMenu(screen.getByRole('tab', { name: /List/ }))
  await user.click(await screen.findByRole('menuitem', { name: 'Close others' }))
  await waitFor(() => expect(tabs()).toHaveLength(1))
  expect(tabs()[0]!.title).toMatch(/GET \/pets$/)
  // Returns once the question is on the page, so that the key or click that follows goes to the
  // question and not to the menu.
  const closeAll = async () => {
    fireEvent.contextMenu(screen.getByRole('tab', { name: /List/ }))
    await user.click(await screen.findByRole('menuitem', { name: 'Close all' }))
    await screen.findByText('Discard changes')
  }
  await closeAll()
  // Escape has to mean the same as Cancel: the question goes and the tab stays.
  await user.keyboard('{Escape}')
  await waitFor(() => expect(screen.queryByText('Discard changes')).toBeNull())
  expect(tabs()).toHaveLength(1)
  await closeAll()
  await click('Discard changes')
  await waitFor(() => expect(tabs()).toEqual([]))
  await click('New request')
  await waitFor(() => expect(tabs()).toHaveLength(1))
  // The session of the closed request must not come back merely because a new tab was opened.
  expect(sessionOf('get')).toBeUndefined()
})

test('what was learned goes into the document once its user has seen what a colleague has changed there', async () => {
  // Reports at first that the file was not written, which separates a changed text from a stored
  // one. It is told to succeed further down.
  const save = vi.fn(async () => false)
  // A path makes this a document with a file behind it, so that updating it also has to save.
  useDocumentStore.setState(({ documents }) => ({
    save,
    documents: documents.map((document) => ({ ...document, path: '/shop.yaml' })),
  }))
  await click('Open List')
  await click('More actions')
  await user.click(await screen.findByRole('menuitem', { name: 'Update spec…' }))
  const title = await screen.findByLabelText('Operation name')
  await user.type(title, ' all')
  const answer = screen.getByLabelText('Response body')
  // Its choices come with whoever comes near.
  await user.click(answer)
  await user.selectOptions(answer, 'Pet')
  // Stands for the colleague: the operation changes in the text while the form is still open with
  // the older version.
  act(() =>
    changeText(documentId, (known) => known.replace('{summary: List}', '{summary: List, deprecated: true}')),
  )
  await click('Update spec')
  expect((await screen.findByRole('alert')).textContent).toMatch('changed while you were editing')
  // The first attempt writes nothing and only warns. The colleague's line has to be there
  // untouched.
  expect(current()).toContain('{summary: List, deprecated: true}')
  // Pressed again after the warning, it joins both sides: the new summary and the response from
  // the form, and the deprecated flag from the text. The s flag in the pattern below lets the dots
  // cross line breaks.
  await click('Update spec')
  await waitFor(() => expect(save).toHaveBeenCalled())
  expect(current()).toMatch(/summary: List all.*deprecated: true.*responses:.*schemas\/Pet/s)
  // The disk did not take it.
  await waitFor(() => expect(screen.getByRole('alert').textContent).toMatch('Could not save'))

  save.mockResolvedValue(true)
  const path = screen.getByLabelText('Path')
  await user.clear(path)
  await user.type(path, '/animals')
  await click('Update spec')
  await waitFor(() => expect(screen.queryByLabelText('Operation name')).toBeNull())
  // The path has changed from '/pets' to '/animals', and the open tab has to move with it instead
  // of being left without its operation.
  expect(tabs().map(({ title }) => title)).toEqual([expect.stringMatching(/GET \/animals$/)])
  expect((await address()).value).toBe('/animals')
})

test('the keys that save take the letters that are still in their field', async () => {
  // Answers whether the held letters were already in the document when it was called. This makes
  // the order visible: edits first, then the save.
  const save = vi.fn(async () => current().includes('Typed'))
  useDocumentStore.setState({ save })
  await click('Open List')
  await user.type(await address(), '?limit=5')
  // The first time they are for the request.
  await user.keyboard('{Control>}s{/Control}')
  expect(save).not.toHaveBeenCalled()
  // Changes the document only when it is flushed, as a field does that has not yet passed on its
  // last letters.
  const release = holdEdit(() => {
    release()
    changeText(documentId, (known) => known.replace('List', 'Typed'))
  })
  await user.keyboard('{Control>}s{/Control}')
  await waitFor(() => expect(save).toHaveBeenCalled())
  expect(await save.mock.results[0]!.value).toBe(true)
})

test('who saves what has no changes is told so, and only then', async () => {
  useDocumentStore.setState({ save: async () => true })
  const notices = vi.spyOn(appToaster, 'create')
  const said = () => notices.mock.calls.filter(([{ title }]) => title === 'Shop has no changes to save.')
  // Unsaved changes and a missing file both keep the notice away. The case that speaks comes last,
  // because the calls are counted over the whole loop.
  for (const [dirty, path, told] of [
    [true, '/shop.yaml', 0],
    [false, null, 0],
    [false, '/shop.yaml', 1],
  ] as const) {
    useDocumentStore.setState(({ documents: [shop] }) => ({ documents: [{ ...shop!, dirty, path }] }))
    await user.keyboard('{Control>}s{/Control}')
    await waitFor(() => expect(said()).toHaveLength(told))
  }
  notices.mockRestore()
})

test('another conversation is spoken to as soon as it is chosen, and the open requests stay', async () => {
  await click('Open List')
  // getByText throws when nothing is found, so it serves as a check without an expect.
  screen.getByText('Talks in first')
  await act(async () => rerender(view('second')))
  // The stub keeps its first conversation in state, so the new name can appear only if the body
  // was mounted anew. The tab that is still open shows that the rest of the view was not.
  screen.getByText('Talks in second')
  expect(tabs()).toHaveLength(1)
  // Button 1 is the middle one, which closes a tab without going through the menu. The event is
  // built by hand to carry that number.
  fireEvent(tabs()[0]!, new MouseEvent('auxclick', { bubbles: true, button: 1 }))
  await waitFor(() => expect(tabs()).toEqual([]))
})

test('a request closes with its operation, and not before that could be deleted', async () => {
  await click('Open List')
  // The open bracket at the end makes the YAML unreadable, so the operation cannot be taken out.
  // The tab has to stay, because its operation does too.
  const broken = `${text}  [`
  act(() => changeText(documentId, () => broken))
  await click('Delete List')
  expect(tabs()).toHaveLength(1)
  act(() => changeText(documentId, () => text))
  await click('Delete List')
  await waitFor(() => expect(tabs()).toEqual([]))
  expect(current()).not.toContain('List')
})

test('a quick request joins the document as it was typed last and signs in as before, until that is taken back', async () => {
  await click('New request')
  // The default in the pattern is there for the types: a missing draft would give an empty id and
  // fail at the wait below.
  const [{ id: scratchId } = { id: '' }] = useScratchRequestStore.getState().drafts[documentId]!
  const { store } = await vi.waitFor(() => liveSession(sessionKeyOf({ documentId, scratchId }))!)
  store.getState().setAuth({ type: 'bearer', token: 'ours' })
  const result = { status: 200, statusText: 'OK', headers: {}, body: 'as before' }
  store.setState({ result })
  await click('More actions')
  // The menu is already open when the address changes. Saving has to take the address at the
  // click, '/orders', and not the one from when the menu was opened.
  const item = await screen.findByRole('menuitem', { name: 'Save to spec' })
  act(() => store.getState().setUrl('https://a.test/orders'))
  await user.click(item)
  await click('Save to specification')
  // The tab of the quick request is replaced and not joined by a second one: a single title is
  // left, now with the method and path of the operation.
  await waitFor(() =>
    expect(tabs().map(({ title }) => title)).toEqual([expect.stringMatching(/GET \/orders$/)]),
  )
  expect(current()).toContain('/orders:')
  const place = { path: '/orders', method: 'get' }
  expect(readStoredAuth(operationAuthKey(documentId, place))?.token).toBe('ours')
  // The session of the operation has another key than that of the quick request, so the last
  // result must have been handed over to it.
  const joined = await vi.waitFor(() => liveSession(sessionKeyOf({ documentId, ...place }))!.store)
  expect(joined.getState().result).toEqual(result)

  // One step back has to undo the whole move: the text is as before, and the quick request is
  // there again with its later address and its token.
  act(() => void goBack(documentId, 'undo'))
  expect(current()).toBe(text)
  expect(findScratchRequest(useScratchRequestStore.getState(), scratchId)?.request.url).toMatch('/orders')
  expect(liveSession(sessionKeyOf({ documentId, scratchId }))?.store.getState().auth.token).toBe('ours')
})

test('each way to a tab leads to that tab, and each way to close one closes no other', async () => {
  // The others are only out of sight.
  const shown = () => screen.findByRole<HTMLInputElement>('textbox', { name: 'Request URL' })
  // Sets the whole address in one event, unlike typing, which would add to what is there.
  const typeAddress = async (value: string) => fireEvent.change(await shown(), { target: { value } })
  const selected = () => tabs().find(({ ariaSelected }) => ariaSelected === 'true')?.textContent
  await click('Open List')
  await typeAddress('/pets?limit=5')
  await click('Open Add')
  await typeAddress('/pets?dry=1')
  // Makes the third tab. The order is now List, Add and the new request, on which the key presses
  // below depend.
  await act(() => openNewRequest('http'))
  await waitFor(() => expect(tabs()).toHaveLength(3))
  await click('More actions')
  await user.click(await screen.findByRole('menuitem', { name: 'Rename' }))
  // More than one field can carry this label, and the last one belongs to the request just opened.
  fireEvent.change((await screen.findAllByLabelText('Request name')).at(-1)!, { target: { value: 'Trial' } })
  await user.keyboard('{Enter}')
  // It would outlive the application now.
  const { scratchId = '' } = tabsOf(documentId).getState().tabs.at(-1)!
  expect(JSON.stringify(readJournal(journalKeyOf({ documentId, scratchId })))).toContain('Trial')
  await waitFor(() => expect(selected()).toContain('Trial'))
  // Starting from Trial at the right end, two steps to the left reach Add and then List, and one
  // to the right goes back to Add.
  for (const [keys, name] of [
    ['{Control>}{Alt>}{ArrowLeft}{/Alt}{/Control}', 'Add'],
    ['{Control>}{Alt>}{ArrowLeft}{/Alt}{/Control}', 'List'],
    ['{Control>}{Alt>}{ArrowRight}{/Alt}{/Control}', 'Add'],
  ] as const) {
    await user.keyboard(keys)
    await waitFor(() => expect(selected()).toContain(name))
  }
  // Add has unsaved edits, so the key asks first and names the tab. Escape leaves it open for the
  // steps that follow.
  await user.keyboard('{Control>}w{/Control}')
  await screen.findByText('Add', { selector: '.kr-closing-tabs li' })
  await user.keyboard('{Escape}')
  await click('Show open tabs')
  const present = await screen.findByLabelText('Current tab')
  expect(present.closest('button')!.textContent).toContain('Add')
  // Written in capitals on purpose: the search has to find 'Trial' whatever the case, and Enter
  // opens the match.
  fireEvent.change(await screen.findByLabelText('Search open tabs'), { target: { value: 'TRIAL' } })
  await user.type(screen.getByLabelText('Search open tabs'), '{Enter}')
  await waitFor(() => expect(selected()).toContain('Trial'))
  await waitFor(() => expect(screen.queryByLabelText('Search open tabs')).toBeNull())

  const tab = (name: string) => tabs().find(({ textContent }) => textContent?.includes(name))!
  fireEvent.click(tab('List'))
  const menu = async (name: string, item: string) => {
    fireEvent.contextMenu(tab(name))
    // Browsers send auxclick for the right button as well, next to contextmenu. Button 2 must not
    // be taken for the middle button, or opening the menu would close the tab.
    fireEvent(tab(name), new MouseEvent('auxclick', { bubbles: true, button: 2 }))
    // The text may stand in the item itself or in an element inside it, so the selector allows for
    // both.
    fireEvent.click(await screen.findByText(item, { selector: '[role="menuitem"], [role="menuitem"] *' }))
  }
  // Whoever opens it by mistake closes it again, and nothing else.
  fireEvent.contextMenu(tab('Add'))
  await screen.findByText('Close all', { selector: '[role="menuitem"], [role="menuitem"] *' })
  await user.keyboard('{Escape}')
  await waitFor(() => expect(document.querySelector('[role="menu"]')).toBeNull())
  await menu('List', 'Close tab')
  await screen.findByText('Save and close')
  await user.keyboard('{Escape}')
  await waitFor(() => expect(screen.queryByText('Save and close')).toBeNull())
  expect(tabs()).toHaveLength(3)
  // This entry saves without a question. It acts on the tab whose menu was opened and not on List,
  // which is in front and stays selected.
  await menu('Add', 'Save and close')
  await waitFor(() => expect(tabs()).toHaveLength(2))
  expect(selected()).toContain('List')
  await click('Open Add')
  // The tab is new, so this address comes from what was saved, and nothing about it counts as
  // unsaved.
  expect((await shown()).value).toBe('/pets?dry=1')
  expect(tab('Add').textContent).not.toContain('Unsaved')
  await menu('List', 'Close tab')
  await click('Save and close')
  await waitFor(() => expect(tabs()).toHaveLength(2))
  expect(selected()).toContain('Add')

  // What was saved is given up only by a second word.
  await click('More actions')
  await user.click(await screen.findByRole('menuitem', { name: /^Return to/ }))
  await click('Cancel')
  expect((await shown()).value).toBe('/pets?dry=1')
  await click('More actions')
  await user.click(await screen.findByRole('menuitem', { name: /^Return to/ }))
  // The menu entry and the button of the question begin with the same words, and the last match is
  // the one in the question.
  await user.click((await screen.findAllByRole('button', { name: /^Return to/ })).at(-1)!)
  await waitFor(async () => expect((await shown()).value).toBe('/pets'))
})

test('the keys that take back mean the document, unless somebody is asked or searches', async () => {
  const notices = vi.spyOn(appToaster, 'create')
  const changed = text.replace('List', 'All')
  act(() => changeText(documentId, () => changed))
  // Sends Ctrl+Z from a chosen element, since the place of the event decides whether it is meant
  // for the document. With shiftKey it goes forward again.
  const undo = (place: Element, shiftKey = false) =>
    act(() => void fireEvent.keyDown(place, { key: 'z', code: 'KeyZ', ctrlKey: true, shiftKey }))
  const elsewhere = document.createElement('div')
  // Three places to press the keys in: a search field, a dialog that asks something, and one
  // marked as not modal, which leaves the page behind it usable.
  elsewhere.innerHTML = '<input type="search"><p role="dialog"></p><p role="dialog" aria-modal="false"></p>'
  document.body.append(elsewhere)
  const [search, question, tool] = elsewhere.children
  undo(search!)
  undo(question!)
  // Checked after both presses: neither the search field nor the question may let the keys through
  // to the document.
  expect(current()).toBe(changed)
  undo(tool!)
  expect(current()).toBe(text)
  expect(notices.mock.lastCall?.[0].title).toContain('/pets')
  undo(document.body, true)
  expect(current()).toBe(changed)
  // This element was added outside of render, so cleanup would leave it in the page for the next
  // test.
  elsewhere.remove()
})

test('the first operation of a document is made where none is open yet, and opens there', async () => {
  // Without any path the list offers nothing to open, and the button on the empty page is the way
  // in.
  act(() => changeText(documentId, () => 'openapi: 3.2.0\npaths: {}\n'))
  await click('New HTTP operation')
  fireEvent.change(await screen.findByLabelText('Path'), { target: { value: '/first' } })
  await click('Save to specification')
  await waitFor(() => expect(tabs()).toHaveLength(1))
  // The address has to come from the form, and the last check shows that the operation was written
  // into the text as well.
  expect((await address()).value).toBe('/first')
  expect(current()).toContain('/first:')
})
