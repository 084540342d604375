// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { MemoryRouter, useLocation } from 'react-router'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { holdEdit } from '../../base/held-edits'
import type { MockOptions, RunningMock } from '../../bridge/services/mock'
import { useDocumentStore } from '../../documents/use-document-store'
import { useVariablesStore } from '../../documents/variables/variables-store'
import { RouterAccess } from '../../platform/navigation'
import { i18nReady } from '../../platform/texts-ready'
import { followDocuments } from './follow-documents'
import MockToolBody from './mock-tool-body'

/** A host with its running mocks, which tells the page of every change. */
const host = vi.hoisted(() => {
  const state = {
    mocks: [] as RunningMock[],
    listeners: new Set<() => void>(),
    /** Why the next start fails. */
    failure: '',
    started: [] as (MockOptions & { text: string })[],
    updated: {} as Record<string, string>,
    /** What each mock was asked. */
    requests: {} as Record<string, string[]>,
    /** A list of the mocks takes that long. */
    listing: Promise.resolve(),
  }
  const mockApi = {
    onChanged: (listener: () => void) => {
      state.listeners.add(listener)
      return () => state.listeners.delete(listener)
    },
    async list() {
      // Copied before the wait: the answer tells what ran when it was asked for, and may be out of
      // date on arrival. The end of the last test builds on this.
      const mocks = [...state.mocks]
      await state.listing
      return { success: true, mocks }
    },
    async requests(id: string, { clear }: { clear?: boolean }) {
      if (clear) state.requests[id] = []
      const record = { timestamp: '2026-01-01', method: 'GET', matchedRoute: '/pets' }
      const requests = (state.requests[id] ?? []).map((path) => {
        // Of the paths used below only /asked/1 gets a problem, which shows whose log is on the
        // page.
        return { ...record, path, problems: path.endsWith('1') ? ['No name.'] : [] }
      })
      return { success: true, requests }
    },
    async start({ text }: { text: string }, options: MockOptions) {
      state.started.push({ ...options, text })
      const { failure } = state
      // A failure counts for one start; the next attempt succeeds.
      state.failure = ''
      if (failure) return { success: false, error: failure }
      // Without a port the number comes from how many run: 4000, then 4001, then 4002. These stay
      // distinct as long as no mock is stopped between two starts.
      const url = `http://127.0.0.1:${options.port ?? 4000 + state.mocks.length}`
      const { documentId = '', documentName = '' } = options
      const routes = ['/pets', '/cats', '/dogs'].map((path) => ({ method: 'GET', path, status: 200 }))
      const lanUrl = url.replace('127.0.0.1', '10.0.0.1')
      const mock = { id: url, url, lanUrl, basePath: '', documentId, documentName, routes, requestCount: 0 }
      state.mocks.push(mock)
      return { success: true, mock }
    },
    async stop(id: string) {
      state.mocks = state.mocks.filter((mock) => mock.id !== id)
      return { success: true }
    },
    async update(id: string, { text }: { text: string }) {
      // followDocuments hands over the document's id here, while stop gets the mock's. So the
      // texts are kept by document, and a later one replaces an earlier one.
      state.updated[id] = text
      return { success: true }
    },
  }
  // vi.hoisted runs this ahead of the imports. That is needed because mock-tool-body.tsx looks for
  // window.mockApi while it is loaded, and would later have no list of mocks to ask for.
  Object.assign(globalThis, { mockApi })
  return state
})

vi.spyOn(Element.prototype, 'clientHeight', 'get').mockReturnValue(600)
/**
 * setup also puts a clipboard of its own into jsdom, which the last test reads.
 */
const user = userEvent.setup()
const press = (name: string) => user.click(screen.getByRole('button', { name }))
const type = (label: string, value: string) =>
  fireEvent.change(screen.getByLabelText(label), { target: { value } })
const all = "{get: {responses: {'200': {description: All}}}}"
/**
 * Texts differ in their title alone, so a title tells which version reached the host. The routes
 * of a mock come from the host above, not from here: /dogs is in none of these paths.
 */
const value = (title: string) =>
  `openapi: 3.1.0\ninfo: {title: ${title}}\npaths: {/pets: ${all}, /cats: ${all}}\n`

let path = ''
function Place() {
  path = useLocation().pathname
  return null
}
/**
 * The page finds autoStart in the state of its history entry. Without isShown only the page goes,
 * while the router and its history stay, as when a user looks at another tool.
 */
const page = (isShown = true) => (
  <MemoryRouter initialEntries={[{ pathname: '/mock', state: { autoStart } }]}>
    <RouterAccess />
    <Place />
    {isShown && <MockToolBody />}
  </MemoryRouter>
)
let autoStart = false

const document = (id: string, name: string) => ({
  ...{ id, name, path: null, hash: null, dirty: false, closed: false },
  value: value(name),
})
/**
 * This host does not announce starts and stops by itself. The page reads the list again after its
 * own actions, and for changes from elsewhere a test calls this.
 */
const tellAll = () =>
  act(async () => {
    for (const tell of host.listeners) tell()
  })
beforeEach(async () => {
  await i18nReady
  host.mocks = []
  useVariablesStore.setState({ servers: [], activeServerId: '' })
  host.started = []
  autoStart = false
  useDocumentStore.setState({
    documents: [document('shop', 'Shop'), document('bank', 'Bank')],
    activeId: 'shop',
    ready: true,
  })
})
afterEach(cleanup)

test('a mock that could not start keeps what was typed for it, and runs the second time until it is stopped', async () => {
  render(page())
  type('Port', '4321')
  await user.click(await screen.findByText(/^Simulate/))
  type('Status code for GET /pets', '503')
  // Half a text has no routes, and will have them again.
  const { update } = useDocumentStore.getState()
  act(() => update('shop', 'paths: ['))
  await waitFor(() => expect(screen.queryByText(/^Simulate/)).toBeNull())
  act(() => update('shop', value('Shop')))
  await screen.findByText(/^Simulate/)
  host.failure = 'Port 4321 is taken.'
  await press('Start mock')
  await screen.findByText('Port 4321 is taken.')
  type('Port', '4322')
  await press('Start mock')
  await screen.findByText('http://127.0.0.1:4322', { selector: 'bdi' })
  expect(screen.queryByText('Port 4321 is taken.')).toBeNull()
  // The 503 was typed before the text broke, and survived both that and the failed start.
  expect(host.started.at(-1)).toMatchObject({ port: 4322, overrides: { 'GET /pets': { status: 503 } } })

  // Another window has started one, too.
  host.mocks.push({ ...host.mocks[0]!, id: 'other', url: 'http://127.0.0.1:5000' })
  await tellAll()
  await screen.findByText('http://127.0.0.1:5000', { selector: 'bdi' })
  // The first button belongs to the mock on 4322, as the other was added behind it.
  await user.click(screen.getAllByRole('button', { name: 'Stop' })[0]!)
  await waitFor(() => expect(screen.getAllByRole('button', { name: 'Stop' })).toHaveLength(1))
  expect(host.mocks.map(({ id }) => id)).toEqual(['other'])
})

test('running mocks answer what their documents say, whichever of them changes', async () => {
  render(page())
  const { select, update } = useDocumentStore.getState()
  // These letters are still in the editor.
  const release = holdEdit(() => {
    release()
    update('shop', value('Typed'))
  })
  await press('Start mock')
  // Typed, and not Shop: the held edit has to reach the store before the text is taken from it.
  await waitFor(() => expect(host.started).toMatchObject([{ documentId: 'shop', text: value('Typed') }]))
  await act(() => select('bank'))
  await press('Start mock')
  await waitFor(() => expect(host.started.at(-1)).toMatchObject({ documentId: 'bank' }))

  followDocuments()
  // Each change comes within the pause of 150 ms and puts off the one before, so C is what shop
  // ends with. Bank waits on a timer of its own, or its D would cancel C.
  for (const title of ['A', 'B', 'C']) act(() => update('shop', value(title)))
  act(() => update('bank', value('D')))
  await waitFor(() => expect(host.updated).toEqual({ shop: value('C'), bank: value('D') }))
})

test('a mock that a conversation asked for starts once, and is tested with its own document', async () => {
  autoStart = true
  const { rerender } = render(page())
  await screen.findByRole('button', { name: 'Stop' })
  // Taking the page away loses its ref, so that cannot hold back a second start. It is the history
  // entry, emptied of its state at the first, that does.
  rerender(page(false))
  rerender(page())
  await screen.findByRole('button', { name: 'Stop' })
  expect(host.started).toHaveLength(1)

  await act(() => useDocumentStore.getState().select('bank'))
  // One whose file is gone can't be tested, and least of all with the document in front.
  const stored = { listDocuments: () => {}, selectDocument: async () => ({ success: true }) }
  // Makes shop look as if its text were not in memory, while its mock goes on running.
  const unread = (error?: string) =>
    useDocumentStore.setState(({ documents }) => ({
      error: null,
      documents: documents.map((each) => (each.id === 'shop' ? { ...each, loaded: false, error } : each)),
    }))
  vi.stubGlobal('workspaceApi', {
    ...stored,
    loadDocument: async () => ({ success: false, error: 'The file is gone.' }),
  })
  unread()
  await user.click(screen.getAllByRole('button', { name: 'Open in Test' })[0]!)
  await waitFor(() => expect(useDocumentStore.getState().error).toMatch('The file is gone.'))
  // Neither the page nor the document in front may have changed, else bank would be tested against
  // shop's mock.
  expect([path, useDocumentStore.getState().activeId]).toEqual(['/mock', 'bank'])

  // It takes a moment to be read again.
  let read = () => {}
  const loaded = new Promise<void>((done) => {
    // Kept for later, so that the test decides when the document has been read.
    read = done
  })
  vi.stubGlobal('workspaceApi', {
    ...stored,
    loadDocument: () => loaded.then(() => ({ success: true, document: document('shop', 'Shop') })),
  })
  unread()
  // Emptied so that the choice found at the end can only come from this click.
  useVariablesStore.setState({ activeServerId: '' })
  await user.click(screen.getAllByRole('button', { name: 'Open in Test' })[0]!)
  // Still here, because the way to the test page waits for the document.
  expect(path).toBe('/mock')
  read()
  await waitFor(() => expect(path).toBe('/test'))
  expect(useDocumentStore.getState().activeId).toBe('shop')
  // Its requests go to the mock, and not to the true server.
  expect(useVariablesStore.getState().activeServerId).toBe('mock:shop')
})

test('what a conversation has started is told for as long as it runs', async () => {
  autoStart = true
  render(page())
  const notice = /^Mock server started from the AI chat/
  await screen.findByText(notice)
  await press('Stop')
  // The notice hangs on its mock being in the list, which is read again after a stop.
  await waitFor(() => expect(screen.queryByText(notice)).toBeNull())
})

test('of several mocks each button means its own, and requests stay with the server that was chosen', async () => {
  render(page())
  await screen.findByText(/^Simulate/)
  type('Port', '')
  type('Base path', '/v2')
  type('Latency (ms)', '20000')
  const form = screen.getByLabelText('Port').closest('form')!
  fireEvent.submit(form)
  // The field's label says Latency too, so the search is kept to the danger notice.
  await screen.findByText(/Latency/, { selector: '[data-variant="danger"] *' })
  type('Latency (ms)', '250')
  await user.click(screen.getByText(/^Simulate/))
  type('Response body for GET /pets', '[ ]')
  type('Status code for GET /cats', '404')
  fireEvent.submit(form)
  // One entry exactly, so the start with 20000 ms was refused before it reached the host. '[ ]'
  // arrives as '[]', since JSON is written anew.
  await waitFor(() =>
    expect(host.started).toMatchObject([
      {
        basePath: '/v2',
        latencyMs: 250,
        overrides: { 'GET /pets': { body: '[]' }, 'GET /cats': { status: 404 } },
      },
    ]),
  )
  const [first, second, third] = [4000, 4001, 4002].map((port) => `http://127.0.0.1:${port}`) as [
    string,
    ...string[],
  ]
  // Each path carries the number of its mock, so what the log shows tells which one is selected.
  for (const [at, url] of [first, second, third].entries()) host.requests[url!] = [`/asked/${at}`]
  const { activeServerId } = useVariablesStore.getState()
  expect(activeServerId).toBe('mock:shop')
  for (const url of [second, third]) {
    await press('Start mock')
    await screen.findByText(`/asked/${[first, second, third].indexOf(url!)}`)
  }
  expect(useVariablesStore.getState().activeServerId).toBe(activeServerId)

  const row = (url?: string) => within(screen.getByText(url!, { selector: 'strong bdi' }).closest('li')!)
  fireEvent.click(row(second).getByText('Add to environment'))
  // The third is absent: starting it added no environment, and only the second was added by hand.
  expect(useVariablesStore.getState().servers.map(({ url }) => url)).toEqual([first, second])
  fireEvent.click(row(second).getByTitle(`Show routes of ${second}`))
  await screen.findByText('/asked/1')
  screen.getByText('No name.')
  for (const [name, address] of [
    ['Copy local URL', second],
    ['Copy network URL', second!.replace('127.0.0.1', '10.0.0.1')],
  ] as const) {
    fireEvent.click(row(second).getAllByTitle(name)[0]!)
    expect(await navigator.clipboard.readText()).toBe(address)
  }
  const dogs = screen.getByText('/dogs').closest('.kr-mock-route') as HTMLElement
  fireEvent.click(within(dogs).getByLabelText('Copy local URL'))
  expect(await navigator.clipboard.readText()).toBe(`${second}/dogs`)
  await press('Clear')
  await screen.findByText('No requests recorded yet.')
  // Only the log of the second, the selected one, was cleared.
  expect(Object.values(host.requests).flat()).toEqual(['/asked/0', '/asked/2'])

  // While the list is on its way, one of them ends.
  let answer = () => {}
  // Every list asked for from here on waits until answer is called. One asked for now still holds
  // all three mocks.
  host.listing = new Promise((done) => (answer = done))
  await tellAll()
  host.mocks.shift()
  // Told again while that list is under way. The older answer names the first mock, which must not
  // come back with it.
  await tellAll()
  answer()
  await waitFor(() => expect(screen.queryByText(first, { selector: 'strong bdi' })).toBeNull())
  fireEvent.click(row(third).getByText('Stop'))
  await waitFor(() => expect(host.mocks.map(({ url }) => url)).toEqual([second]))
})
