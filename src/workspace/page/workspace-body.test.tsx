// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { type ComponentProps, type Ref, useEffect, useImperativeHandle, useRef } from 'react'
import { MemoryRouter, useLocation } from 'react-router'
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openConversation } from '../../assistant/live-conversation'
import type { ExplorerNode } from '../../debugger/explorer/explorer-tree'
import type { RequestExplorerProps } from '../../debugger/explorer/request-explorer'
import { useWorkspaceTabs } from '../../debugger/tabs/use-workspace-tabs'
import { showInText } from '../../documents/active-document/document-problems'
import { useDocumentStore } from '../../documents/use-document-store'
import type { OpenApiSchemaEditor } from '../../editor'
import type { EndpointLocation } from '../../openapi/move-operation'
import { RouterAccess } from '../../platform/navigation'
import { useTroubleshootStore } from '../../platform/panels/troubleshoot-store'
import { i18nReady } from '../../platform/texts-ready'
import type { SpecleafProps } from '../../reference'
import { WorkspaceBody } from './workspace-body'

/**
 * Taken from the real editor through a type-only import, so the stub below stops compiling when
 * the props it relies on change, although the real module is never loaded here.
 */
type SourceProps = ComponentProps<typeof OpenApiSchemaEditor>

// A page without a layout can show none of these.
vi.mock('../../debugger/explorer/request-explorer', () => ({
  // The node carries no scratchId, so a click passes the first branch of the body's open handler
  // and goes on to the stage or to the text, depending on the view. The double cast lets it leave
  // out the remaining node fields.
  RequestExplorer: ({ onOpen }: RequestExplorerProps) => (
    <button
      type="button"
      onClick={() => onOpen({ metadata: { path: '/cats', method: 'get' } } as unknown as ExplorerNode)}
    >
      Open cats
    </button>
  ),
}))
/** Where the text is led to, and the operation that its cursor stands in. */
const source = vi.hoisted(() => ({}) as { place?: unknown; cursor?: EndpointLocation })
vi.mock('../../editor', () => ({
  // The model and the position are ignored: the cursor stands wherever a test has put it, and in
  // no operation until a test does so.
  operationAt: () => source.cursor,
  OpenApiSchemaEditor({ value, place, editorRef, onChange }: SourceProps) {
    // Written during render, so a test reads the place of the latest render. A test may overwrite
    // it to find out whether a later step leads anywhere again.
    source.place = place
    const field = useRef<HTMLTextAreaElement>(null)
    // Hands out just enough of an editor for the caller to ask for the cursor and to move the
    // focus. It runs again when a new callback arrives. The focus goes to the real textarea, so
    // document.activeElement shows whether the text was given the keys.
    useEffect(() => {
      const editor = {
        getModel: () => ({}),
        getPosition: () => ({ lineNumber: 1 }),
        focus: () => field.current!.focus(),
      }
      if (typeof editorRef === 'function') editorRef(editor as never)
    }, [editorRef])
    return (
      <textarea
        ref={field}
        aria-label="Source"
        value={value}
        onChange={({ target }) => onChange?.(target.value)}
      />
    )
  },
  PatchDiffPane: ({ summary }: { summary: string }) => <p>Changed: {summary}</p>,
}))
/** What the documentation was led to, and how it tells what is read. */
const viewer = vi.hoisted(() => ({ shown: '', read: (_: EndpointLocation) => {} }))
vi.mock('../../reference/translated/localized-specleaf', () => ({
  LocalizedSpecleaf({ input, ref, onActiveOperationChange }: SpecleafProps & { ref: Ref<object> }) {
    // Replaced at each render, so a test that calls viewer.read reaches the newest callback and
    // not one from an earlier render.
    viewer.read = (place) => onActiveOperationChange?.(place as never)
    useImperativeHandle(ref, () => ({
      // Both operations also stand in the text below, and the id is the path itself. That is why a
      // test can compare viewer.shown with '/cats' directly.
      getOperations: () => ['/pets', '/cats'].map((path) => ({ id: path, path, method: 'get' })),
      selectOperation(id: string) {
        viewer.shown = id
        return true
      },
      // The viewer claims to be scrolled down and finished with loading, so nothing has to wait
      // for it, and its reading position counts as a real one.
      isAtTop: () => false,
      isLoading: () => false,
    }))
    // A proposal arrives as a string and is shown word for word, while any other input becomes one
    // fixed sentence. Looking for 'The proposal' or 'The document' therefore tells which of the
    // two is in front.
    return <pre>{typeof input === 'string' ? input : 'The document'}</pre>
  },
}))

const text = 'openapi: 3.2.0\npaths: {/pets: {get: {summary: List}}, /cats: {get: {}}}\n'

/**
 * Stands in for the parent of the body. The mode is the address without its slash, '/spec' giving
 * 'spec'. The key matters: the body opens its conversation once, when it mounts, so without a new
 * key a changed conversationId would go unnoticed.
 */
function Page({ conversationId }: { conversationId: string }) {
  const { pathname } = useLocation()
  const mode = pathname.slice(1)
  const tabs = useWorkspaceTabs('shop', mode)
  return (
    <>
      <output>{pathname}</output>
      <WorkspaceBody
        {...{ mode, tabs }}
        key={conversationId}
        documentId="shop"
        conversationId={conversationId}
        collapseButton={null}
        onDelete={() => {}}
      />
    </>
  )
}
/**
 * The router reads its initial entries at the first mount. Rendering page('second') over
 * page('first') thus changes the conversation and leaves the address as it is.
 */
const page = (conversationId = 'shop', path = '/spec') => (
  <MemoryRouter initialEntries={[path]}>
    <RouterAccess />
    <Page conversationId={conversationId} />
  </MemoryRouter>
)
/**
 * Resolves once the history of the conversation has been read. A prompt is held back until then,
 * so a test that went on earlier would depend on timing. The fallback 'shop' repeats the default
 * of page, because both must name the same conversation.
 */
const open = (...place: Parameters<typeof page>) =>
  act(async () => {
    const view = render(page(...place))
    const { store } = openConversation('shop', place[0] ?? 'shop')
    await vi.waitFor(() => expect(store.getState().history).toBe('read'))
    return view
  })

// The tests look for English texts, so these have to be loaded first. Setting the document anew
// undoes what an earlier test did to it, such as the new name 'Store' or the added line of text.
beforeEach(async () => {
  await i18nReady
  const shop = { id: 'shop', name: 'Shop', value: text, path: null, hash: null, dirty: false, closed: false }
  useDocumentStore.setState({ documents: [shop], activeId: 'shop' })
})
// Unmounting leaves the conversation stores alone, so each test uses conversation ids that no
// other test in this file uses.
afterEach(cleanup)
// What waits to be stored goes out while there is a page.
afterAll(() => void window.dispatchEvent(new Event('pagehide')))

test('what another tool asks of the assistant brings the assistant to the front, and is sent once', async () => {
  await open('shop', '/docs')
  // The start at '/docs' counts as a covered page, and the body's effect has closed the chat
  // there. The request below must open it again and change the address as well.
  expect(useTroubleshootStore.getState().open).toBe(false)
  await act(async () => useTroubleshootStore.getState().requestTroubleshoot('Why does this fail?'))
  expect(screen.getByText('/spec')).toBeTruthy()
  expect(screen.getAllByText('Why does this fail?')).toHaveLength(1)
  expect(useTroubleshootStore.getState()).toMatchObject({ open: true, prompt: null })
  const [title] = screen.getAllByTitle('Rename document display name')
  fireEvent.click(title!)
  fireEvent.change(screen.getByLabelText('Document display name'), { target: { value: 'Store' } })
  fireEvent.keyDown(screen.getByLabelText('Document display name'), { key: 'Enter' })
  expect(useDocumentStore.getState().documents[0]!.name).toBe('Store')

  const { store } = openConversation('shop', 'shop')
  // Puts the history back to an unfinished state by hand. The question has to wait, and must then
  // be sent a single time when the state turns to 'read', not once for each render in between.
  act(() => store.setState({ history: 'reading' }))
  act(() => useTroubleshootStore.getState().requestTroubleshoot('And this?'))
  expect(screen.queryByText('And this?')).toBeNull()
  await act(async () => store.setState({ history: 'read' }))
  expect(screen.getAllByText('And this?')).toHaveLength(1)
})

test('a conversation goes on while another one is shown, and what was being written waits', async () => {
  const { rerender } = await open('first')
  const message = () => screen.getByRole('textbox', { name: 'Message' }) as HTMLTextAreaElement
  await userEvent.type(message(), 'Half a thou')
  const { run, append } = openConversation('shop', 'first')
  // Becomes the resolver of the promise inside the task. The task stays pending until the test
  // calls answer, which makes it possible to change the conversation in the middle of a run. The
  // run itself is not awaited, as that would block the test.
  let answer = () => {}
  await act(async () => {
    void run('request', async () => {
      await new Promise<void>((done) => {
        answer = done
      })
      append('Here you are.')
    })
  })
  expect(screen.getByText('Thinking…')).toBeTruthy()

  await act(async () => rerender(page('second')))
  expect(screen.queryByText('Thinking…')).toBeNull()
  expect(message().value).toBe('')
  // The answer arrives while 'second' is mounted, so nothing on screen belongs to 'first'. The
  // text can be found afterwards only if the run wrote to the conversation and not to the
  // component.
  await act(async () => answer())
  await act(async () => rerender(page('first')))
  expect(screen.getByText('Here you are.')).toBeTruthy()
  expect(message().value).toBe('Half a thou')

  // What was said is gone then.
  act(() => openConversation('shop', 'first').say('Thank you'))
  const clear = () => userEvent.click(screen.getByRole('button', { name: 'Clear conversation' }))
  await clear()
  await userEvent.click(await screen.findByRole('button', { name: 'Cancel' }))
  // The question must have left the page before the next step, or its buttons could be mistaken
  // for those of the second question.
  await vi.waitFor(() => expect(screen.queryByRole('button', { name: 'Remove' })).toBeNull())
  const { store } = openConversation('shop', 'first')
  // A held task is placed in the store directly, without a run of the assistant. The cast allows
  // for the fields that the button does not need.
  act(() => store.setState({ workingTask: { type: 'endpoint', target: 'GET /pets', isHeld: true } as never }))
  await userEvent.click(screen.getByRole('button', { name: 'Unlock endpoint' }))
  expect(store.getState().workingTask).toBeUndefined()
  await clear()
  // The message must still be there while the question is open: asking to clear is not yet
  // clearing.
  expect(screen.getByText('Here you are.')).toBeTruthy()
  await userEvent.click(await screen.findByRole('button', { name: 'Remove' }))
  await vi.waitFor(() => expect(screen.queryByText('Here you are.')).toBeNull())
})

test('a proposal is shown beside the conversation, and sent back with a wish', async () => {
  await open('proposals')
  // The two lists decide the label of the button. With anything in whole it reads 'Apply and
  // delete'; with parts alone it reads 'Apply now'.
  const lost = { whole: ['GET /orders'], parts: ['Pet nickname'] }
  const proposal = { cardId: 'card 7', summary: 'Add orders', yaml: 'The proposal', affectedRefs: [], lost }
  const { stage } = openConversation('shop', 'proposals')
  await act(async () => stage.setState({ proposalPreview: proposal }))
  expect(await screen.findByText('The proposal')).toBeTruthy()
  expect(screen.getAllByRole('deletion').map(({ textContent }) => textContent)).toEqual([
    ...['GET /orders', 'Pet nickname'],
  ])
  expect(screen.getByRole('button', { name: 'Apply and delete' })).toBeTruthy()
  for (const [kind, label] of [
    ['whole', 'Apply and delete'],
    ['parts', 'Apply now'],
  ] as const) {
    // The computed key comes last and replaces one of the empty lists. For 'parts' the result is {
    // whole: [], parts: ['Pet nickname'] }.
    const only = { whole: [], parts: [], [kind]: lost[kind] }
    await act(async () => stage.setState({ proposalPreview: { ...proposal, lost: only } }))
    expect(screen.getByRole('button', { name: label })).toBeTruthy()
  }
  // Who puts it away sees the document again.
  await act(async () => stage.setState({ isOpen: true }))
  const region = screen.getByRole('region', { name: /proposal/i })
  fireEvent.click(within(region).getByText('Back'))
  // Going back drops the proposal but leaves the preview open, so the document takes its place
  // instead of the whole half disappearing.
  expect(stage.getState().isOpen).toBe(true)
  expect(await screen.findByText('The document')).toBeTruthy()
  await act(async () => stage.setState({ proposalPreview: proposal }))

  const wish = screen.getByRole('region', { name: /proposal/i }).querySelector('textarea, input')!
  // The typed wish has a space on either side, and the message expected below has none: the wish
  // is trimmed before it is sent.
  await userEvent.type(wish, ' Shorter names {Enter}')
  expect(screen.getByText('Revise the proposal "Add orders": Shorter names')).toBeTruthy()
  expect(await screen.findByText('The document')).toBeTruthy()

  const diff = { cardId: 'card 7', summary: 'Add orders', base: '', result: text, lost }
  await act(async () => stage.setState({ diffView: diff }))
  expect(screen.getByText('Changed: Add orders')).toBeTruthy()
  // Asking for an operation has to end the comparison, because the operation could not be seen
  // behind it.
  await act(async () => stage.openOperation({ path: '/pets', method: 'get' }))
  expect(screen.queryByText('Changed: Add orders')).toBeNull()
})

test('text and documentation lead to each other’s place; another conversation beside them leads nobody away', async () => {
  const { rerender } = await open('reader')
  await screen.findByText('The document')
  viewer.shown = ''
  const show = (view: string) => userEvent.click(screen.getByRole('radio', { name: view }))
  // Names the element that has the focus. The attribute is read where the DOM does not offer
  // ariaLabel as a property.
  const keys = () => document.activeElement?.ariaLabel ?? document.activeElement?.getAttribute('aria-label')
  act(() => viewer.read({ path: '/cats', method: 'get' }))
  await show('YAML')
  expect(source.place).toEqual(['paths', '/cats', 'get'])
  expect(keys()).toBe('Source')
  // Who has gone on within the operation finds the line again.
  const { place } = source
  // The cursor now stands in the operation that was read last. Going to Design and back must then
  // hand over the very same place object, which toBe checks; an equal but new one would send the
  // editor there again.
  source.cursor = { path: '/cats', method: 'get' }
  await show('Design')
  await show('YAML')
  expect(source.place).toBe(place)
  // This time the cursor has moved from '/cats' to '/pets', so the documentation has to follow it.
  source.cursor = { path: '/pets', method: 'get' }
  await show('Design')
  await vi.waitFor(() => expect(viewer.shown).toBe('/pets'))

  act(() => showInText(['info']))
  expect(source.place).toEqual(['info'])
  expect(keys()).toBe('Source')
  // The other conversation starts without a place and without taking the focus, although the text
  // of the same document had both a moment ago.
  await act(async () => rerender(page('writer')))
  expect(source.place).toBeUndefined()
  expect(keys()).not.toBe('Source')
})

test('the document is put away and brought back; the list of endpoints leads to its place in either view', async () => {
  await open('list')
  const press = (name: string) => userEvent.click(screen.getByRole('button', { name }))
  // Chosen outright, so that the steps below do not depend on the view that was in use before.
  await userEvent.click(screen.getByRole('radio', { name: 'Design' }))
  await press('Close preview')
  await press('Open preview')
  expect(screen.queryByRole('button', { name: 'Open preview' })).toBeNull()

  await press('Endpoints')
  await press('Close preview')
  // The preview is closed at this point. Opening an endpoint has to bring it back and then lead
  // the viewer to the operation.
  await press('Open cats')
  await vi.waitFor(() => expect(viewer.shown).toBe('/cats'))
  expect(screen.queryByRole('button', { name: 'Open preview' })).toBeNull()
  await userEvent.click(screen.getByRole('radio', { name: 'YAML' }))
  // Emptied so that the place found below can come only from the next click. In the YAML view that
  // click goes to the text, not to the stage.
  source.place = undefined
  await press('Open cats')
  expect(source.place).toEqual(['paths', '/cats', 'get'])
  fireEvent.change(screen.getByLabelText('Source'), { target: { value: `${text}# More` } })
  expect(useDocumentStore.getState().documents[0]).toMatchObject({ value: `${text}# More`, dirty: true })
  await userEvent.click(screen.getByRole('radio', { name: 'Design' }))
  await press('Endpoints')
  expect(screen.queryByRole('button', { name: 'Open cats' })).toBeNull()
})
