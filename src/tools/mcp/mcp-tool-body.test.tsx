// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { MemoryRouter } from 'react-router'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { DevMcpHttpStatus, HttpStartOptions } from '../../bridge/services/dev-mcp'
import { useDocumentStore } from '../../documents/use-document-store'
import { i18nReady } from '../../platform/texts-ready'
import McpToolBody from './mcp-tool-body'

/**
 * What the agent's configuration holds: url and token after connecting over HTTP, baseUrl after
 * connecting over stdio.
 */
interface Entry {
  specPath: string
  baseUrl?: string
  url?: string
  token?: string
}

/** A host with the server for agents, and one agent whose configuration may name it. */
const host = vi.hoisted(() => {
  const state = {
    status: { running: false } as DevMcpHttpStatus,
    started: [] as HttpStartOptions[],
    entry: undefined as Entry | undefined,
    /** What the next look at the agents waits for. */
    looking: undefined as Promise<void> | undefined,
    /** Why the next test fails. */
    failure: '',
  }
  // Start, stop and status answer in one shape, built at the time of the call from the present
  // status.
  const show = () => ({ success: true, status: state.status })
  const devmcpApi = {
    async targets({ specPath }: { specPath: string }) {
      const { entry, status } = state
      // An entry with a url serves whatever the server serves now, and nothing once it is stopped,
      // which gives the empty string. An entry over stdio names its document itself.
      const served = entry?.url ? (status.specPath ?? '') : entry?.specPath
      const agent = { id: 'cursor', label: 'Cursor', path: '~/.cursor/mcp.json', scope: 'user' }
      // With no entry this stays undefined and spreads nothing below. After connecting shop and
      // asking for bank, configured is false and serves is the path of shop.
      const isOther = entry && served !== specPath
      const target = { ...agent, configured: served === specPath, ...(isOther && { serves: served }) }
      // Takes the promise and clears it before waiting, so it holds up one call only and later
      // calls answer at once. The target above is already settled by then, so the delayed answer
      // tells of the earlier state.
      const { looking } = state
      state.looking = undefined
      await looking
      return { success: true, targets: [target] }
    },
    // Drops the agent's name and keeps the rest, which lets the tests compare the entry with
    // exactly what Editors sent.
    async set({ target: _, ...entry }: Entry & { target: string }) {
      state.entry = entry
      return { success: true }
    },
    async remove() {
      state.entry = undefined
      return { success: true }
    },
    snippets: async (server: object) => ({
      success: true,
      snippets: { 'claude-code-cli': `claude mcp add ${JSON.stringify(server)}`, codex: 'For Codex' },
    }),
    async check() {
      // The failure is used up by one call: the first check reports it, the next one finds the two
      // tools.
      const { failure } = state
      state.failure = ''
      const names = { tool_one: 'Send a request', tool_two: 'What there is' }
      const toolDetails = Object.entries(names).map(([name, title]) => {
        return { name, title, description: `${name} in detail`, inputSchema: { properties: { path: {} } } }
      })
      return failure ? { success: false, error: failure } : { success: true, toolDetails }
    },
    async httpStart(options: HttpStartOptions) {
      state.started.push(options)
      const url = `http://127.0.0.1:${options.port}/mcp`
      // Spreads the options into the status, so the status carries specPath, which targets reads,
      // and port, which the page shows.
      state.status = { running: true, ...options, url, token: 'a-long-token' }
      return show()
    },
    async httpStop() {
      state.status = { running: false }
      return show()
    },
    httpStatus: async () => show(),
  }
  // The components look for window.devmcpApi, so the fake goes onto the global object. Hoisting
  // puts it there before the imports of this file are evaluated.
  Object.assign(globalThis, { devmcpApi })
  return state
})

// jsdom does no layout and would report a height of 0. A virtual list needs a height to know which
// rows to draw; in 600 both tools of 72 fit.
vi.spyOn(Element.prototype, 'clientHeight', 'get').mockReturnValue(600)
const user = userEvent.setup()
/**
 * Waits for the button to appear, so a press may directly follow a step whose answer is still
 * coming. The name must match in full: 'Copy' does not find 'Copy server URL'.
 */
const press = async (name: string) => user.click(await screen.findByRole('button', { name }))
const field = (label: string) => screen.getByLabelText<HTMLInputElement>(label)
/**
 * Sets the whole value in one change event instead of key by key, so the result can be looked at
 * right after it.
 */
const type = (label: string, value: string) => fireEvent.change(field(label), { target: { value } })
const address = 'Local base URL (optional)'

beforeEach(async () => {
  await i18nReady
  // The rest of the host's state lives on between tests: started keeps growing, so the last test
  // looks at its final item. Each test that starts the server also stops it.
  host.entry = undefined
  // Saved and not closed, which the page demands of a document it offers. Each has a server
  // address of its own, so the tests can tell whose address is shown.
  const document = (id: string) => ({
    id,
    name: id,
    path: `/apis/${id}.yaml`,
    hash: null,
    dirty: false,
    closed: false,
    value: `openapi: 3.1.0\ninfo: {title: ${id}}\nservers: [{url: 'http://${id}.test'}]\npaths: {}\n`,
  })
  useDocumentStore.setState({
    documents: [document('shop'), document('bank')],
    activeId: 'shop',
    ready: true,
  })
  render(
    <MemoryRouter>
      <McpToolBody />
    </MemoryRouter>,
  )
})
afterEach(cleanup)

test('an agent gets the document that is shown, with the address typed for that one', async () => {
  // The address field is filled once the document has been read, so this has to wait.
  await waitFor(() => expect(field(address).value).toBe('http://shop.test'))
  type(address, 'http://localhost:8080')
  await press('Connect: Cursor')
  await screen.findByRole('button', { name: 'Disconnect: Cursor' })
  // Compares exactly: over stdio the entry holds the path and the typed address, with no url or
  // token.
  expect(host.entry).toEqual({ specPath: '/apis/shop.yaml', baseUrl: 'http://localhost:8080' })
  await screen.findByText(/claude mcp add .*shop\.yaml.*localhost:8080/)

  await press('shop')
  await user.click(await screen.findByRole('menuitemradio', { name: 'bank' }))
  await screen.findByText(/claude mcp add .*bank\.yaml.*bank\.test/)
  // The address typed for shop must not spill over, as the form is kept per document.
  expect(field(address).value).toBe('http://bank.test')
  await screen.findByText('Serves shop.yaml')
  // The agent already has an entry, yet the button says Connect, because that entry serves another
  // document. Pressing it replaces the entry.
  await press('Connect: Cursor')
  await waitFor(() => expect(host.entry?.specPath).toBe('/apis/bank.yaml'))

  await press('bank')
  await user.click(await screen.findByRole('menuitemradio', { name: 'shop' }))
  // Coming back shows the typed address again and not the one from the document.
  await waitFor(() => expect(field(address).value).toBe('http://localhost:8080'))
})

test('an agent that comes over HTTP gets address and token, and no entry outlives the server unnoticed', async () => {
  await user.click(screen.getByText('Streamable HTTP'))
  // One step of the check is the upper bound: 70000 lies above 65535, so the card must complain
  // before the host hears of it, as the empty list of starts below proves.
  type('Preferred mock port (optional)', '70000')
  await press('Start server')
  await screen.findByText('Enter a valid mock port (1-65535) or leave it empty.')
  expect(host.started).toEqual([])
  type('Preferred mock port (optional)', '4010')
  await press('Start server')
  await press('Connect: Cursor')
  await screen.findByRole('button', { name: 'Disconnect: Cursor' })
  // The untouched port '3333' and the typed '4010' arrive as numbers.
  expect(host.started).toMatchObject([{ specPath: '/apis/shop.yaml', port: 3333, mockPort: 4010 }])
  expect(host.entry).toMatchObject({ url: 'http://127.0.0.1:3333/mcp', token: 'a-long-token' })

  // Whoever looks over one's shoulder can't use it.
  screen.getByText('Bearer a-long-tok…')
  const copied = async (button: string) => {
    await press(button)
    return navigator.clipboard.readText()
  }
  expect(await copied('Copy server URL')).toBe('http://127.0.0.1:3333/mcp')
  expect(await copied('Copy bearer token')).toBe('a-long-token')
  expect(await copied('Copy')).toMatch(/^claude mcp add .*3333.*a-long-token/)
  // The host has sent the texts of both agents already, so the change takes effect at once.
  fireEvent.change(screen.getByRole('combobox', { name: 'Manual setup' }), { target: { value: 'codex' } })
  // The button still bears the name it took after the copy before, so the press has to look for
  // 'Copied'.
  expect(await copied('Copied')).toBe('For Codex')

  await press('Stop server')
  await screen.findByRole('button', { name: 'Start server' })
  // Another look at the document finds the entry without its server.
  act(() => useDocumentStore.setState({ activeId: 'bank' }))
  // The stopped server has no specPath, so the url entry serves the empty string. That case shows
  // this text and offers Disconnect even though the entry is not configured for bank.
  await screen.findByText('The server that it connects to is not running. Start it above.')
  await press('Disconnect: Cursor')
  await screen.findByRole('button', { name: 'Connect: Cursor' })
  expect(host.entry).toBeUndefined()
})

test('what was tried and typed counts for one address of one document', async () => {
  host.failure = 'Nobody answers there.'
  await press('Test connection')
  await screen.findByText('Nobody answers there.')
  await press('Test connection')
  await screen.findByText('2 tools available')
  await user.click(screen.getByText('View tools'))
  // The leading space and the capitals must not matter: it is searched as 'what there' and fits
  // the title 'What there is' of tool_two.
  type('Search tools by name or purpose', ' WHAT there')
  expect(screen.queryByText('tool_one')).toBeNull()
  fireEvent.click(screen.getByText('tool_two'))
  // The same text also stands in the row's summary, inside a span. The selector picks the
  // paragraph of the opened details.
  screen.getByText('tool_two in detail', { selector: 'p' })
  fireEvent.click(screen.getByLabelText('Clear search'))
  screen.getByText('tool_one')

  type(address, 'http://localhost:9090')
  // The new address changes the key of CheckServer, which is mounted anew without its result.
  expect(screen.queryByText('2 tools available')).toBeNull()
  await user.click(screen.getByText('Streamable HTTP'))
  type('HTTP port', '3444')
  // Address and ports share one kept form, so an edit of the port must carry the address along.
  expect(field(address).value).toBe('http://localhost:9090')
  await press('Start server')
  await screen.findByText('http://127.0.0.1:3444/mcp', { selector: 'code' })
  expect(host.started.at(-1)).toMatchObject({ port: 3444, baseUrl: 'http://localhost:9090' })

  // The agents of one document are told while another is shown.
  let answer = () => {}
  await press('Connect: Cursor')
  await screen.findByRole('button', { name: 'Disconnect: Cursor' })
  act(() => useDocumentStore.setState({ activeId: 'bank' }))
  await screen.findByText('Serves shop.yaml')
  // Holds back the next look, which is the one for shop. The look for bank that follows finds no
  // promise and answers first.
  host.looking = new Promise((done) => (answer = done))
  act(() => useDocumentStore.setState({ activeId: 'shop' }))
  act(() => useDocumentStore.setState({ activeId: 'bank' }))
  await screen.findByText('Serves shop.yaml')
  // Now the late answer for shop arrives. It calls the agent configured and has no serves, so if
  // it were taken the line checked below would vanish.
  await act(async () => answer())
  screen.getByText('Serves shop.yaml')

  // With no document left the page would show its empty state, but a running server keeps the
  // controls there, so it can still be stopped.
  act(() => useDocumentStore.setState({ documents: [], activeId: null }))
  await press('Stop server')
  await waitFor(() => expect(host.status.running).toBe(false))
})
