// @vitest-environment jsdom
import { expect, onTestFinished, test, vi } from 'vitest'
import type { Services } from '../../bridge/services'
import { openDebugSession } from '../../debugger/session/open-debug-session'
import { connectPage } from '../../debugger/session/test/connect-page'
import { useVariablesStore } from '../../documents/variables/variables-store'
import { authOf } from '../../host/dev-mcp/sign-in'
import { serveProtocol } from '../../host/protocol/serve-protocol'
import { useEngine } from '../../host/protocol/test/engine-for-tests'
import { serve } from '../../host/protocol/test/servers'
import { judgedSignIns } from '../../host/protocol/test/sign-ins'
import * as verifiers from '../../host/protocol/test/verifiers'
import { runScenario } from '../../host/scenario/run-scenario'
import { serveSettings } from '../../host/settings/serve-settings'
import { hostForTests } from '../../host/test/host-for-tests'
import type { OpenApiDocument } from '../../openapi/document'
import type { AuthConfig } from '../../request/model/auth/auth-config'
import type { ScenarioDefinition } from '../../scenario/model/plan/scenario-plan'
import { signInsOf } from './sign-ins'

/**
 * Checks that a scenario signs in to a server just as requests sent by hand do. Real local servers
 * judge each request with a verifier and answer 200 or 401. The sign-ins are entered in debug
 * sessions, `signInsOf` collects them for a plan, and `runScenario` sends the steps with them. The
 * sign-ins must therefore be set before `signInsOf` is called. All tests share one engine.
 */
const engine = useEngine()

test('a scenario signs in as the same requests do by hand', async () => {
  const app = verifiers.header('x-app', 'pets')
  const key = verifiers.query('key', 'abc')
  // One guard for each path. The same keys also make the paths of the document and the steps of
  // the plan, so a new entry is tested without further work, apart from its sign-in and its
  // expected line.
  const guards: Record<string, typeof app> = {
    '/orders': verifiers.header('authorization', 'Bearer ann 2'),
    '/invoices': verifiers.digest('SHA-256', 'ann', 'abc'),
    '/reports': verifiers.aws4('ann', 'abc', 'us-east-1', 'execute-api'),
    '/session': verifiers.header('cookie', 'sid=ann'),
    '/stock': verifiers.header('authorization', `Basic ${btoa('ann:abc')}`),
    '/both': (signed) => app(signed) && key(signed),
    '/nobody': verifiers.header('authorization', 'Bearer ann 2'),
  }
  const server = await serve((request, response) =>
    verifiers.guardedBy(guards[request.url!.replace(/\?.*/, '')]!)(request, response),
  )
  const oauth2 = { type: 'oauth2', flows: { password: { tokenUrl: 'token', scopes: {} } } }
  // Only these two paths name their own security. The others fall under the `staff` scheme of the
  // whole document.
  const own: Record<string, object> = { '/session': { sid: [] }, '/both': { app: [], key: [] } }
  const document = {
    servers: [{ url: server }],
    components: {
      securitySchemes: {
        staff: oauth2,
        sid: { type: 'apiKey', in: 'cookie', name: 'sid' },
        app: { type: 'apiKey', in: 'header', name: 'X-App' },
        key: { type: 'apiKey', in: 'query', name: 'key' },
      },
    },
    security: [{ staff: [] }],
    paths: Object.fromEntries(
      Object.keys(guards).map((path) => [path, { get: own[path] ? { security: [own[path]] } : {} }]),
    ),
  } as unknown as OpenApiDocument
  // Enters a sign-in as a user would, for one operation. It is laid over what the session already
  // has, so members not given here, such as the scheme, stay.
  const signIn = (path: string, auth: Partial<AuthConfig>) => {
    const session = openDebugSession({ documentId: 'd', path, method: 'get' }, document)!
    onTestFinished(session.end)
    session.store.getState().setAuth((now) => ({ ...now, ...auth }))
  }
  // This token ends in ten seconds and no guard accepts it. Only the token that `refresh` hands
  // out, 'ann 2', opens '/orders', so a 200 there proves the renewal.
  const ending = { accessToken: 'ann 1', refreshToken: 'again', expiresAt: Date.now() + 10_000 }
  // Entered at '/nobody' but needed at '/orders': both use the `staff` scheme, so a token given at
  // one must serve the other.
  signIn('/nobody', { oauth2Token: ending, parameters: { accessToken: 'ann 1' } })
  const password = { id: 'p', name: 'password', scope: 'environment', enabled: true } as const
  useVariablesStore.setState({
    servers: [{ id: 'mine', name: 'Mine', url: server }],
    activeServerId: 'mine',
    variables: [{ ...password, value: 'abc', serverId: 'mine' }],
  })
  onTestFinished(() => void useVariablesStore.setState({ servers: [], activeServerId: '' }))
  // An undefined scheme unties the sign-in from `staff`, which the document asks for here.
  // `{{password}}` is filled from the environment of the active server and becomes 'abc'.
  signIn('/invoices', {
    type: 'digest',
    scheme: undefined,
    parameters: { username: 'ann', password: '{{password}}' },
  })
  const parameters = { accessKey: 'ann', secretKey: 'abc' }
  signIn('/reports', { type: 'aws4', scheme: undefined, parameters })
  signIn('/session', { value: 'ann' })
  signIn('/stock', { type: 'basic', scheme: undefined, username: 'ann', password: '{{password}}' })
  // This operation needs two schemes at once. The header gets its value directly, while the query
  // key stands under its own name in `keys`.
  signIn('/both', { value: 'pets', keys: { key: { type: 'apikey', key: 'key', in: 'query', value: 'abc' } } })
  const refresh = async () => ({ accessToken: 'ann 2', expiresAt: Date.now() + 3_600_000 })
  window.oauth2Api = { refresh } as Partial<Services['oauth2Api']> as Services['oauth2Api']
  onTestFinished(() => {
    window.oauth2Api = undefined
  })

  // This step expects to be refused. Its guard takes the same token as '/orders', so the 401 below
  // shows that the step was sent without it.
  const refused = { assertions: [{ name: 'refused', assert: 'status', value: 401 }] }
  const plan = {
    name: 'All',
    variables: { baseUrl: server },
    stopOnFailure: false,
    steps: Object.keys(guards).map((path) => ({
      ref: `GET ${path}`,
      request: path === '/nobody' ? refused : {},
    })),
  } as ScenarioDefinition
  const { signIns, secrets } = await signInsOf(plan, document, 'd', server)
  const report = await runScenario(
    { scenario: plan, spec: document, config: { timeout: 10_000, requester: {} }, signIns },
    { engine, folder: '', network: {} },
    new AbortController().signal,
    () => {},
  )
  expect(report.steps.map(({ ref, response }) => `${ref} ${response?.status}`)).toEqual([
    ...[
      'GET /orders 200',
      'GET /invoices 200',
      'GET /reports 200',
      'GET /session 200',
      'GET /stock 200',
      'GET /both 200',
      'GET /nobody 401',
    ],
  ])
  // Secrets include what was derived on the way, such as the renewed token and the encoded Basic
  // header, and not only what was typed.
  expect(secrets).toEqual(expect.arrayContaining(['ann 2', 'abc', `Basic ${btoa('ann:abc')}`]))
})

/** Two requests with one sign-in, sent by hand at once, and a scenario with both. */
async function signInEverywhere(
  verify: Parameters<typeof verifiers.guardedBy>[0],
  auth: AuthConfig,
  more = {},
) {
  // The debug sessions reach the shared engine through this host, while the scenario below is
  // given the engine directly.
  const { host } = hostForTests()
  serveProtocol(host, engine)
  serveSettings(host)
  connectPage(host)
  const server = await serve(verifiers.guardedBy(verify))
  const requestBody = { content: { 'application/json': { example: { name: 'Rex' } } } }
  const places = ['/a', '/b'].map((path) => ({ path, method: 'post' }))
  const paths = Object.fromEntries(places.map(({ path }) => [path, { post: { requestBody } }]))
  const document = { servers: [{ url: server }], paths, ...more } as unknown as OpenApiDocument
  // With the address of its server in the id, a case has a document of its own and doesn't meet
  // the sign-ins of another server.
  const documentId = `everywhere-${server}`
  const sessions = places.map((place) => openDebugSession({ documentId, ...place }, document)!)
  for (const { store, end } of sessions) {
    onTestFinished(end)
    // Keeps the scheme of a session that has one, as with `staff` in the last test. Without one
    // nothing is spread, and `auth` stands as given.
    store.getState().setAuth(({ scheme }) => ({ ...auth, ...(scheme !== undefined && { scheme }) }))
  }
  // Both requests start together, so neither can rely on the other having finished its sign-in.
  await Promise.all(sessions.map(({ start }) => start()))
  const plan = {
    name: 'Both',
    variables: { baseUrl: server },
    steps: places.map(({ path }) => ({
      ref: `POST ${path}`,
      request: { values: { body: { name: 'Rex' } } },
    })),
  } as unknown as ScenarioDefinition
  const { signIns } = await signInsOf(plan, document, documentId, server)
  const { steps } = await runScenario(
    { scenario: plan, spec: document, config: { timeout: 10_000, requester: {} }, signIns },
    { engine, folder: '', network: {} },
    new AbortController().signal,
    () => {},
  )
  // First the two requests sent by hand, then the two steps. An error takes the place of the
  // status, so a failed comparison shows the reason.
  return [
    ...sessions.map(({ store }) => store.getState().error || store.getState().result?.status),
    ...steps.map(({ error, response }) => error || response?.status),
  ]
}

test.each(judgedSignIns)(
  '$type: by hand, at once and in a scenario it is the same person',
  async (given, verify) => {
    expect(await signInEverywhere(verify, authOf(given)!)).toEqual([200, 200, 200, 200])
  },
)

test('a token that ends is followed by one other, for all who need it', async () => {
  const refresh = vi.fn(async () => ({ accessToken: 'tom 2', expiresAt: Date.now() + 3_600_000 }))
  window.oauth2Api = { refresh } as Partial<Services['oauth2Api']> as Services['oauth2Api']
  onTestFinished(() => {
    window.oauth2Api = undefined
  })
  const oauth2 = { type: 'oauth2', flows: { password: { tokenUrl: 'token', scopes: {} } } }
  // The token has one second left and the server accepts only its successor, so all four requests
  // depend on the renewal.
  const ending = { accessToken: 'tom 1', refreshToken: 'once', expiresAt: Date.now() + 1000 }
  const auth: AuthConfig = { type: 'oauth2', oauth2Token: ending, parameters: { accessToken: 'tom 1' } }
  const verify = verifiers.header('authorization', 'Bearer tom 2')
  // Goes into the document as `more` and puts both operations under one scheme, which is what lets
  // them share the token.
  const asked = { components: { securitySchemes: { staff: oauth2 } }, security: [{ staff: [] }] }
  expect(await signInEverywhere(verify, auth, asked)).toEqual([200, 200, 200, 200])
  // Four requests needed the new token, two of them at the same moment, and still it was fetched
  // once.
  expect(refresh).toHaveBeenCalledOnce()
})
