// @vitest-environment jsdom
import { expect, onTestFinished, test } from 'vitest'
import type { Services } from '../../bridge/services'
import { openDebugSession } from '../../debugger/session/open-debug-session'
import { useVariablesStore } from '../../documents/variables/variables-store'
import { useEngine } from '../../host/protocol/test/engine-for-tests'
import { serve } from '../../host/protocol/test/servers'
import * as verifiers from '../../host/protocol/test/verifiers'
import { runScenario } from '../../host/scenario/run-scenario'
import type { OpenApiDocument } from '../../openapi/document'
import type { AuthConfig } from '../../request/model/auth/auth-config'
import type { ScenarioDefinition } from '../../scenario/model/plan/scenario-plan'
import { signInsOf } from './sign-ins'

const engine = useEngine()

test('a scenario signs in as the same requests do by hand', async () => {
  const guards = {
    '/orders': verifiers.header('authorization', 'Bearer ann 2'),
    '/invoices': verifiers.digest('SHA-256', 'ann', 'abc'),
    '/reports': verifiers.aws4('ann', 'abc', 'us-east-1', 'execute-api'),
    '/session': verifiers.header('cookie', 'sid=ann'),
    '/nobody': () => false,
  }
  const server = await serve((request, response) =>
    verifiers.guardedBy(guards[request.url as keyof typeof guards])(request, response),
  )
  const oauth2 = { type: 'oauth2', flows: { password: { tokenUrl: 'token', scopes: {} } } }
  const document = {
    servers: [{ url: server }],
    components: { securitySchemes: { staff: oauth2, sid: { type: 'apiKey', in: 'cookie', name: 'sid' } } },
    security: [{ staff: [] }],
    paths: Object.fromEntries(
      Object.keys(guards).map((path) => [
        path,
        { get: path === '/session' ? { security: [{ sid: [] }] } : {} },
      ]),
    ),
  } as unknown as OpenApiDocument
  const signIn = (path: string, auth: Partial<AuthConfig>) => {
    const session = openDebugSession({ documentId: 'd', path, method: 'get' }, document)!
    onTestFinished(session.end)
    session.store.getState().setAuth((now) => ({ ...now, ...auth }))
  }
  const ending = { accessToken: 'ann 1', refreshToken: 'again', expiresAt: Date.now() + 10_000 }
  signIn('/nobody', { oauth2Token: ending, parameters: { accessToken: 'ann 1' } })
  const password = { id: 'p', name: 'password', value: 'abc', scope: 'globals', enabled: true } as const
  useVariablesStore.setState({ variables: [password] })
  signIn('/invoices', {
    ...{ type: 'digest', scheme: undefined },
    parameters: { username: 'ann', password: '{{password}}' },
  })
  const key = { accessKey: 'ann', secretKey: 'abc' }
  signIn('/reports', { type: 'aws4', scheme: undefined, parameters: key })
  signIn('/session', { value: 'ann' })
  const refresh = async () => ({ accessToken: 'ann 2', expiresAt: Date.now() + 3_600_000 })
  window.oauth2Api = { refresh } as Partial<Services['oauth2Api']> as Services['oauth2Api']
  onTestFinished(() => {
    window.oauth2Api = undefined
  })

  const refused = { assertions: [{ name: 'refused', assert: 'status', value: 401 }] }
  const plan = {
    ...{ name: 'All', variables: { baseUrl: server }, stopOnFailure: false },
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
    ...['GET /orders 200', 'GET /invoices 200', 'GET /reports 200', 'GET /session 200', 'GET /nobody 401'],
  ])
  expect(secrets).toEqual(expect.arrayContaining(['ann 2', 'abc']))
})
