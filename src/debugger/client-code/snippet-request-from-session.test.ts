/*
 * Checks the snippet request mostly by the curl program that comes of it. A partial state is laid
 * over defaults, put into a store and a minimal session, converted, and generated as shell code.
 * The cases cover what is sent, which variables stay names, what is hidden from onlookers, forms,
 * and input that is refused.
 */
import { expect, test } from 'vitest'
import type { Parameter } from '../../openapi/document'
import type { RequestState } from '../../request/model/sending/request-state'
import { collectValues } from '../../request/model/sending/request-values'
import { sendable } from '../../snippets/client-code'
import { generate } from '../../snippets/generate'
import type { DebugSession } from '../session/debug-session'
import { createDebugSessionStore } from '../session/debug-session-store'
import { snippetRequestFromSession } from './snippet-request-from-session'

const translate = (key: string) => key

/**
 * The state is spread last, so a case names only what differs from a plain JSON POST.
 */
function requestOf(state: Partial<RequestState>, hidesSecrets = false) {
  const parameters: Parameter[] = state.parameters ?? []
  const store = createDebugSessionStore({
    requestMethod: 'POST',
    headersText: '{}',
    auth: { type: 'none' },
    values: {},
    parameters,
    settings: {},
    body: '',
    bodyType: 'application/json',
    url: 'https://a.example/pets',
    ...state,
  } as RequestState)
  const requestValues = () => collectValues(parameters, state.values ?? {}, translate)
  const parsed = { doc: {}, op: {} }
  // Only `plain` has a value. Any other name gives undefined and has to stay in braces.
  const knownValue = (name: string) => ({ plain: 'a "b"&c' })[name]
  const session = {
    store,
    parsed,
    protocol: 'http',
    requestValues,
    knownValue,
  } as Partial<DebugSession> as DebugSession
  return snippetRequestFromSession(session, translate, hidesSecrets)
}
const curl = (state: Partial<RequestState>, hidesSecrets?: boolean) =>
  generate({ language: 'shell', client: 'curl', request: sendable(requestOf(state, hidesSecrets)) })

test('the program sends what the request would: address, values, credentials, and every digit', () => {
  // The address says page=1 and the parameter says 2: the typed one is dropped and page=2 goes to
  // the end, while both `tag` values and the bare `flag` keep their order.
  const program = curl({
    url: 'https://a.example/pets/{id}?page=1&tag=a&flag&tag=b',
    parameters: [
      { name: 'sid', in: 'cookie', example: 'a b=c%20' },
      { name: 'id', in: 'path', example: 7 },
      { name: 'page', in: 'query', example: 2 },
    ],
    auth: { type: 'bearer', token: '{{token}}' },
    body: '{"n": 9007199254740993}',
  })
  expect(program).toContain("'https://a.example/pets/7?tag=a&flag&tag=b&page=2'")
  // The space, the `=` and the `%20` of a cookie stay as they were typed, without further
  // encoding.
  expect(program).toContain("'Cookie: sid=a b=c%20'")
  expect(program).toContain("'Authorization: Bearer {{token}}'")
  expect(program).toContain(`'{"n": 9007199254740993}'`)
  expect(program).toContain("'Content-Type: application/json'")
  expect(program).not.toContain('--path-as-is')
  // Without the option curl would shorten /a/../b to /b. The plain address above does without it.
  expect(curl({ url: 'https://a.example/a/../b' })).toMatch(/--path-as-is.*\/a\/\.\.\/b'/s)
})

test('the program has the values of variables, and the names of those that its reader fills in', () => {
  const program = curl({
    url: 'https://a.example/{{slash}}?q={{plain}}',
    auth: { type: 'basic', username: 'me', password: '{{pass}}' },
    body: '{"a": "{{plain}}", "n": {{count}}}',
  })
  // The same value is written by where it stands: percent-encoded in the query, with escaped
  // quotes in a JSON string. `{{slash}}` and `{{count}}` have no value and stay.
  expect(program).toContain("'https://a.example/{{slash}}?q=a%20%22b%22%26c'")
  // One open part leaves the whole pair open, as a single name.
  expect(program).toContain("--user '{{me:pass}}'")
  expect(program).toContain(`'{"a": "a \\"b\\"&c", "n": {{count}}}'`)
})

// Each case has a secret in another place, and what should be shown there. The last two show a
// neighbour that isn't secret and has to survive.
test.each<[state: Partial<RequestState>, shown: string]>([
  [{ auth: { type: 'bearer', token: 'sesame-77' } }, "'Authorization: Bearer {{token}}'"],
  [{ auth: { type: 'basic', username: 'me', password: 'sesame-77' } }, "--user '{{me:password}}'"],
  [
    {
      auth: {
        type: 'bearer',
        token: '{{token}}',
        keys: { app: { type: 'apikey', key: 'X-App', value: 'sesame-77' } },
      },
    },
    "'X-App: {{app}}'",
  ],
  [{ auth: { type: 'apikey', key: 'X-Key', value: 'sesame-77' } }, "'X-Key: {{apiKey}}'"],
  [{ headersText: '{"X-Api-Key": "sesame-77", "X-Trace": "on"}' }, "'X-Trace: on'"],
  [{ url: 'https://a.example/pets?api_key=sesame-77&page=2' }, '&page=2'],
])('what signs in with %j is only a name for whoever looks on', (state, shown) => {
  const program = curl(state, true)
  expect(program).not.toMatch(/sesame|c2VzYW1l/)
  expect(program).toContain(shown)
  // The same state without hiding has the credential, so its absence above comes from hiding and
  // not from a request that never had it.
  expect(curl(state)).toMatch(/sesame-77|Basic bWU6/)
})

test('a form sends its fields', () => {
  // A repeated key has to arrive twice, and a row that is switched off not at all.
  const rows = [
    { id: '1', key: 'tag', value: 'a', enabled: true },
    { id: '2', key: 'tag', value: 'b', enabled: true },
    { id: '3', key: 'off', value: 'c', enabled: false },
  ]
  const body = JSON.stringify(rows)
  expect(curl({ bodyType: 'application/x-www-form-urlencoded', body })).toContain("'tag=a&tag=b'")
  const files = [{ name: 'rex.png', path: '/tmp/rex.png' }]
  const picture = JSON.stringify([{ id: '1', key: 'picture', value: '', enabled: true, file: true, files }])
  expect(curl({ bodyType: 'multipart/form-data', body: picture })).toContain('picture=@')
})

// The translation gives back its key, so the key is the message to expect.
test.each([
  ['an address of another kind', { url: 'ftp://a.example' }, 'debug.errors.invalidBaseUrl'],
  ['headers that are a list', { headersText: '["a"]' }, 'debug.errors.headersObject'],
  ['a body that is no JSON', { body: '{' }, 'debug.schemaEditor.validJson'],
])('%s is refused with a reason', (_, state, message) => {
  // Wrapped in a function, since the error comes while the request is built, before any program is
  // generated.
  expect(() => requestOf(state)).toThrow(message)
})
