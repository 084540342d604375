// @vitest-environment jsdom
import { act, cleanup, fireEvent, screen, waitFor, within } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { expect, test, vi } from 'vitest'
import { appToaster } from '../../ui-kit/app-toaster'
import {
  answer,
  ask,
  choose,
  discover,
  host,
  open,
  openTab,
  press,
  saved,
  selectProto,
  type,
  user,
} from '../workbench/test/open-operation'

// Vitest hoists this call above the imports, so the workbench gets this loader from the start. It
// answers with a fixed card and needs no network.
vi.mock('../../tools/a2a/load-agent-card', () => ({
  loadAgentCard: async () => ({ name: 'Pet agent', skills: [], supportedInterfaces: [] }),
}))

/**
 * Limits a search to one tab panel, since other panes can hold controls of the same kind.
 */
const pane = (name: RegExp) => within(screen.getByRole('tabpanel', { name }))
/**
 * The last call of `ask` whose first argument is an object, as JSON text. Calls with other
 * arguments are skipped, and text lets a test look for a value wherever it stands in the order.
 */
const sent = () => JSON.stringify(ask.mock.calls.findLast(([order]) => typeof order === 'object'))

test('the methods of a gRPC service are asked of the server or read from files, as its user chooses', async () => {
  vi.stubGlobal('workspaceApi', { getPathForFile: () => '' })
  // A function, so each use reads the latest discovery request and not the one known at this
  // point.
  const asked = () => discover.mock.lastCall![0] as { reflection?: boolean; protoPaths?: string[] }
  const way = async (name: string) => user.click(screen.getByText(name, { exact: true }))
  const store = open('/say', 'post')
  // Kept from before any change; the end of the test compares the config with it.
  const { protocolConfig } = store.getState()
  host.discovery = { services: [{ name: 'shop.Pets', methods: [{ name: 'List', kind: 'unary' }] }] }
  await openTab('Service definition')
  // Only the next discovery fails; later calls go back to the mock's usual answer.
  discover.mockResolvedValueOnce({ success: false, error: 'Nobody answers.' } as never)
  await press('Discover methods')
  // The selector accepts only text inside the discovery panel, so the same words in a notice
  // elsewhere do not count. `queryByText` gives null when nothing matches, which the check after
  // closing needs.
  const problem = () => screen.queryByText('Nobody answers.', { selector: '.kr-discovery *' })
  await waitFor(() => expect(problem()).not.toBeNull())
  await press('Got it')
  expect(problem()).toBeNull()

  await way('Proto files')
  selectProto.mockResolvedValueOnce({
    success: true,
    protoPaths: ['/a.proto', '/b.proto'],
    includeDirs: ['/'],
  })
  await press('Import .proto files')
  await screen.findByText(/^1 service available/)
  expect(selectProto).toHaveBeenLastCalledWith(false, 'Select proto files')
  expect(asked()).toMatchObject({ reflection: false, protoPaths: ['/a.proto', '/b.proto'] })
  screen.getByText('2 imported files')
  // A cancelled dialog is a success without paths. The two paths imported before must stay, hence
  // the length of 2 below.
  selectProto.mockResolvedValueOnce({ success: true, canceled: true })
  await press('Import directory')
  expect(selectProto).toHaveBeenLastCalledWith(true, 'Select proto directory')
  expect(store.getState().protocolConfig.protoPaths).toHaveLength(2)

  // What was read from files says nothing of what the server has.
  await way('Server reflection')
  expect(screen.queryByText(/^1 service available/)).toBeNull()
  await press('Discover methods')
  // The request goes out asynchronously; until then the last call is still the one made for the
  // proto files.
  await waitFor(() => expect(asked().reflection).toBe(true))
  await openTab('Settings')
  fireEvent.click(screen.getByRole('switch', { name: 'TLS' }))
  // After the round trip through files and back, the original settings must hold again, with TLS
  // as the only difference. `toMatchObject` tolerates additional keys.
  expect(store.getState().protocolConfig).toMatchObject({ ...protocolConfig, tls: true })
  const tls = screen.getByRole('switch', { name: 'TLS' })
  expect(tls).toMatchObject({ checked: true, disabled: false })

  // What a stream was opened with stays as long as it is open.
  await act(async () => store.setState({ connected: true }))
  // This is the element found before connecting, so the check also needs the switch to stay
  // mounted.
  expect(tls).toHaveProperty('disabled', true)
  await openTab('Service definition')
  const definition = screen.getByRole('region', { name: 'gRPC service definition' })
  const controls = definition.querySelectorAll<HTMLInputElement>('button, input')
  expect([...controls].filter(({ disabled }) => !disabled)).toEqual([])
  // With no controls at all the check above would pass too, because an empty list has no enabled
  // ones.
  expect(controls.length).toBeGreaterThan(2)
})

test('of what an MCP server offers each kind is called in its own way, and a choice can be taken back', async () => {
  const resources = ['one', 'two'].map((name) => ({ kind: 'resource', name, uri: `file:///${name}` }))
  host.discovery = {
    capabilities: [{ kind: 'tool', name: 'find' }, ...resources, { kind: 'prompt', name: 'greet' }],
  }
  const store = open('/tools', 'post')
  // The body before any choice, for the last check: undo must not lead back to it.
  const { body } = store.getState()
  const request = () => JSON.parse(store.getState().body)
  await press('Discover capabilities')
  await user.click(await screen.findByText('Resources 2'))
  await press('two')
  expect(request()).toEqual({ method: 'resources/read', params: { uri: 'file:///two' } })
  await user.click(screen.getByText('Prompts 1'))
  await press('greet')
  expect(request()).toEqual({ method: 'prompts/get', params: { name: 'greet', arguments: {} } })
  // Takes back the prompt, so the request reads resource `two` again. The second undo below
  // changes nothing, because just one step is kept.
  await user.keyboard('{Control>}z{/Control}')
  expect(request().params).toEqual({ uri: 'file:///two' })
  await user.keyboard('{Control>}z{/Control}')
  expect(request().params, 'only the last one').toEqual({ uri: 'file:///two' })
  expect(body).not.toBe(store.getState().body)
})

test('what stands in each pane of a request goes out with it', async () => {
  open('/add', 'post')
  // Fills the last text box of a pane in one change event. Typing through user-event would read
  // the braces of the JSON as key names.
  const write = (name: RegExp, text: string) =>
    fireEvent.change(pane(name).getAllByRole('textbox').at(-1)!, { target: { value: text } })
  await openTab(/^Body/)
  write(/^Body/, '{"name": "Tom"}')
  await openTab(/^Scripts/)
  write(/^Scripts/, 'before()')
  await openTab(/^After response/)
  write(/^Scripts/, 'after()')
  // Leaves the other script selected, so the final check passes only if the Scripts button of the
  // assertions brings After response to the front.
  await openTab(/^Before request/)
  await openTab(/^Settings/)
  fireEvent.click(screen.getByRole('switch', { name: 'Disable Cookie storage' }))
  // Has to be set before Send is pressed, since that press uses up the answer.
  ask.mockResolvedValueOnce(answer(200, 'added'))
  await press('Send')
  await screen.findByText('added')
  // Body and both scripts must be in the same order, although their panes are no longer the open
  // one.
  for (const part of ['Tom', 'before()', 'after()']) expect(sent()).toContain(part)
  await openTab(/Assertions/)
  await press('Scripts')
  expect(screen.getByRole('tab', { name: /^After response/ }).ariaSelected).toBe('true')

  await choose('Copy request ID: addPet')
  expect(await navigator.clipboard.readText()).toBe('addPet')
})

test('a file goes out as it is, until another takes its place; a server that wants a certificate gets one', async () => {
  vi.stubGlobal('appSettingsApi', {})
  const store = open('/photo', 'put')
  await openTab(/^Body/)
  const choosePhoto = (name: string) =>
    user.upload(screen.getByLabelText('Choose file', { selector: 'input' }), new File(['x'], name))
  // Read afresh at each call; the `?.` allows for an entry that has a type but no file.
  const chosen = () => Object.values(store.getState().bodyFiles ?? {}).map((file) => file?.name)
  await choosePhoto('a.png')
  await waitFor(() => expect(chosen()).toEqual(['a.png']))
  await choosePhoto('b.png')
  await waitFor(() => expect(chosen()).toEqual(['b.png']))
  // The button that bears the file's name takes the file away. Its key may remain without a value,
  // which is why the next check filters.
  await press(/b\.png$/)
  expect(chosen().filter(Boolean)).toEqual([])
  screen.getByText('No file selected')

  const asks = screen.getByRole('region', { name: 'Client certificate' })
  await user.click(within(asks).getByRole('button', { name: 'Open settings' }))
  expect(screen.getByRole('tab', { selected: true, name: /Settings/ })).toBeDefined()
})

test('of two files the one that was chosen last goes out, however long the first one takes', async () => {
  // Holds the function that finishes keeping each file, by file name, so the test decides in which
  // order the files arrive.
  const kept = new Map<string, () => void>()
  const keepFile = ({ name }: { name: string }) =>
    new Promise((resolve) => kept.set(name, () => resolve({ success: true, path: `/kept/${name}` })))
  vi.stubGlobal('shellApi', { seesFilePaths: false, keepFile })
  const store = open('/photo', 'put')
  await openTab(/^Body/)
  const choosePhoto = async (name: string) => {
    await user.upload(screen.getByLabelText('Choose file', { selector: 'input' }), new File(['x'], name))
    // Without this wait, `arrive` could look for a file that has not been handed over yet.
    await waitFor(() => expect(kept.has(name)).toBe(true))
  }
  const paths = () =>
    Object.entries(store.getState().bodyFiles ?? {}).map(([type, { path }]) => `${type} ${path}`)
  const arrive = (name: string) => act(async () => kept.get(name)!())
  await choosePhoto('large.png')
  await choosePhoto('small.png')
  // The file chosen second arrives first. When large.png follows, its late answer must not
  // displace small.png.
  await arrive('small.png')
  await arrive('large.png')
  expect(paths()).toEqual(['image/png /kept/small.png'])

  // It belongs to the format that it was chosen for.
  await choosePhoto('late.png')
  // The body type changes while late.png is still on its way. The file must land under image/png,
  // and no entry for application/pdf may appear.
  act(() => store.setState({ bodyType: 'application/pdf' }))
  await arrive('late.png')
  expect(paths()).toEqual(['image/png /kept/late.png'])
  // Takes the stub away again, so that later tests do not go through `keepFile`.
  vi.stubGlobal('shellApi', undefined)
})

test('a stream is read as text from where its user says that it stands, or event by event', async () => {
  const store = open('/news', 'get')
  // Each event holds a piece of text at `part.text`: "Hel" and "lo". Joined in order they give the
  // "Hello" expected below.
  const events = ['Hel', 'lo'].map((text, at) => ({
    ...{ id: String(at), at, direction: 'in' as const, kind: 'message' },
    data: JSON.stringify({ part: { text } }),
  }))
  act(() => store.setState({ messages: events, state: 'Complete' }))
  await openTab('Preview')
  await user.click(await screen.findByText('Rendered'))
  type('Content JSON path', 'part.text')
  await screen.findByText('Hello')
  expect(store.getState().protocolConfig.contentPath).toBe('part.text')
  await user.click(screen.getByText('Events'))
  // Joining is a matter of display: the store still holds two events, and the list shows both.
  expect(screen.getAllByRole('listitem')).toHaveLength(2)
  await user.click(screen.getByText('Rendered'))
  await press('Clear')
  expect(store.getState().messages).toEqual([])
})

test('an agent gets the message of a template only when its user says so', async () => {
  const store = open('/ask', 'post')
  await user.selectOptions(screen.getByLabelText('Method'), 'GetTask')
  // The id `mine` marks the user's own text, which has to survive everything up to the explicit
  // replacement.
  const typed = '{"method": "GetTask", "params": {"id": "mine"}}'
  act(() => store.setState({ body: typed }))
  await press('Generate request body')
  await press('Cancel')
  expect(screen.queryByRole('region', { name: 'Request body preview' })).toBeNull()
  await press('Generate request body')
  // Generating opens a preview and writes nothing; even the second time the body is still what was
  // typed.
  expect(store.getState().body).toBe(typed)
  await press('Replace request body')
  expect(JSON.parse(store.getState().body)).toMatchObject({ jsonrpc: '2.0', method: 'GetTask' })
  await screen.findByText(/^Template applied/)
})

test('the card of an agent goes into the document, or its user hears why not', async () => {
  // The spy records the notices and still lets them through.
  const notices = vi.spyOn(appToaster, 'create')
  open('/ask', 'post')
  type('Agent Card URL', 'https://agent.test/card')
  await press('Fetch public Agent Card')
  await screen.findByRole('heading', { name: 'Pet agent' })
  // Fails one save only, so the same button can succeed on the second press.
  saved.mockRejectedValueOnce(new Error('The disk is full.'))
  await press('Save card in specification')
  await waitFor(() =>
    expect(notices.mock.lastCall?.[0]).toMatchObject({ type: 'error', description: 'The disk is full.' }),
  )
  await press('Save card in specification')
  await waitFor(() => expect(saved.mock.lastCall?.[0]).toHaveProperty('x-a2a.agentCard.name', 'Pet agent'))
})

test('who has to sign in does so beside the request, or is led to where that is set up', async () => {
  const store = open('/door', 'get')
  const user = userEvent.setup()
  await user.type(screen.getByLabelText('Username'), 'ann')
  await user.type(screen.getByLabelText('Password'), 'hunter2')
  // The fields write straight into the request's own sign-in settings, with no step to confirm
  // them.
  expect(store.getState().auth).toMatchObject({ type: 'basic', username: 'ann', password: 'hunter2' })
  // It stays while somebody types, and no longer.
  screen.getByRole('region', { name: /^Sign-in/ })
  // Clicking elsewhere takes the focus out of the fields; only then may the filled-in region go.
  await user.click(document.body)
  await waitFor(() => expect(screen.queryByRole('region', { name: /^Sign-in/ })).toBeNull())
  // Unmounts the first request; otherwise lookups for the second could find elements of both.
  cleanup()
  open('/bank', 'get')
  await press('Set up sign-in')
  expect(screen.getByRole('tab', { selected: true, name: /Auth/ })).toBeDefined()
})

test('a parameter that goes takes its value along', async () => {
  const store = open('/pets', 'get')
  // The name has to come first, because the value field is labelled with it.
  for (const name of ['page', 'size']) {
    type('Name', name)
    type(`Value for ${name}`, name)
  }
  fireEvent.click(screen.getByLabelText('Select page'))
  await press('Delete')
  const { parameters, values } = store.getState()
  expect(parameters.map(({ name }) => name)).toEqual(['size'])
  // Values are stored apart from the parameters, under the JSON text of location and name.
  // Deleting `page` must therefore remove its key here as well as its row.
  expect(Object.keys(values)).toEqual(['["query","size"]'])
})
