import { expect, test } from 'vitest'
import { i18n } from '../../../locales/i18n'
import type { OpenApiDocument, Operation, Parameter } from '../../../openapi/document'
import { operationProtocol, type Protocol } from '../../../openapi/operation-protocol'
import { operationRequest } from '../operation-request'
import { parameterKey } from '../saved-debug-request'
import type { Variable } from '../variables'
import { checkRequest } from './check-request'
import { discoveryConnection } from './discovery-connection'
import { initialRequest } from './initial-request'
import { prepareRequest } from './prepare-request'
import type { PreparedRequest } from './prepared-request'
import type { RequestContext } from './request-context'
import type { RequestState } from './request-state'

interface Case extends Partial<Omit<RequestState, 'values' | 'parameters'>> {
  onDesktop?: boolean
  operation?: Operation
  /** By "location name"; null for a row that is switched off. */
  values?: Record<string, unknown>
  parameters?: string[]
}

const variable = (name: string, value: string): Variable => ({
  id: name,
  name,
  value,
  scope: 'environment',
  enabled: true,
})
const variables = [
  variable('id', 'a/b'),
  variable('count', '9007199254740993'),
  variable('host', 'a.example'),
  variable('marks', 'a < "b"'),
]

/** The request of an operation, with some of it edited. */
function contextOf({ onDesktop = false, operation = {}, values = {}, parameters = [], ...edited }: Case) {
  const document: OpenApiDocument = {
    servers: [{ url: 'https://a.example/v1' }],
    paths: { '/x': { post: operation } },
  }
  const protocol: Protocol = operationProtocol(operation)
  const config = (operation[`x-${protocol}`] ?? {}) as object
  const request = operationRequest(document, { path: '/x', method: 'post' })!
  const opened = initialRequest({
    protocol,
    request,
    config: { ...config },
    summary: '',
    isSaved: false,
    auth: { type: 'none' },
    servers: [],
    activeServerId: '',
  })
  const key = (place: string) => parameterKey(...(place.split(' ') as [string, string]))
  const state: RequestState = {
    ...opened,
    parameters: parameters.map((place): Parameter => {
      const [location, name] = place.split(' ')
      return { in: location, name: name!.replace('*', ''), ...(name!.endsWith('*') && { required: true }) }
    }),
    values: Object.fromEntries(
      Object.entries(values).map(([place, value]) => [key(place), { value, enabled: value !== null }]),
    ),
    ...edited,
  }
  const context: RequestContext = {
    request: state,
    protocol,
    auth: state.auth,
    variables,
    onDesktop,
    t: i18n.t,
    baseUrl: 'https://a.example/v1',
  }
  return context
}

function prepare(given: Case) {
  const context = contextOf(given)
  checkRequest(context)
  return prepareRequest(context)
}

const json = (body: string) => ({ body, bodyType: 'application/json' })

test.each<[string, Case, Partial<PreparedRequest>]>([
  [
    'a browser tab fills in everything itself',
    {
      url: '{{baseUrl}}/pets/{id}?n={{count}}',
      parameters: ['path id'],
      values: {
        'path id': '{{id}}',
        'query q': 'x y',
        'header X-{{id}}': '{{id}}',
        'query off': null,
        'query ': 'unnamed',
      },
      ...json('{"n": {{count}}}'),
    },
    {
      url: 'https://a.example/v1/pets/a%2Fb?n=9007199254740993&q=x+y',
      headers: { 'X-a/b': 'a/b', 'Content-Type': 'application/json' },
      payload: '{"n": 9007199254740993}',
    },
  ],
  [
    'on the desktop the host fills in what scripts may still change',
    {
      onDesktop: true,
      url: 'https://{{host}}/{id}',
      parameters: ['path id'],
      values: { 'path id': '{{id}}', 'query q': '{{id}}' },
      ...json('{"n": {{count}}, "big": 9007199254740993}'),
    },
    {
      url: 'https://a.example/a%2Fb',
      query: { q: '{{id}}' },
      payload: '{"n": {{count}}, "big": 9007199254740993}',
    },
  ],
  [
    'in XML a value arrives as it is, whatever marks it has',
    { body: '<a>{{marks}}<![CDATA[{{marks}}]]></a>', bodyType: 'application/xml' },
    { payload: '<a>a &lt; &quot;b&quot;<![CDATA[a < "b"]]></a>' },
  ],
  [
    'a credential goes where its kind says',
    {
      auth: { type: 'apikey', key: 'k', value: '{{id}}', in: 'query' },
      url: 'https://a.example/?k=old&k=old',
    },
    { url: 'https://a.example/?k=a%2Fb', headers: {} },
  ],
  [
    'a WebSocket has its token in the handshake',
    {
      operation: { 'x-websocket': { url: 'ws://a.example' } },
      auth: { type: 'oauth2', oauth2Token: { accessToken: 't', tokenType: 'bearer' } },
    },
    { url: 'ws://a.example/', headers: { Authorization: 'Bearer t' } },
  ],
  [
    'what is typed there wins over it',
    {
      operation: { 'x-websocket': { url: 'ws://a.example' } },
      auth: { type: 'oauth2', oauth2Token: { accessToken: 't', tokenType: 'bearer' } },
      parameters: ['header authorization'],
      values: { 'header authorization': 'mine' },
    },
    { headers: { authorization: 'mine' } },
  ],
  [
    'a chosen sign-in is no other than it was, whatever the address says',
    {
      auth: { type: 'apikey', key: 'X-Key', value: 'k', in: 'header' },
      url: 'https://ann:word@a.example/',
    },
    { headers: { 'X-Key': 'k' } },
  ],
  [
    'a key beside a sign-in gives way to the one that is typed',
    {
      auth: {
        type: 'none',
        keys: {
          shop: { type: 'apikey', key: 'X-Shop', value: 'documented' },
          door: { type: 'apikey', key: 'X-Door', value: 'documented' },
        },
      },
      values: { 'header x-shop': 'typed' },
    },
    { headers: { 'x-shop': 'typed', 'X-Door': 'documented' } },
  ],
  [
    'of two GraphQL operations the first is meant',
    { operation: { 'x-graphql': {} }, ...json('{"query": "query a {a} query b {b}"}\n') },
    { payload: '{"query": "query a {a} query b {b}", "operationName": "a"}' },
  ],
  [
    'a local process gets neither address nor headers',
    {
      onDesktop: true,
      operation: { 'x-mcp': { transport: 'STDIO', command: 'x' } },
      url: 'nowhere {{x}}',
      auth: { type: 'digest' },
      parameters: ['query q*'],
    },
    { url: '', headers: {}, payload: undefined },
  ],
  [
    'fields of a form that are on',
    {
      bodyType: 'multipart/form-data',
      body: '[{"id":"1","key":"{{id}}","value":"{{id}}","enabled":true},{"id":"2","key":"","value":"","enabled":true},{"id":"3","key":"x","value":"","enabled":false}]',
      values: { 'header content-type': 'text/plain' },
    },
    {
      headers: { 'Content-Type': 'multipart/form-data' },
      payload: [{ id: '1', key: 'a/b', value: 'a/b', enabled: true }],
    },
  ],
  [
    'A2A over HTTP has its members in the address',
    {
      onDesktop: true,
      operation: { 'x-a2a': { binding: 'HTTP+JSON', method: 'GetTask' } },
      url: 'https://a.example/a2a/',
      ...json('{"id": "{{id}}", "historyLength": 5}'),
    },
    {
      url: 'https://a.example/a2a/tasks/a%2Fb?historyLength=5',
      method: 'GET',
      headers: { 'A2A-Version': '1.0', 'Content-Type': 'application/json', Accept: 'application/json' },
      payload: undefined,
    },
  ],
  [
    'A2A over JSON-RPC is sent as typed',
    {
      onDesktop: true,
      operation: { 'x-a2a': { version: '0.3' } },
      url: 'https://a.example/',
      ...json('{"jsonrpc":"2.0","id":{{count}},"method":"message/stream","params":{}}'),
    },
    {
      method: 'POST',
      headers: { 'A2A-Version': '0.3', 'Content-Type': 'application/json', Accept: 'text/event-stream' },
      payload: '{"jsonrpc":"2.0","id":{{count}},"method":"message/stream","params":{}}',
    },
  ],
  [
    'a typed header wins over the user of the address',
    {
      url: 'https://ann:pw@a.example/',
      parameters: ['header Authorization'],
      values: { 'header Authorization': 'mine' },
    },
    { headers: { Authorization: 'mine' } },
  ],
  [
    'a typed token wins over the one that was granted',
    {
      operation: { 'x-websocket': { url: 'ws://a.example' } },
      auth: {
        type: 'oauth2',
        parameters: { accessToken: 'typed' },
        oauth2Token: { accessToken: 'granted' },
      },
    },
    { headers: { Authorization: 'Bearer typed' } },
  ],
])('%s', (_, given, expected) => {
  const prepared = prepare(given)
  expect(prepared).toMatchObject(expected)
  if (expected.headers) expect(prepared.headers).toEqual(expected.headers)
})

test.each<[string, Case]>([
  ['Enter query parameter q.', { parameters: ['query q*'] }],
  ['Required parameter q is disabled.', { parameters: ['query q*'], values: { 'query q': null } }],
  ['Enter path parameter id.', { url: 'https://a.example/{id}' }],
  ...[' ', '.', '..'].map((value): [string, Case] => [
    `With "${value}" as id the path leads to something else.`,
    { url: 'https://a.example/pets/{id}', parameters: ['path id'], values: { 'path id': value } },
  ]),
  [
    'URL is missing the path placeholder for id. Check the request address.',
    { parameters: ['path id'], values: { 'path id': 1 } },
  ],
  ['Variable nope is not defined.', { url: 'https://{{nope}}' }],
  ['Use an HTTP or HTTPS URL.', { url: '/api/v3/pets' }],
  ['Invalid JSON. Check brackets, commas and quotation marks.', json('{')],
  ...[{ ...json('{"a": "{{id}"}') }, { values: { 'query q': '{{id}' } }].map((given): [string, Case] => [
    '{{id}',
    given,
  ]),
  ['Invalid JSON. Check brackets, commas and quotation marks.', { headersText: '{' }],
  ['Additional headers must be a JSON object of string values.', { headersText: '{"a":1}' }],
  ['Request body exceeds 1 MB.', json('x'.repeat(1024 * 1024 + 1))],
  ['Choose a method beside the address first.', { onDesktop: true, operation: { 'x-grpc': {} } }],
  ['Expected form field rows.', { bodyType: 'multipart/form-data', body: '{}' }],
  [
    'Postman scripts require the desktop client; the request was not sent.',
    { scripts: { before: '1', after: '' } },
  ],
  [
    'GraphQL does not run request scripts. Remove the scripts before sending.',
    { operation: { 'x-graphql': {} }, scripts: { before: '1', after: '' }, onDesktop: true },
  ],
  [
    'GraphQL variables must be a valid JSON object. Fix the variables before sending.',
    { operation: { 'x-graphql': {} }, ...json('{"query":"{a}","variables":[]}') },
  ],
  [
    'Invalid GraphQL syntax at line 2, column 3. Check the fields, brackets and punctuation.',
    { operation: { 'x-graphql': {} }, ...json('{"query":"{\\n a"}') },
  ],
  [
    'digest authentication is not available for graphql. Choose another auth type.',
    { operation: { 'x-graphql': {} }, auth: { type: 'digest' } },
  ],
  [
    'gRPC API keys must use metadata headers.',
    {
      onDesktop: true,
      operation: { 'x-grpc': { service: 'a', method: 'b' } },
      auth: { type: 'apikey', key: 'k', value: 'v', in: 'query' },
    },
  ],
  [
    'Enter X-App.',
    { auth: { type: 'none', keys: { app: { type: 'apikey', key: 'X-App', forgotten: ['value'] } } } },
  ],
  ['GRPC debugging requires the desktop client.', { operation: { 'x-grpc': {} } }],
  ['A2A requires application/json.', { operation: { 'x-a2a': {} }, bodyType: 'text/plain' }],
  [
    'A2A GetTask requires id.',
    { operation: { 'x-a2a': { binding: 'HTTP+JSON', method: 'GetTask' } }, ...json('{}') },
  ],
])('%s', (message, given) => {
  expect(() => prepare(given)).toThrow(message)
})

test('discovery has its token where the token says, in place of any other', () => {
  const connect = (operation: Operation, parameters: Record<string, string>, oauth2Token = {}) => {
    const auth = { type: 'oauth2', parameters, oauth2Token: { accessToken: 't', ...oauth2Token } } as const
    const values = { 'header authorization': 'typed' }
    return discoveryConnection(contextOf({ operation, auth, values, parameters: ['header authorization'] }))
  }
  const mcp = { 'x-mcp': { endpoint: 'https://a.example/mcp' } }
  const grpc = { 'x-grpc': { address: 'a.example:1' } }
  expect([
    connect(mcp, { addTokenTo: 'queryParams' }).url,
    connect(mcp, { headerPrefix: 'MAC' }, { tokenType: 'DPoP' }).headers,
    connect(grpc, {}, { tokenType: 'DPoP' }).headers,
  ]).toEqual([
    'https://a.example/mcp?access_token=t',
    { Authorization: 'MAC t' },
    { Authorization: 'DPoP t' },
  ])
  expect(() => connect(grpc, { addTokenTo: 'queryParams' })).toThrow('must use metadata headers')
})
