// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { buildSchema, introspectionFromSchema } from 'graphql'
import { MemoryRouter } from 'react-router'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { SessionEvent } from '../../bridge/services/session'
import { documentRecords } from '../../documents/records/document-records'
import { keepNamedRequests } from '../../documents/requests/named-requests'
import { useDocumentStore } from '../../documents/use-document-store'
import type { CodeEditorProps } from '../../editor'
import type { Operation } from '../../openapi/document'
import { i18nReady } from '../../platform/texts-ready'
import type { VariableTextEditorProps } from '../../request/variable-text/variable-text-editor'
import { liveSession } from '../session/session-registry'
import { sessionKeyOf } from '../session/session-target'
import { DebugOperationView } from './debug-operation-view'

vi.mock('../../editor', () => ({ LazyCodeEditor: ({ value }: { value: string }) => <pre>{value}</pre> }))
vi.mock('../../editor/lazy-code-editor', () => ({
  LazyCodeEditor: ({ value, ariaLabel, onChange }: CodeEditorProps) => (
    <textarea aria-label={ariaLabel} value={value} onChange={({ target }) => onChange?.(target.value)} />
  ),
}))
vi.mock('../../request/variable-text/variable-text-editor', () => ({
  VariableTextEditor: ({ value, ariaLabel, className, onChange, onBlur }: VariableTextEditorProps) => (
    <input
      className={className}
      aria-label={ariaLabel}
      value={value}
      onChange={({ target }) => onChange?.(target.value)}
      onBlur={onBlur}
    />
  ),
}))
Element.prototype.scrollIntoView = () => {}
Element.prototype.scrollTo = () => {}
vi.spyOn(Element.prototype, 'clientHeight', 'get').mockReturnValue(600)
vi.spyOn(Element.prototype, 'clientWidth', 'get').mockReturnValue(900)

let tell = (_: SessionEvent) => {}
let sessionId = ''
let seq = 0
const event = (more: Partial<SessionEvent>) =>
  act(async () => tell({ sessionId, seq: ++seq, at: 1, direction: 'in', ...more }))
const ask = vi.fn(async (options: { sessionId: string }): Promise<object> => {
  sessionId = options.sessionId ?? sessionId
  return { success: true, sessionId, events: [] }
})
const discover = vi.fn(async () => ({ success: true, discovery }))
let discovery = {}
beforeEach(async () => {
  await i18nReady
  await documentRecords.fill('d')
  vi.stubGlobal('protocolApi', { send: ask, discover, getReady: async () => {} })
  const calls = Object.fromEntries(['open', 'send', 'finish', 'close', 'getState'].map((name) => [name, ask]))
  vi.stubGlobal('sessionApi', {
    ...calls,
    onEvent(listener: typeof tell) {
      tell = listener
      return () => {}
    },
  })
})
afterEach(cleanup)

const user = userEvent.setup()

const value = `openapi: 3.1.0
servers: [{url: 'https://a.test'}]
paths:
  /live: {get: {x-websocket: {url: 'ws://a.test/live', messages: [{id: hello, name: Hello, body: hi}, {id: bye, name: Bye, body: bye}]}}}
  /tools: {post: {x-mcp: {endpoint: 'https://a.test/mcp'}}}
  /program: {post: {x-mcp: {endpoint: 'https://a.test/mcp'}}}
  /graphql: {post: {x-protocol: graphql}}
  /say: {post: {x-grpc: {url: 'http://a.test', service: shop.Pets, method: List}}}
  /ask: {post: {x-a2a: {endpoint: 'https://a.test/agent', version: '1.0', method: SendMessage}}}
  /add: {post: {requestBody: {content: {application/json: {example: {name: Rex}}, application/xml: {example: <pet/>}}}}}
  /pets: {get: {summary: List, security: [{token: []}]}}
  /cats: {get: {security: [{token: []}]}}
components: {securitySchemes: {token: {type: http, scheme: bearer}}}
`
const saved = vi.fn(async (_: Operation) => true)
const press = (name: string) => user.click(screen.getByRole('button', { name }))
const choose = async (item: string) => {
  await press('More actions')
  await user.click(await screen.findByRole('menuitem', { name: item }))
}
async function open(path: string, method: string) {
  const document = { id: 'd', name: 'Shop', value, path: null, hash: null, dirty: false, closed: false }
  useDocumentStore.setState({ documents: [document], activeId: 'd', ready: true })
  render(
    <MemoryRouter>
      <DebugOperationView
        target={{ documentId: 'd', path, method }}
        onEdit={() => {}}
        onSave={saved}
        onPromoteScratch={() => {}}
      />
    </MemoryRouter>,
  )
}

test('a connection shows what comes, the reply to each message apart; what is read stays when more comes', async () => {
  await open('/live', 'get')
  await press('Connect')
  await screen.findByText(/^Connected · 0/)
  await event({ kind: 'text', data: 'news' })
  await press('Send message')
  await event({ kind: 'text', data: 'hello back' })
  await event({ kind: 'text', data: 'more news' })
  await screen.findByText(/^Connected · 3/)
  expect(screen.getByText('hello back').tagName).toBe('PRE')

  await user.click(screen.getByRole('tab', { name: 'Session log' }))
  const log = within(screen.getByRole('region', { name: 'Response' }))
  const read = () => log.getByRole('article').querySelector('pre')!.textContent
  expect(read(), 'the newest').toBe('more news')
  await user.click(log.getByRole('button', { name: /hello back/ }))
  await event({ kind: 'text', data: 'latest' })
  await screen.findByText(/^Connected · 4/)
  expect(read()).toBe('hello back')
  fireEvent.change(log.getByLabelText('Filter messages'), { target: { value: 'news' } })
  expect(log.getAllByRole('listitem')).toHaveLength(2)

  // Another message has no reply yet.
  await press('Bye')
  expect(screen.getByRole('tab', { name: 'Bye · Response' }).ariaDisabled).toBe('true')
  await press('Disconnect')
  await screen.findByText(/^Closed · 4/)
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Send message' }).disabled).toBe(true)
  await press('Clear')
  await waitFor(() => expect(log.queryAllByRole('listitem')).toEqual([]))
  await press('TLS disabled')
  await user.click(await screen.findByRole('button', { name: 'Enable TLS', pressed: false }))
  expect(screen.getByLabelText<HTMLInputElement>('Request URL').value).toBe('wss://a.test/live')
})

test('an address is typed and pasted piece by piece, and a path alone leads back to the own server', async () => {
  await open('/pets', 'get')
  const { store } = liveSession(sessionKeyOf({ documentId: 'd', path: '/pets', method: 'get' }))!
  const field = screen.getByLabelText<HTMLInputElement>('Request URL')
  const type = (value: string) => fireEvent.change(field, { target: { value } })
  const paste = (text: string) => fireEvent.paste(field, { clipboardData: { getData: () => text } })
  type('https://b.test/login?next=')
  expect(paste('https://c.test/home'), 'left to the field').toBe(true)
  expect(store.getState().url).toBe('https://b.test/login?next=')
  fireEvent.blur(field)
  type('/cats')
  fireEvent.blur(field)
  expect(store.getState().url).toBe('https://a.test/cats')
  type('')
  expect(paste('https://c.test/home?page=2')).toBe(false)
  expect(store.getState().url).toContain('https://c.test/home')
})

test('each format of a body has its own text', async () => {
  await open('/add', 'post')
  const { store } = liveSession(sessionKeyOf({ documentId: 'd', path: '/add', method: 'post' }))!
  act(() => store.setState({ body: '{"name": "Tom"}' }))
  await user.click(screen.getByRole('tab', { name: /Body/ }))
  const choose = async (type: string) => {
    await press(`Select format: ${type}`)
    return store.getState().body
  }
  expect(await choose('application/xml')).toBe('<pet/>')
  expect(await choose('application/json')).toBe('{"name": "Tom"}')
})

test('a program on this machine is started with all that was set for it', async () => {
  const policy = { enabled: true, allowCommands: ['pets'], allowEnv: ['HOME', 'TOKEN'], allowCwdRoots: [] }
  vi.stubGlobal('stdioPolicyApi', { get: async () => ({ success: true, ...policy }) })
  await open('/program', 'post')
  await press('Protocol: HTTP')
  await user.click(await screen.findByRole('menuitemradio', { name: 'STDIO' }))
  const type = (label: string, value: string) =>
    fireEvent.change(screen.getByLabelText(label), { target: { value } })
  type('HOME', '/srv')
  type('TOKEN', 's3cret')
  type('Arguments (one per line; do not add shell quotes)', '--all\n--to the end')
  await user.click(screen.getByRole('combobox', { name: 'Command' }))
  await user.click(await screen.findByRole('option', { name: 'pets' }))
  await press('Connect')
  const env = { HOME: '/srv', TOKEN: 's3cret' }
  await waitFor(() =>
    expect(ask).toHaveBeenCalledWith(
      expect.objectContaining({ command: 'pets', args: ['--all', '--to the end'], env }),
    ),
  )
})

test('the message to an agent stays as it was typed when the way to it is changed', async () => {
  await open('/ask', 'post')
  const { store } = liveSession(sessionKeyOf({ documentId: 'd', path: '/ask', method: 'post' }))!
  const typed = store.getState().body.replace(/"text": ".*"/, '"text": "Sell my cat"')
  act(() => store.setState({ body: typed }))
  await user.selectOptions(screen.getByLabelText('Method'), 'SendStreamingMessage')
  expect(store.getState().body).toBe(typed.replace('SendMessage', 'SendStreamingMessage'))
})

test('who is refused signs in where the answer stands, and is let in', async () => {
  const signIn = () => screen.queryByRole('region', { name: /^Sign-in/ })
  await open('/cats', 'get')
  expect(signIn()).not.toBeNull()
  cleanup()
  await open('/pets', 'get')
  const answer = (status: number, body: string) => ({
    success: true,
    result: { response: { status, statusText: '', headers: {}, body, durationMs: 1 } },
  })
  // The first letter is no token yet.
  const early = () => screen.getByLabelText<HTMLInputElement>('Token')
  await user.type(early(), 'old')
  expect(early().value).toBe('old')
  ask.mockResolvedValueOnce(answer(401, 'no'))
  await press('Send')
  await screen.findByText('401', { selector: '.kr-response-status' })
  const bar = screen.getByRole('region', { name: /^Sign-in/ })
  fireEvent.change(within(bar).getByLabelText('Token'), { target: { value: 's3cret' } })
  ask.mockResolvedValueOnce(answer(200, 'all pets'))
  await user.type(within(bar).getByLabelText('Token'), '{Enter}')
  await screen.findByText('all pets')
  await waitFor(() => expect(bar.isConnected).toBe(false))
  expect(JSON.stringify(ask.mock.calls.at(-2))).toContain('s3cret')

  // Nor does the other one ask any more that was open before.
  cleanup()
  await open('/cats', 'get')
  expect(signIn()).toBeNull()
})

test('a request is sent once, however long Enter is held and however fast somebody clicks', async () => {
  await open('/pets', 'get')
  ask.mockClear()
  await user.dblClick(screen.getByRole('button', { name: 'Send' }))
  await waitFor(() =>
    expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Send' }).disabled).toBe(false),
  )
  expect(ask.mock.calls.filter(([asked]) => typeof asked === 'object')).toHaveLength(1)
  const isPressed = (repeat: boolean) =>
    fireEvent.keyDown(screen.getByRole('button', { name: 'Send' }), { key: 'Enter', repeat })
  expect([isPressed(false), isPressed(true)]).toEqual([true, false])
})

test('what is typed for one tool is there again after another was tried, and each is called as it stands', async () => {
  discovery = { capabilities: ['find', 'buy'].map((name) => ({ kind: 'tool', name })) }
  await open('/tools', 'post')
  await press('Discover capabilities')
  await user.click(await screen.findByRole('button', { name: 'find' }))
  const body = () => screen.getByLabelText<HTMLTextAreaElement>('JSON-RPC request')
  const typed = body().value.replace('{}', '{"name":"Rex"}')
  fireEvent.change(body(), { target: { value: typed } })
  await press('buy')
  expect(body().value).toContain('"buy"')
  await press('find')
  expect(body().value).toBe(typed)

  await press('Connect')
  await waitFor(() =>
    expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Send request' }).disabled).toBe(false),
  )
  await press('Send request')
  const params = { name: 'find', arguments: { name: 'Rex' } }
  await waitFor(() => expect(ask).toHaveBeenLastCalledWith(sessionId, expect.objectContaining({ params })))
})

test('a gRPC method is chosen among those of the server, which are asked for again after a failure', async () => {
  discover.mockResolvedValueOnce({ success: false, error: 'Nobody answers.' } as never)
  discovery = {
    services: [
      {
        name: 'shop.Pets',
        methods: [
          { name: 'List', kind: 'unary' },
          { name: 'Watch', kind: 'server_streaming' },
        ],
      },
    ],
  }
  await open('/say', 'post')
  await press('gRPC method: List')
  await user.click(await screen.findByRole('menuitem', { name: /reflection/i }))
  await waitFor(() => expect(screen.getByRole('menuitem', { name: /reflection/i }).ariaDisabled).toBeNull())
  await user.click(screen.getByRole('menuitem', { name: /reflection/i }))
  await user.click(await screen.findByRole('menuitem', { name: /Watch/ }))
  await press('TLS disabled')
  await user.click(await screen.findByRole('button', { name: 'Enable TLS', pressed: false }))
  await user.click(await screen.findByRole('button', { name: 'Disable TLS', pressed: true }))
  expect(screen.getByLabelText<HTMLInputElement>('Request URL').value).toMatch(/^http:/)
  await user.keyboard('{Escape}')
  await press('Stream')
  await waitFor(() =>
    expect(ask).toHaveBeenCalledWith(expect.objectContaining({ service: 'shop.Pets', method: 'Watch' })),
  )
})

test('a query is put together from the schema, sent, cleared and brought back', async () => {
  const schema = buildSchema(`
    type Query { user(id: ID!): User }
    type User { name: String posts(first: Int): [Post!]! }
    type Post { title: String }
  `)
  discovery = { introspection: { raw: introspectionFromSchema(schema).__schema } }
  await open('/graphql', 'post')
  const tick = async (name: string) => user.click(await screen.findByRole('checkbox', { name }))
  const query = () => document.querySelector('[data-pane="Protocol"] pre')!.textContent.replace(/\s+/g, ' ')
  await press('Fetch query schema')
  await tick('user')
  await tick('name')
  await tick('posts')
  await tick('title')
  fireEvent.change(screen.getByLabelText('id'), { target: { value: '42' } })
  await waitFor(() => expect(query()).toMatch(/user\(id: \$\w+\) { name posts { title } }/))

  await press('Send')
  const { body } = await vi.waitFor(() => {
    const call = ask.mock.calls.find(([asked]) => JSON.stringify(asked).includes('posts'))
    return { body: JSON.stringify(call) }
  })
  expect(body).toContain('42')
  await press('Clear structure')
  expect(query()).not.toContain('user')
  await press('Undo')
  expect(query()).toContain('posts { title }')
  await tick('name')
  expect(query()).toMatch(/{ posts { title } }/)
})

test('a request that is handed on says nothing of its secrets, unless its user wants that', async () => {
  await open('/pets', 'get')
  const { store } = liveSession(sessionKeyOf({ documentId: 'd', path: '/pets', method: 'get' }))!
  act(() => {
    store.getState().setUrl('https://a.test/pets')
    store.getState().setAuth({ type: 'bearer', token: 'k-7Q2xv9Lm' })
    store.setState({ summary: 'List as k-7Q2xv9Lm' })
  })
  await choose('Copy for LLM')
  await waitFor(async () => expect(await navigator.clipboard.readText()).toContain('/pets'))
  expect(await navigator.clipboard.readText()).not.toContain('k-7Q2xv9Lm')

  await choose('Client code')
  const dialog = within(await screen.findByRole('dialog'))
  const copied = async (name = 'Copied') => {
    await user.click(await dialog.findByRole('button', { name }))
    return navigator.clipboard.readText()
  }
  expect(await copied('Copy')).toMatch(/^curl .*a\.test\/pets/ms)
  expect(await copied()).not.toContain('k-7Q2xv9Lm')
  await user.click(dialog.getByRole('button', { name: 'Show secrets' }))
  expect(await copied()).toContain('k-7Q2xv9Lm')
  await user.click(dialog.getByRole('combobox', { name: 'Language' }))
  await user.click(await screen.findByRole('option', { name: 'Python' }))
  expect(await copied()).toMatch(/^import .*k-7Q2xv9Lm/ms)
})

test('of a request, the document learns what its user has ticked', async () => {
  await open('/add', 'post')
  const { store } = liveSession(sessionKeyOf({ documentId: 'd', path: '/add', method: 'post' }))!
  act(() => {
    store.getState().setUrl('https://a.test/add?dry=1')
    store.setState({ body: '{"name": "Tom"}' })
  })
  const tick = async (name: RegExp) => user.click(await screen.findByRole('checkbox', { name }))
  const save = async () => {
    fireEvent.change(await screen.findByLabelText('Operation name'), { target: { value: 'Add one' } })
    await press('Update spec')
    await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
    const { summary, parameters, requestBody } = saved.mock.lastCall![0]
    return [summary, parameters?.map(({ name }) => name), requestBody?.content?.['application/json']?.example]
  }
  await choose('Update spec…')
  expect(await save()).toEqual(['Add one', undefined, { name: 'Rex' }])
  await choose('Update spec…')
  await tick(/^Update parameter definitions/)
  expect(await save()).toEqual(['Add one', ['dry'], { name: 'Rex' }])
  await choose('Update spec…')
  await tick(/^Add the body/)
  expect(await save()).toEqual(['Add one', undefined, { name: 'Tom' }])
})

test('of several saved ways to call an operation, the chosen one is sent, and the last edit comes back', async () => {
  const place = { path: '/add', method: 'post' }
  const named = ['First', 'Second', 'Third'].map((name, at) => ({
    name,
    request: {
      method: 'POST',
      url: `https://a.test/add?page=${at + 1}`,
      body: `{"name": "${name}"}`,
      bodyType: 'application/json',
    },
  }))
  keepNamedRequests('d', place, named)
  await open('/add', 'post')
  const { store } = liveSession(sessionKeyOf({ documentId: 'd', ...place }))!
  act(() => store.setState({ body: '{"name": "Typed"}' }))
  await user.click(screen.getByRole('combobox', { name: 'Examples' }))
  await user.click(await screen.findByRole('option', { name: 'Second' }))
  await press('Send')
  await waitFor(() => expect(JSON.stringify(ask.mock.calls)).toMatch(/"querystring":"page=2".*Second/))
  act(() => screen.getByRole('combobox', { name: 'Examples' }).focus())
  await user.keyboard('{Control>}z{/Control}')
  expect(store.getState().body).toBe('{"name": "Typed"}')
})
