import { expect, test } from 'vitest'
import type { AuthConfig } from '../../../request/model/auth/auth-config'
import type { ScenarioRequest } from '../plan/scenario-plan'
import { takesSignIn } from './step-sign-in'

const bearer: AuthConfig = { type: 'bearer', token: 't' }
const key = (name: string): AuthConfig => ({ type: 'apikey', key: name, value: 'k' })

test.each<[string, ScenarioRequest, AuthConfig, boolean]>([
  ['that says nothing', {}, bearer, true],
  ['with headers of its own', { values: { header: { 'X-Id': '1' } } }, bearer, true],
  ['that brings a token', { values: { header: { authorization: 'Bearer {{other}}' } } }, bearer, false],
  ['that brings the key in its query', { values: { query: { API_KEY: '1' } } }, key('api_key'), false],
  ['that brings the key as a cookie', { values: { cookie: { sid: '1' } } }, key('SID'), false],
  ['that brings another key', { values: { query: { page: '1' } } }, key('api_key'), true],
  [
    'that wants to be refused',
    { assertions: [{ name: 'no entry', assert: 'status', value: 401 } as never] },
    bearer,
    false,
  ],
  [
    'that wants to go well',
    { assertions: [{ name: 'fine', assert: 'status', value: 200 } as never] },
    bearer,
    true,
  ],
])('a step %s', (_, request, auth, expected) => {
  expect(takesSignIn({ request } as never, auth)).toBe(expected)
})
