// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { SessionEvent } from '../../bridge/services/session'
import type { WorkspaceDocument } from '../../documents/workspace-document'
import type { Operation } from '../../openapi/document'
import { readPasted } from '../../request/model/pasted-request'
import type { DebugSessionState } from './model/session-state'
// Read here, where it may take its time; each page below makes its own of it.
import './open-debug-session'

/** What the host is asked and how it answers; `emit` sends an event of the session that was opened last. */
function standInHost() {
  const listeners = new Set<(event: SessionEvent) => void>()
  let seq = 0
  let last = ''
  const asked: [operation: string, ...args: unknown[]][] = []
  const answers: Record<string, unknown> = {}
  const answer = (operation: string) =>
    vi.fn(async (...args: unknown[]) => {
      asked.push([operation, ...args])
      const [options] = args as [{ sessionId?: string }]
      if (options?.sessionId) last = options.sessionId
      const given = answers[operation]
      const found = typeof given === 'function' ? await given(...args) : given
      return found ?? { success: true, sessionId: last, events: [] }
    })
  vi.stubGlobal('protocolApi', { send: answer('request'), getReady: async () => {} })
  vi.stubGlobal('sessionApi', {
    ...Object.fromEntries(
      ['open', 'send', 'finish', 'close', 'getState'].map((name) => [name, answer(name)]),
    ),
    onEvent(listener: (event: SessionEvent) => void) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  })
  const event = (more: Partial<SessionEvent>): SessionEvent => ({
    sessionId: last,
    seq: ++seq,
    at: 1,
    direction: 'in',
    ...more,
  })
  return {
    answers,
    asked,
    names: () => asked.map(([operation]) => operation).join(' '),
    event,
    emit: (more: Partial<SessionEvent>) => {
      for (const listener of listeners) listener(event(more))
    },
    listeners,
  }
}
let host: ReturnType<typeof standInHost>
const timers: ReturnType<typeof setTimeout>[] = []

/** The application, after a restart as a new page opens it. */
async function page(restart = false) {
  if (restart) {
    // What the last page has handed over is on the disk, and what it still had in mind never happens.
    const { documentRecords } = await import('../../documents/records/document-records')
    await documentRecords.written()
    for (const timer of timers.splice(0)) clearTimeout(timer)
    vi.resetModules()
  }
  const registry = await import('./session-registry')
  const { openDebugSession } = await import('./open-debug-session')
  const { useVariablesStore } = await import('../../documents/variables/variables-store')
  useVariablesStore.setState({ servers: [], activeServerId: '', variables: [] })
  const { documentRecords } = await import('../../documents/records/document-records')
  await documentRecords.fill('d')
  const open = (operation: Operation, path = '/x') => {
    const document = { servers: [{ url: 'https://a.example/v1' }], paths: { [path]: { post: operation } } }
    const session = openDebugSession({ documentId: 'd', path, method: 'post' }, document)!
    return Object.assign(session, { state: session.store.getState })
  }
  return { open, variables: useVariablesStore, ...registry }
}
const soon = (ms = 30) => new Promise((resolve) => setTimeout(resolve, ms))

beforeEach(() => {
  host = standInHost()
  const start = setTimeout
  vi.stubGlobal('setTimeout', (...work: Parameters<typeof setTimeout>) => {
    const timer = start(...work)
    timers.push(timer)
    return timer
  })
  vi.stubGlobal('requestAnimationFrame', (run: () => void) => setTimeout(run))
  vi.stubGlobal('cancelAnimationFrame', clearTimeout)
})
afterEach(() => {
  vi.unstubAllGlobals()
  localStorage.clear()
})

const pick = <Field extends keyof DebugSessionState>(state: DebugSessionState, ...fields: Field[]) =>
  fields.map((field) => state[field])

test('typing and deleting the same text leaves a request clean; what stays is there after a crash, unsaved', async () => {
  const first = await page(true)
  const { state, tracker } = first.open({ summary: 'List' })
  const { setBody, setUrl, setValues } = state()
  const original = state().url
  setUrl(`${original}?a=1`)
  await soon(150)
  expect(tracker.dirty).toBe(true)
  setUrl(original)
  await soon(150)
  expect(tracker.dirty).toBe(false)

  setBody('{"n": 9007199254740993}')
  setUrl('https://me:s3cret@a.example/v1/x')
  setValues({
    '["header","Authorization"]': { value: 'Bearer s3cret', enabled: true },
    '["header","X-Api-Key"]': { value: '{{key}}', enabled: true },
  })
  await soon(350)

  // Nothing was told to end: the page is simply gone.
  const second = await page(true)
  const again = second.open({ summary: 'List' })
  expect(pick(again.state(), 'body', 'url')).toEqual(['{"n": 9007199254740993}', 'https://a.example/v1/x'])
  expect(again.state().values).toEqual({
    '["header","Authorization"]': { value: '', enabled: true, isForgotten: true },
    '["header","X-Api-Key"]': { value: '{{key}}', enabled: true },
  })
  await again.start()
  expect(again.state().error).toContain('Authorization is empty.')
  expect(second.isDraftDirty('d::/x::post')).toBe(true)
  again.tracker.discard()
  expect(pick(again.state(), 'body', 'url')).toEqual(['', original])

  again.state().setBody('kept')
  expect(again.saveDebug()).toBe(true)
  // The browser brings it to the disk seconds later.
  localStorage.clear()
  const saved = (await page(true)).open({ summary: 'List' })
  expect([saved.state().body, saved.tracker.dirty]).toEqual(['kept', false])
})

test('what is edited after a save is given up to what was saved, also after a restart', async () => {
  const first = (await page(true)).open({}, '/saved-once')
  first.state().setBody('saved')
  expect(first.saveDebug()).toBe(true)
  first.state().setBody('edited since')
  await soon(300)
  const { state, tracker } = (await page(true)).open({}, '/saved-once')
  expect([state().body, tracker.dirty]).toEqual(['edited since', true])
  tracker.discard()
  expect([state().body, tracker.dirty]).toEqual(['saved', false])
})

test('whoever marks unsaved requests is told when one becomes so, and when it is saved or closed', async () => {
  const { open, closeDebugSession } = await page()
  const { useDraftTrackerVersion } = await import('./draft-tracker')
  const { renderHook } = await import('@testing-library/react')
  const { state, saveDebug } = open({}, '/marked')
  const { result } = renderHook(useDraftTrackerVersion)
  const first = result.current
  const told = async () => {
    await soon(150)
    return result.current - first
  }
  state().setBody('a')
  expect(await told()).toBe(1)
  state().setBody('ab')
  expect(await told(), 'it is unsaved already').toBe(1)
  saveDebug()
  expect(await told()).toBe(2)
  closeDebugSession('d::/marked::post')
  expect(await told()).toBe(3)
})

test('what a variable stands for is told to whoever writes its name, but for secrets', async () => {
  const { open, variables } = await page()
  const named = (name: string, value: string, secret = false) =>
    ({ id: name, name, value, secret, scope: 'globals', enabled: true }) as const
  variables.setState({ variables: [named('region', 'eu'), named('door', 'q7Rt9vBx2LmZ4k', true)] })
  const { knownValue } = open({}, '/known')
  expect(['region', 'door', 'nothing'].map((name) => knownValue(name))).toEqual(['eu', undefined, undefined])
  expect(knownValue('door', true)).toBe('q7Rt9vBx2LmZ4k')

  // Whatever environment leads it, a request has its document's own, and never those of another environment.
  const bound = (name: string, scope: 'collection' | 'environment', serverId: string) =>
    ({ ...named(name, name), scope, serverId }) as const
  variables.setState({
    servers: ['e', 'f'].map((id) => ({ id, name: id, url: `https://${id}.example` })),
    activeServerId: 'e',
    variables: [
      bound('tenant', 'collection', 'document:d'),
      bound('theirs', 'collection', 'document:other'),
      bound('stage', 'environment', 'e'),
      bound('trial', 'environment', 'f'),
    ],
  })
  expect(['tenant', 'theirs', 'stage', 'trial'].map((name) => knownValue(name))).toEqual([
    'tenant',
    undefined,
    'stage',
    undefined,
  ])
})

test('an operation that moves takes its session along; a session that was left stays for a while', async () => {
  const { open, moveDebugSession, leaveDebugSession, liveSession } = await page()
  const { store } = open({}, '/old')
  store.getState().setBody('typed')
  store.getState().setUrl('https://a.example/v1/old?mine=1')
  moveDebugSession('d', { path: '/old', method: 'POST' }, { path: '/new', method: 'post' })
  expect([open({}, '/new').store, liveSession('d::/old::post')]).toEqual([store, undefined])
  expect(store.getState().url).toBe('https://a.example/v1/new?mine=1')

  leaveDebugSession('d::/new::post')
  const others = Array.from({ length: 8 }, (_, index) => `/other${index}`)
  const leave = (path: string) => {
    open({}, path)
    leaveDebugSession(`d::${path}::post`)
  }
  others.slice(1).forEach(leave)
  expect(open({}, '/new').store).toBe(store)
  leave(others[0]!)
  expect(liveSession('d::/new::post')?.store, 'whoever is back has not left').toBe(store)
  leaveDebugSession('d::/new::post')
  expect(open({}, '/new').store, 'the one left last is kept longest').toBe(store)
  leaveDebugSession('d::/new::post')
  others.forEach(leave)
  // Gone, but for what was typed.
  expect(open({}, '/new').store).not.toBe(store)
  expect(open({}, '/new').store.getState().body).toBe('typed')
})

test('a request follows the environment, and its own choice over that', async () => {
  const { open, variables } = await page()
  const { state, store: session, tracker } = open({})
  expect(state().url).toBe('https://a.example/v1/x')
  const servers = [
    { id: 'a', name: '', url: 'http://test.example/base' },
    { id: 'b', name: '', url: 'http://b.example' },
  ]
  variables.setState({ servers, activeServerId: 'a' })
  expect(state().url).toBe('http://test.example/base/x')
  expect(tracker.check()).toBe(false)
  // Not to the document's server while somebody types.
  for (const [typed, url] of [
    ['http://', 'http://test.example/base/x'],
    ['localhost:3000/v1', 'http://localhost:3000/v1/x'],
    ['http://test.example/base', 'http://test.example/base/x'],
  ] as const) {
    variables.setState({ servers: [{ ...servers[0]!, url: typed }, servers[1]!] })
    expect(state().url).toBe(url)
  }
  session.setState({ serverOverrideId: 'b' })
  expect(state().url).toBe('http://b.example/x')
  variables.setState({ servers: [servers[0]!, { ...servers[1]!, url: 'http://' }] })
  expect(state().url).toBe('http://b.example/x')
  variables.setState({ servers: [servers[0]!, { ...servers[1]!, url: 'http://c.example/v2' }] })
  expect(state().url).toBe('http://c.example/v2/x')
  tracker.discard()
  expect(state().url).toBe('http://test.example/base/x')
})

test('a request goes where the variable "baseUrl" of its document leads, also one that was saved before', async () => {
  const baseUrl = (value: string) => [
    { id: 'b', name: 'baseUrl', value, scope: 'collection', enabled: true, serverId: 'document:d' } as const,
  ]
  const { open, variables } = await page(true)
  variables.setState({ variables: baseUrl('https://a.example/v1') })
  const { state, tracker, saveDebug, validServers } = Object.assign(open({}), {
    validServers: open({}).servers(),
  })
  expect([state().url, validServers.length]).toEqual(['https://a.example/v1/x', 1])
  for (const [value, url] of [
    ['localhost:3000/', 'http://localhost:3000/x'],
    // Not to the document's server while somebody types.
    ['http://', 'http://localhost:3000/x'],
    ['http://b.example/v2', 'http://b.example/v2/x'],
  ] as const) {
    variables.setState({ variables: baseUrl(value) })
    expect([state().url, tracker.check()]).toEqual([url, false])
  }
  variables.setState({ servers: [{ id: 'e', name: '', url: 'http://e.example' }], activeServerId: 'e' })
  expect(state().url).toBe('http://e.example/x')
  state().setBody('mine')
  expect(saveDebug()).toBe(true)

  const later = await page(true)
  later.variables.setState({ variables: baseUrl('http://c.example') })
  const again = later.open({})
  expect(pick(again.state(), 'body', 'url')).toEqual(['mine', 'http://c.example/x'])
  later.variables.setState({ variables: [] })
  expect(again.state().url).toBe('https://a.example/v1/x')
})

test('{{baseUrl}} is the server that the request is shown with, also once its address was one of its own', async () => {
  const { open, variables } = await page()
  const environment = { id: 'e', name: '', url: 'http://e.example/v2' }
  variables.setState({ servers: [environment], activeServerId: 'e' })
  const { state, store, start, baseUrl } = open({}, '/shown')
  host.answers.request = { success: true, result: { response } }
  const sent = async () => {
    await start()
    return host.asked.filter(([operation]) => operation === 'request').at(-1)![1] as object
  }
  store.setState({ serverOverrideId: '' })
  state().setUrl('http://own.example/y')
  expect([baseUrl(), await sent()]).toEqual([
    'http://e.example/v2',
    expect.objectContaining({ serverUrl: 'http://own.example', baseUrl: 'http://e.example/v2' }),
  ])
  state().setUrl('{{baseUrl}}/y')
  expect(await sent()).toMatchObject({ serverUrl: 'http://e.example', target: { path: '/v2/y' } })
  store.setState({ serverOverrideId: null })
  expect(state().url).toBe('http://e.example/v2/y')
  expect(await sent()).toMatchObject({ serverUrl: 'http://e.example', target: { path: '/v2/y' } })
})

const response = { status: 200, headers: {}, body: '{"id":9007199254740993}', durationMs: 3 }

test('a row of the query that is removed leaves the address, too', async () => {
  const { open } = await page()
  const { state } = open({ parameters: ['x', 'y'].map((name) => ({ name, in: 'query' })) }, '/rows')
  state().setUrl('https://a.example/v1/rows?x=2&y=3')
  const { '["query","x"]': removed, ...values } = state().values
  expect(removed).toBeDefined()
  state().setParameters((all) => all.filter(({ name }) => name !== 'x'))
  state().setValues(values)
  expect(state().url).toBe('https://a.example/v1/rows?y=3')
})

test('a copied address or command lands in the fields of the request', async () => {
  const { open } = await page()
  const parameters = [
    { name: 'key', in: 'path', required: true },
    { name: 'format', in: 'query', schema: { type: 'string', default: 'png' } },
    { name: 'X-Trace', in: 'header', example: 't' },
  ]
  const { state, takeBack, settleAddress, requestValues, ...session } = open({ parameters }, '/images/{key}')
  const paste = (text: string) => readPasted(text).every(session.paste)
  expect(paste('https://a.example/v1/images/Ab%2FC?ids=1:2')).toBe(true)
  expect(state().url).toBe('https://a.example/v1/images/{key}?ids=1:2')
  expect(requestValues()).toEqual({ path: { key: 'Ab/C' }, header: { 'X-Trace': 't' } })

  const command = `$ curl -X PUT 'https://b.example/images/9?format=svg' \\
    -H 'x-trace: 1' -H 'X-More: {{more}}' -b 'a=1; b=2' -u 'me:p:w' --json '{"n": 9007199254740993}'`
  expect(paste(command)).toBe(true)
  expect(state()).toMatchObject({
    url: 'https://b.example/images/{key}?format=svg',
    requestMethod: 'PUT',
    auth: { type: 'basic', username: 'me', password: 'p:w' },
    body: '{"n": 9007199254740993}',
    bodyType: 'application/json',
    serverOverrideId: '',
  })
  expect(requestValues()).toEqual({
    path: { key: '9' },
    query: { format: 'svg' },
    header: { 'X-Trace': '1', 'X-More': '{{more}}', Accept: 'application/json' },
    cookie: { a: '1', b: '2' },
  })
  expect(['/pets', 'curls', 'a curl command'].flatMap(readPasted)).toEqual([])

  state().setUrl('https://b.example/images/typed?format=svg')
  settleAddress()
  expect([state().url, requestValues().path]).toEqual([
    'https://b.example/images/{key}?format=svg',
    { key: 'typed' },
  ])
  const before = { ...state() }
  expect(takeBack()).toBe(false)
  expect(paste("curl https://c.example -d '{}'")).toBe(true)
  expect([takeBack(), takeBack()]).toEqual([true, false])
  expect(state()).toEqual(before)
  // It lies on the document's server again, and follows the environment from then on.
  paste('https://a.example/v1/images/9')
  expect(state()).toMatchObject({ url: 'https://a.example/v1/images/{key}', serverOverrideId: null })
})

test('a user typed into the address signs in, unless a header does', async () => {
  const { open } = await page()
  const { state, settleAddress } = open({}, '/signed')
  state().setUrl('https://ann:a&b%40c%@a.example/v1/signed')
  settleAddress()
  expect(state()).toMatchObject({
    url: 'https://a.example/v1/signed',
    auth: { type: 'basic', username: 'ann', password: 'a&b@c%' },
  })
  state().setUrl('https://{{who}}@a.example/v1/signed')
  settleAddress()
  expect(state().auth).toMatchObject({ type: 'basic', username: '{{who}}', password: '' })

  const other = open({}, '/other')
  const url = 'https://ann:pw@a.example/v1/other'
  other.state().setUrl(url)
  other.state().setValues({ '["header","authorization"]': { value: 'Bearer t', enabled: true } })
  other.settleAddress()
  expect(pick(other.state(), 'url', 'auth')).toEqual([url, { type: 'none' }])
})

test('the variables of the chosen environment apply wherever a request goes', async () => {
  const { open, variables } = await page()
  const named = (id: string, value: string) =>
    ({ id, name: 'where', value, scope: 'environment', enabled: true, serverId: id }) as const
  const servers = [
    { id: 'bare', name: 'Imported', url: '' },
    { id: 'b', name: '', url: 'http://b.example' },
  ]
  variables.setState({ servers, activeServerId: 'bare', variables: [named('bare', '1'), named('b', '2')] })
  const { state, store, start } = open({}, '/where')
  host.answers.request = { success: true, result: { response } }
  const sent = async () => {
    await start()
    return host.asked.filter(([operation]) => operation === 'request').at(-1)![1] as object
  }
  expect(state().url).toBe('https://a.example/v1/where')
  expect(await sent()).toMatchObject({ variables: { where: '1' }, serverUrl: 'https://a.example' })
  store.setState({ serverOverrideId: '' })
  state().setUrl('https://{{where}}.example/x')
  expect(await sent()).toMatchObject({ variables: { where: '1' }, serverUrl: 'https://1.example' })
  store.setState({ serverOverrideId: 'b' })
  expect(await sent()).toMatchObject({ variables: { where: '2' } })
})

test.each<[string, (registry: Awaited<ReturnType<typeof page>>) => unknown, path: string]>([
  ['closed', ({ closeDebugSession }) => closeDebugSession('d::/typed::post'), '/typed'],
  [
    'moved',
    ({ moveDebugSession }) =>
      moveDebugSession('d', { path: '/typed', method: 'post' }, { path: '/moved', method: 'post' }),
    '/moved',
  ],
  ['left by its page', () => window.dispatchEvent(new Event('pagehide')), '/typed'],
])(
  'what was typed a moment before its request is %s is there when that is opened again',
  async (_, end, path) => {
    const first = await page(true)
    first.open({}, '/typed').state().setBody('typed at last')
    end(first)
    const again = (await page(true)).open({}, path)
    expect([again.state().body, again.tracker.dirty]).toEqual(['typed at last', true])
    again.returnToDocument()
    expect([again.state().body, again.isOwn()]).toEqual(['', false])
  },
)

test('the host gets one request with everything it needs, and its answer is shown as it came', async () => {
  const { open, variables } = await page()
  const token = { id: 't', name: 'token', value: 'old', scope: 'environment', enabled: true } as const
  variables.setState({ variables: [token] })
  const run = { environment: { token: 'new' } }
  const scripts = {
    passed: false,
    prerequest: [run],
    test: [],
    assertions: [],
    console: [{ messages: ['hi'] }],
  }
  const request = { method: 'POST', url: 'https://a.example/', headers: { 'X-Api-Key': 'q7Rt9vBx2LmZ4k' } }
  host.answers.request = { success: true, warnings: ['w'], result: { request, response, scripts } }
  const { start, state } = open({ requestBody: { content: { 'application/json': {} } } }, '/pets/{id}')
  state().setBody('{"id": 9007199254740993, "t": {{token}}}')
  state().setUrl('https://a.example/v1/pets/{id}?tag=a&tag=b')
  state().setValues({ '["path","id"]': { value: 'a/b', enabled: true } })
  await start()

  expect(host.asked[0]).toMatchObject([
    'request',
    {
      target: { path: '/v1/pets/a%2Fb', method: 'POST' },
      spec: { paths: { '/v1/pets/a%2Fb': { post: {} } } },
      serverUrl: 'https://a.example',
      baseUrl: 'https://a.example/v1',
      variables: { token: 'old' },
      values: { querystring: 'tag=a&tag=b', query: {}, body: '{"id": 9007199254740993, "t": {{token}}}' },
    },
  ])
  const shown = pick(state(), 'state', 'running', 'result', 'warnings')
  expect(shown).toEqual(['Failed', false, response, ['w']])
  expect(state().consoleEntries).toMatchObject([{ kind: 'script', messages: ['hi'] }])
  const { secretsOfPage } = await import('../../platform/secrets-of-page')
  expect([...(await secretsOfPage())], 'what lets somebody in is known wherever it stands').toContain(
    'q7Rt9vBx2LmZ4k',
  )
  expect(variables.getState().variables).toMatchObject([{ name: 'token', value: 'new' }])
  expect([host.asked.at(-1)![0], host.listeners.size]).toEqual(['close', 0])
})

test('what has come of an answer is in view while it runs, and stays when it is cut', async () => {
  const { open } = await page()
  const { start, stop, state } = open({}, '/endless')
  let answer = (_: unknown) => {}
  host.answers.request = () => new Promise((resolve) => (answer = resolve))
  const part = (data: object) => host.emit({ kind: 'answer-part', data })
  const begin = async () => {
    const running = start()
    await soon()
    part({ head: { status: 200, statusText: 'OK', headers: {} }, text: 'a', size: 1 })
    part({ text: 'b', size: 2 })
    return running
  }
  void begin()
  await soon(60)
  expect([state().result, state().running]).toMatchObject([{ status: 200, body: 'ab', size: 2 }, true])
  stop()
  expect(pick(state(), 'state', 'error', 'running')).toEqual(['Stopped', '', false])
  expect(state().result).toMatchObject({ body: 'ab', cut: 'stop' })

  for (const [message, cut, code] of [
    ['x', 'size', 'maxResponseSize'],
    ['The connection broke off (ECONNRESET)', 'lost'],
  ]) {
    const running = begin()
    await soon(60)
    answer({ success: false, error: message, result: { error: { code, message } } })
    await running
    expect(pick(state(), 'state', 'error')).toEqual(['Failed', ''])
    expect(state().result).toMatchObject({ body: 'ab', cut })
  }
})

const gone = { method: 'POST', url: 'https://a.example/v1/signed', headers: {} }
const failed = (error: object) => ({ success: false, error: 'x', result: { error, request: gone } })

test.each<[object, string, string, string]>([
  [
    failed({ code: 'OAUTH_TOKEN_REQUIRED', message: '' }),
    'Failed',
    'sign_in',
    'Get or enter an OAuth access token first.',
  ],
  [
    failed({ code: 'AUTH_CONFIGURATION', message: '' }),
    'Failed',
    'sign_in',
    'Authentication could not be prepared.',
  ],
  [
    failed({ code: 'maxResponseSize', message: '' }),
    'Failed',
    'response_size',
    'Maximum response size reached (2097152 bytes).',
  ],
  [
    failed({ message: 'connect ECONNREFUSED 127.0.0.1:1' }),
    'Failed',
    'network_error',
    'Connection refused. Check that',
  ],
  [
    failed({ message: "ENOENT: no such file, open '/a'" }),
    'Failed',
    'invalid_request',
    'Cannot read the local file.',
  ],
  [failed({ message: 'Exceeded maxRedirects' }), 'Failed', 'redirect_limit', 'Redirect limit reached.'],
  [failed({ message: 'ETIMEDOUT: timed out' }), 'Timed out', 'timeout', 'Request timed out'],
  [failed({ message: 'Nobody home' }), 'Failed', 'unknown', 'Nobody home'],
])('%j is told as a person understands it', async (answer, end, code, message) => {
  const { open } = await page()
  host.answers.request = answer
  const { start, state } = open({}, `/${code}${message.length}`)
  await start()
  expect(pick(state(), 'state', 'errorCode', 'running')).toEqual([end, code, false])
  expect(state().error).toContain(message)
  expect(state().sent).toEqual(gone)
  expect(state().consoleEntries).toMatchObject([{ kind: 'request-error', source: { method: 'POST' } }])
})

test('events that come with the end of an answer are shown, too', async () => {
  const { open } = await page()
  const { start, state } = open({}, '/events')
  host.answers.request = () => ({
    success: true,
    events: [host.event({ kind: 'message', data: 'one' }), host.event({ kind: 'message', data: 'two' })],
    result: { response },
  })
  await start()
  await soon()
  expect(state().messages.map(({ data }) => data)).toEqual(['one', 'two'])
})

test('whoever sends again watches the same place of the next answer', async () => {
  const { open } = await page()
  const { readingPlaceOf } = await import('../response/reading-place')
  const { store } = open({})
  const [first, next] = ['[1]', '[2]'].map((body) => ({ headers: {}, body }))
  store.setState({ result: first! })
  Object.assign(readingPlaceOf(first!), { tab: 'Preview', treeTop: 280 })
  store.setState({ result: next! })
  expect(readingPlaceOf(next!)).toEqual({ tab: 'Preview', treeTop: 280 })
})

test('a request that takes too long ends at the host too, and what it still answers is dropped', async () => {
  const { open } = await page()
  let answer = (_: unknown) => {}
  host.answers.request = () => new Promise((resolve) => (answer = resolve))
  const { start, stop, state } = open({}, '/slow')
  state().setSettings((settings) => ({ ...settings, timeoutMs: 20 }))
  const started = start()
  await soon()
  expect(host.names()).toBe('request close')
  answer({ success: true, result: { response } })
  await started
  expect(pick(state(), 'state', 'error', 'result')).toEqual([
    'Timed out',
    'No answer came within the time limit: 0.02 seconds.',
    null,
  ])

  state().setSettings((settings) => ({ ...settings, timeoutMs: 0 }))
  const unhurried = start()
  await soon()
  answer({ success: true, result: { response } })
  await unhurried
  expect(pick(state(), 'state', 'error', 'result'), 'it may take as long as it likes').toEqual([
    'Complete',
    '',
    response,
  ])
  void start()
  await soon()
  expect(pick(state(), 'state', 'running')).toEqual(['Connecting', true])
  stop()
  answer({ success: true, result: { response } })
  await soon()
  expect(pick(state(), 'state', 'running', 'result')).toEqual(['Stopped', false, null])
})

test('an answer that comes late says nothing of the request that was sent since', async () => {
  const { open } = await page()
  const answers: ((answer: unknown) => void)[] = []
  host.answers.request = () => new Promise((resolve) => answers.push(resolve))
  const { start, stop, state } = open({}, '/twice')
  const runs = [start()]
  await soon()
  stop()
  runs.push(start())
  await soon()
  const first = { ...response, status: 200, body: 'first' }
  answers[0]!({ success: false, error: 'late', result: { error: { message: 'late' } } })
  await runs[0]
  expect(pick(state(), 'running', 'error', 'result')).toEqual([true, '', null])
  answers[1]!({ success: true, result: { response: { ...response, status: 201, body: 'second' } } })
  await runs[1]
  runs.push(start())
  await soon()
  stop()
  answers[2]!({ success: true, result: { response: first } })
  await runs[2]
  expect(pick(state(), 'state', 'running')).toEqual(['Stopped', false])
  expect(state().result?.body).not.toBe('first')
})

test('a request is sent once however often it is asked for, and follows its document when it is over', async () => {
  const { open } = await page()
  let answer = (_: unknown) => {}
  host.answers.request = () => new Promise((resolve) => (answer = resolve))
  const { start, state, follow, found } = open({ summary: 'List' }, '/once')
  const runs = [start()]
  await soon()
  runs.push(start())
  await soon()
  expect(host.names()).toBe('request')
  const { doc, ...rest } = found.getState()
  const op = { summary: 'All' }
  follow({ ...rest, op, doc: { ...doc, paths: { '/once': { post: op } } } })
  expect(state().summary, 'while it runs it stays as it was sent').toBe('List')
  answer({ success: true, result: { response } })
  await Promise.all(runs)
  expect(state().summary).toBe('All')
})

test('a connection that stands outlives the time limit for opening it', async () => {
  const { open } = await page()
  const { start, state } = open({ 'x-mcp': { endpoint: 'http://a.example' } }, '/standing')
  state().setSettings((settings) => ({ ...settings, timeoutMs: 60 }))
  await start()
  await soon(100)
  expect(state().connected).toBe(true)
  expect(host.names()).not.toContain('close')
  const before = host.names()
  await start()
  expect(host.names(), 'it is there already').toBe(before)
})

test('a connection ends with its tab', async () => {
  const { open, closeDebugSession } = await page()
  const { start, state } = open({ 'x-websocket': { url: 'ws://a.example' } }, '/live')
  await start()
  expect(pick(state(), 'running', 'connected')).toEqual([false, true])
  closeDebugSession('d::/live::post')
  expect([host.asked.at(-1)![0], host.listeners.size]).toEqual(['close', 0])
})

test('a request that becomes an operation takes its answer along, but nothing that still runs', async () => {
  const { open, passOnRun, closeDebugSession } = await page()
  const key = (path: string) => `d::/${path}::post`
  host.answers.request = { success: true, result: { response } }
  const { start, state } = open({}, '/quick')
  await start()
  passOnRun(key('quick'), key('saved'))
  expect(open({}, '/saved').state().result).toEqual(response)
  closeDebugSession(key('saved'))
  expect(open({}, '/saved').state().result, 'once').toBeNull()

  host.answers.request = () => new Promise(() => {})
  void start()
  await soon()
  expect(state().running).toBe(true)
  passOnRun(key('quick'), key('later'))
  expect(pick(open({}, '/later').state(), 'running', 'result')).toEqual([false, null])
})

test('a request ends with its document', async () => {
  const { open } = await page()
  const { useDocumentStore } = await import('../../documents/use-document-store')
  const ofDocuments = (...ids: string[]) =>
    useDocumentStore.setState({ documents: ids.map((id) => ({ id }) as WorkspaceDocument) })
  ofDocuments('d', 'other')
  host.answers.request = () => new Promise(() => {})
  const { start, state } = open({}, '/endless')
  void start()
  await soon()
  ofDocuments('d')
  expect(state().running).toBe(true)
  ofDocuments()
  expect(state().state).toBe('Stopped')
  expect(host.names()).toBe('request close')
})

test('a placeholder that its document explains nowhere can be filled in', async () => {
  const { open } = await page()
  host.answers.request = { success: true, result: { response } }
  const { state, start } = open({}, '/pets/{id}')
  expect(state().parameters).toMatchObject([{ in: 'path', name: 'id' }])
  state().setValues({ '["path","id"]': { value: 'a/b', enabled: true } })
  await start()
  expect(state().error).toBe('')
})

test('a request with mistakes is held back, and goes out as it is for whoever wants its server to judge', async () => {
  const { open } = await page()
  host.answers.request = { success: true, result: { response } }
  const required = (name: string, place: string) => ({ name, in: place, required: true })
  const parameters = [required('id', 'path'), required('X-Client', 'header'), required('page', 'query')]
  const { state, start } = open({ parameters }, '/boats/{id}')
  state().setValues({
    '["path","id"]': { value: '', enabled: true },
    '["header","X-Client"]': { value: '', enabled: true },
    '["query","page"]': { value: '1', enabled: false },
  })
  state().setBody('{"name":')

  // Without a piece of its path it would be a request for something else.
  for (const isAsItIs of [false, true]) {
    await start(isAsItIs)
    expect(pick(state(), 'error', 'isHeldBack')).toEqual(['Enter path parameter id.', false])
  }
  state().setValues((values) => ({ ...values, '["path","id"]': { value: '7', enabled: true } }))
  await start()
  expect(pick(state(), 'error', 'isHeldBack')).toEqual(['Enter header parameter X-Client.', true])
  expect(host.asked).toEqual([])

  await start(true)
  expect(pick(state(), 'error', 'isHeldBack', 'result')).toEqual(['', false, response])
  expect(host.asked[0]![1]).toMatchObject({
    target: { path: '/v1/boats/7' },
    values: { header: { 'Content-Type': 'application/json' }, query: {}, body: '{"name":' },
  })
})

test('a unary gRPC call is sent at once, with all its digits, and ends by itself', async () => {
  const { open } = await page()
  host.answers.open = ({ sessionId }: { sessionId: string }) => ({
    success: true,
    sessionId,
    methodKind: 'unary',
  })
  const { start, state } = open(
    {
      'x-grpc': {
        address: 'a:1',
        service: 's',
        method: 'm',
        messages: [{ type: 'json', body: '{"id": 9007199254740993, "s": "1e999 9007199254740993"}' }],
      },
    },
    '/grpc',
  )
  await start()
  expect(host.names()).toBe('open getState send')
  expect(host.asked[0]![1]).toMatchObject({ kind: 'grpc', address: 'a:1', service: 's', deadlineMs: 30_000 })
  expect(host.asked[2]![2]).toEqual({ id: '9007199254740993', s: '1e999 9007199254740993' })
  expect(pick(state(), 'connected', 'state')).toEqual([true, 'Connected'])
  host.emit({ kind: 'message', data: { id: '1' } })
  host.emit({ kind: 'end', state: 'closed' })
  await soon()
  expect(pick(state(), 'connected', 'running', 'state')).toEqual([false, false, 'closed'])
  expect(state().messages.map(({ kind }) => kind)).toEqual(['message', 'end'])
})

test('the next message that arrives answers the one that was sent, unless nobody waits', async () => {
  const { open } = await page()
  const messages = [
    { id: 'm', body: '{{host}}' },
    { id: 'n', type: 'json', body: '{' },
  ]
  const session = open({ 'x-websocket': { url: 'ws://a.example', messages } }, '/ws')
  const { state, sendMessage } = session
  await sendMessage()
  expect(state().error).toBe('Connect before sending a message.')
  await session.start()
  await sendMessage()
  expect([state().error, state().awaitingMessage]).toEqual(['Variable host is not defined.', false])
  state().setMessageGroups((groups) => groups.map((group) => ({ ...group, body: 'hi' })))
  await sendMessage()
  await sendMessage()
  expect(host.asked.filter(([name]) => name === 'send')).toEqual([['send', expect.anything(), 'hi']])
  host.emit({ kind: 'ping' })
  host.emit({ kind: 'text', data: 'hello' })
  host.emit({ kind: 'text', data: 'news' })
  expect([state().messageGroups[0]!.response, state().awaitingMessage]).toEqual(['hello', false])
  host.answers.send = { success: false, error: 'The line is busy.' }
  await sendMessage()
  expect([state().error, state().awaitingMessage], 'nobody answers what was not sent').toEqual([
    'The line is busy.',
    false,
  ])
  delete host.answers.send
  await sendMessage()
  session.stopWaiting()
  host.emit({ kind: 'text', data: '{"access_token": "q61xK9zzPq7LmT2vB8"}' })
  expect(state().messageGroups[0]!.response).toBe('hello')
  host.emit({ kind: 'text', data: 'x'.repeat(70_000) })
  await soon()
  expect(state().messages.at(-1)!.data).toBe(`${'x'.repeat(65_536)}… [payload truncated]`)
  const { secretsOfPage } = await import('../../platform/secrets-of-page')
  expect([...(await secretsOfPage())], 'a connection lets in, too').toContain('q61xK9zzPq7LmT2vB8')
  session.stop()
  host.emit({ kind: 'text', data: 'after' })
  await soon()
  expect([state().state, state().messages.length, host.names().endsWith('close')]).toEqual([
    'Stopped',
    5,
    true,
  ])
})

test('a connection that ends while it opens is over, and one that opens too late is closed', async () => {
  const { open } = await page()
  const { start, stop, state, sendMessage } = open({ 'x-mcp': { endpoint: 'http://a.example' } }, '/mcp')
  host.answers.getState = () => ({
    success: true,
    events: [host.event({ kind: 'error', data: 'gone', state: 'error' })],
  })
  await start()
  expect(pick(state(), 'connected', 'running', 'state')).toEqual([false, false, 'error'])
  expect(host.names()).toBe('open getState close')

  let answer = (_: unknown) => {}
  host.answers.open = () => new Promise((resolve) => (answer = resolve))
  void start()
  await soon()
  stop()
  answer({ success: true, sessionId: 'late' })
  await soon()
  expect(host.asked.at(-1)).toEqual(['close', 'late'])
  expect(pick(state(), 'connected', 'state')).toEqual([false, 'Stopped'])

  const answers: ((answer: unknown) => void)[] = []
  host.answers.open = () => new Promise((resolve) => answers.push(resolve))
  delete host.answers.getState
  void start()
  await soon()
  stop()
  void start()
  await soon()
  answers[1]!({ success: true, sessionId: 'second' })
  await soon()
  answers[0]!({ success: true, sessionId: 'first' })
  await soon()
  await sendMessage()
  expect(host.asked.at(-1), 'the second has the line').toEqual(['send', 'second', expect.anything()])

  const { length } = host.asked
  host.answers.send = () => new Promise((resolve) => (answer = resolve))
  const sending = sendMessage()
  await soon()
  await sendMessage()
  expect(host.asked.length, 'a second press while it is on its way').toBe(length + 1)
  stop()
  delete host.answers.open
  await start()
  answer({ success: false, error: 'Lost' })
  await sending
  expect(pick(state(), 'connected', 'error'), 'that was the last line').toEqual([true, ''])
})

test('an MCP server that refuses has answered; a call that was finished has ended', async () => {
  const { open } = await page()
  const mcp = open({ 'x-mcp': { endpoint: 'http://a.example' } }, '/mcp2')
  await mcp.start()
  host.answers.send = {
    success: false,
    code: 'MCP_RPC_ERROR',
    error: 'x',
    details: { code: -32601, message: 'x' },
  }
  await mcp.sendMessage()
  expect(pick(mcp.state(), 'error', 'connected', 'sending')).toEqual(['', true, false])
  host.answers.send = { success: false, error: 'Lost' }
  await mcp.sendMessage()
  expect(pick(mcp.state(), 'error', 'connected', 'sending')).toEqual(['Lost', true, false])

  const called = { address: 'a:1', service: 'Shop', method: 'Sum', kind: 'client_streaming' }
  const grpc = open({ 'x-grpc': called }, '/grpc2')
  host.answers.finish = () => ({
    success: true,
    events: [host.event({ data: 'sum' }), host.event({ state: 'closed' })],
  })
  await grpc.start()
  await grpc.finishStream()
  await soon()
  expect(pick(grpc.state(), 'state', 'connected', 'sending')).toEqual(['Stream finished', false, false])
  expect(grpc.state().messages.map(({ data }) => data)).toEqual(['sum', undefined])
})

test('a request follows its document wherever nobody has edited it', async () => {
  const { open } = await page(true)
  const path = '/followed'
  const [a, b, mine] = ['a', 'b', 'mine'].map((name) => ({ name, in: 'query' }))
  const first = open({ summary: 'List', parameters: [a!] }, path)
  const { store, tracker, follow, found, state } = first
  const change = (operation: Operation) => {
    const { doc, ...rest } = found.getState()
    follow({ ...rest, op: operation, doc: { ...doc, paths: { [path]: { post: operation } } } })
  }
  store.getState().setAuth({ type: 'bearer', token: 's3cret' })
  change({ summary: 'All', parameters: [b!] })
  expect(pick(state(), 'summary', 'parameters')).toEqual(['All', [b]])
  expect([tracker.check(), state().auth.token]).toEqual([false, 's3cret'])

  state().setBody('typed')
  state().setParameters([b!, mine!])
  change({ summary: 'None', parameters: [{ ...b, required: true }, a!] })
  expect(pick(state(), 'summary', 'body')).toEqual(['None', 'typed'])
  expect(state().parameters).toEqual([{ ...b, required: true }, mine, a])
  expect(tracker.check()).toBe(true)
  tracker.discard()
  expect(pick(state(), 'summary', 'body')).toEqual(['None', ''])
  expect(state().parameters).toEqual([{ ...b, required: true }, a])

  state().setParameters([...state().parameters, mine!])
  state().setBody('kept')
  first.saveDebug()
  const theirs = { summary: 'Others', parameters: [a!, { name: 'theirs', in: 'query' }] }
  const later = (await page(true)).open(theirs, path)
  expect(pick(later.state(), 'summary', 'body')).toEqual(['Others', 'kept'])
  expect(later.state().parameters.map(({ name }) => name)).toEqual(['a', 'mine', 'theirs'])
  later.returnToDocument()
  expect(pick(later.state(), 'body', 'parameters')).toEqual(['', theirs.parameters])
  expect(later.tracker.dirty).toBe(false)
  expect((await page(true)).open(theirs, path).state().body).toBe('')
})

test('what a document says of a protocol reaches a request that was edited, beside what is its own', async () => {
  const { open } = await page(true)
  const { state, follow, found, move } = open(
    { 'x-websocket': { url: 'ws://a.example/x', messages: [{ id: 'hello', body: 'Hi' }, { id: 'bye' }] } },
    '/socket',
  )
  const message = (id: string) => state().messageGroups.find((each) => each.id === id)
  state().setMessageGroups((groups) =>
    groups.map((each) => ({ ...each, body: `${each.body} you`, response: 'Ho' })),
  )
  const requestSchema = { type: 'string' }
  const operation = {
    'x-websocket': {
      url: 'ws://a.example/x',
      responseSchema: {},
      messages: [{ id: 'hello', body: 'Hi', requestSchema }, { id: 'new' }],
    },
  }
  const { doc, ...rest } = found.getState()
  follow({ ...rest, op: operation, doc: { ...doc, paths: { '/socket': { post: operation } } } })
  expect(message('hello')).toMatchObject({ body: 'Hi you', response: 'Ho', requestSchema })
  expect(state().messageGroups.map(({ id }) => id)).toEqual(['hello', 'bye', 'new'])
  expect(state().protocolConfig.responseSchema).toEqual({})

  move({ documentId: 'd', path: '/moved', method: 'post' })
  follow({
    ...rest,
    op: { ...operation, summary: 'Moved' },
    doc: { ...doc, paths: { '/moved': { post: operation } } },
  })
  expect(message('hello')).toMatchObject({ body: 'Hi you' })
})
