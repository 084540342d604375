// @vitest-environment jsdom
import { expect, onTestFinished, test } from 'vitest'
import { removeEnvironment } from '../../documents/environment/change-variables'
import { readDebugDraft } from '../../documents/requests/debug-drafts'
import { useVariablesStore } from '../../documents/variables/variables-store'
import type { Operation } from '../../openapi/document'
import { settingsService } from '../../platform/settings/settings-service'
import { serverOf } from '../../request/model/sending/request-server'
import { openDebugSession } from './open-debug-session'

const api = [{ url: 'https://api.example/v1' }]
const environment = (url = 'https://staging.example/api') => ({ id: 'e', name: 'Staging', url })
/**
 * Gives each opened session a document id of its own, so that a draft saved by one test is not
 * found by the next. `count - 1` is the id of the session opened last.
 */
let count = 0

/**
 * The environment "e" exists from the start but is not active, so a request begins where its
 * document leads.
 */
function open({ servers = api as object[], post = {} as Operation, url = environment().url }) {
  useVariablesStore.setState({ servers: [environment(url)], activeServerId: '', variables: [] })
  const document = { openapi: '3.1.0', servers, paths: { '/pets': { post } } }
  const target = { documentId: `follows-${count++}`, path: '/pets', method: 'post' }
  const session = openDebugSession(target, document as never)!
  onTestFinished(session.end)
  return session
}

test.each<[string, Parameters<typeof open>[0], documented: string, staging: string]>([
  ['a usual one', {}, 'https://api.example/v1/pets', 'https://staging.example/api/pets'],
  [
    'one whose document names no server',
    { servers: [] },
    'http://localhost:8080/pets',
    'https://staging.example/api/pets',
  ],
  [
    'one whose server has a gap',
    { servers: [{ url: 'https://{region}.example' }] },
    'http://localhost:8080/pets',
    'https://staging.example/api/pets',
  ],
  [
    'a GraphQL endpoint with a server of its own',
    { post: { 'x-graphql': { endpoint: 'https://graph.example/graphql' } } },
    'https://graph.example/graphql',
    'https://staging.example/api/graphql',
  ],
  [
    'a WebSocket with a server of its own',
    { post: { 'x-websocket': { url: 'wss://live.example/ws' } } },
    'wss://live.example/ws',
    'wss://staging.example/api/ws',
  ],
  [
    'one below an environment that nobody has chosen',
    { url: 'https://api.example' },
    'https://api.example/v1/pets',
    'https://api.example/pets',
  ],
])(
  '%s opens where its document says, and comes back from an environment',
  (_, options, documented, staging) => {
    const { store, servers, sendTo } = open(options)
    const place = () => {
      const { url, serverId, serverOverrideId } = store.getState()
      // Else its server would be called "Custom URL".
      expect(serverOf(url, servers())?.id).toBe(serverId)
      return [url, serverOverrideId]
    }
    expect(place()).toEqual([documented, null])
    // Only the shared store changes here. The session has to notice by its subscription, and the
    // override stays null because the request merely follows.
    useVariablesStore.setState({ activeServerId: 'e' })
    expect(place()).toEqual([staging, null])
    useVariablesStore.setState({ activeServerId: '' })
    expect(place()).toEqual([documented, null])
    // A choice for this request alone: the address is the same as under the active environment,
    // but the override now holds the id.
    sendTo('e')
    expect(place()).toEqual([staging, 'e'])
    sendTo(null)
    expect(place()).toEqual([documented, null])
    sendTo('e')
    // The override now names an environment that no longer exists. `sync` first sets it to null,
    // and that change makes the store's listener run `sync` again, which moves the address back.
    removeEnvironment('e')
    expect(place()).toEqual([documented, null])
  },
)

test('"Follow global environment" leads back from wherever a request is', () => {
  const { store, sendTo } = open({})
  // This address lies under no known server, so there is no base to take off. It is rebuilt from
  // the operation's path `/pets`: `/deep` is lost, `?a=1` stays.
  store.setState({ url: 'https://else.example/deep/pets?a=1', serverOverrideId: '' })
  sendTo(null)
  expect(store.getState().url).toBe('https://api.example/v1/pets?a=1')
  // As a record has it whose environment is gone.
  store.setState({ url: 'https://gone.example/api/pets' })
  // The override is null already, so the store's listener sees no change. Only the `sync(true)`
  // within `sendTo` finds that the address lies elsewhere.
  sendTo(null)
  expect(store.getState().url).toBe('https://api.example/v1/pets')
  // The way back for an operation with its own endpoint is that endpoint, not the document's
  // server followed by `/pets`.
  const agent = open({ post: { 'x-a2a': { endpoint: 'https://agent.example/a2a' } } })
  agent.sendTo('e')
  agent.sendTo(null)
  expect(agent.store.getState().url).toBe('https://agent.example/a2a')
})

test('what nobody has set for a request alone follows the application’s settings, now and when it is opened again', async () => {
  const { store, tracker, saveDebug } = open({})
  const settings = () => store.getState().settings
  store.getState().setSettings((own) => ({ ...own, timeoutMs: 5 }))
  expect(saveDebug()).toBe(true)
  await settingsService.updateSettings({ strictSSL: false, requestTimeoutMs: 7 })
  // The settings service is shared by the tests of this file, so the values are put back even when
  // an expectation fails.
  onTestFinished(
    async () => void (await settingsService.updateSettings({ strictSSL: true, requestTimeoutMs: 30_000 })),
  )
  // `strictSSL` was never set here and follows; the timeout of 5 is the request's own and does not
  // become 7. The tracker stays at false because the saved state is changed along with the
  // request.
  expect([settings().strictSSL, settings().timeoutMs, tracker.check()]).toEqual([false, 5, false])
  const target = { documentId: `follows-${count - 1}`, path: '/pets', method: 'post' }
  const saved = readDebugDraft(target.documentId, target.path, target.method)
  // Only the request's own setting is in the record, so the others are free to follow the
  // application when it is opened again.
  expect(saved?.request?.settings).toEqual({ timeoutMs: 5 })
})

test('an empty secret is named before anything is sent, unless a script may fill it', async () => {
  const { store, start } = open({})
  const secret = {
    id: 's',
    name: 'apiKey',
    value: '',
    scope: 'globals',
    enabled: true,
    secret: true,
  } as const
  // The token names `sign`, whose value in turn names `apiKey`, so the empty secret has to be
  // found through another variable.
  const header = { id: 'h', name: 'sign', value: 'Key {{apiKey}}', scope: 'globals', enabled: true } as const
  useVariablesStore.setState({ variables: [secret, header] })
  store.getState().setAuth({ type: 'bearer', token: '{{sign}}' })
  await start()
  const { error, isHeldBack } = store.getState()
  expect([error, isHeldBack]).toEqual([
    'The secret "apiKey" is empty. Enter its value among your environments.',
    true,
  ])
  // The script may set the secret before sending, so its emptiness no longer holds the request
  // back. Only the absence of that message is checked, not that the request succeeds.
  store.getState().setScripts({ before: 'pm.globals.set("apiKey", "…")', after: '' })
  await start()
  expect(store.getState().error).not.toContain('apiKey')
})
