import { expect, test } from 'vitest'
import type { JsonObject } from '../../base/record'
import type { OpenApiDocument } from '../../openapi/document'
import type { Protocol } from '../../openapi/operation-protocol'
import { parseSpecCached } from '../../openapi/parse-spec'
import { findOperation } from '../../openapi/reading/operations'
import { updateSpecText } from '../../openapi/update-spec'
import { validateOpenApiDocument } from '../../openapi/validate/validate-document'
import { describeAnswer } from '../../request/model/describe-answer'
import type { SavedDebugRequest } from '../../request/model/saved-debug-request'
import { createScratchRequest, type ScratchRequest } from '../../request/model/scratch-request'
import { suggestOperationPath } from '../../request/model/suggest-operation-path'
import { addScratch } from './add-scratch'

const request = (protocol: Protocol, fields: Partial<SavedDebugRequest>, config?: JsonObject) => {
  const scratch = createScratchRequest('d', protocol)
  const key = `x-${protocol}`
  return {
    ...scratch,
    request: { ...scratch.request, ...fields },
    operation: config
      ? { ...scratch.operation, [key]: { ...(scratch.operation[key] as object), ...config } }
      : scratch.operation,
  }
}

const header = (name: string, value: string): Partial<SavedDebugRequest> => ({
  parameters: [{ name, in: 'header', schema: { type: 'string' } }],
  values: { [`["header","${name}"]`]: { value, enabled: true } },
})

function save(text: string, scratch: ScratchRequest, more: Parameters<typeof addScratch>[3] = {}) {
  const document = parseSpecCached(text) as OpenApiDocument
  const { path, serverUrl } = suggestOperationPath(scratch, undefined, document)
  const method = scratch.request.method.toLowerCase()
  const choice = { path, method, title: scratch.title, folder: null, overwrite: false, serverUrl }
  return updateSpecText(text, addScratch(document, scratch, choice, more).document)
}

const empty = (version: string) => `${version}\ninfo:\n  title: Shop\n  version: 1.0.0\npaths: {}\n`

const message = (body: string, response?: string) => ({
  id: 'a',
  name: 'A',
  type: 'json' as const,
  body,
  response,
})

test.each<[Protocol, ScratchRequest, string[]]>([
  [
    'graphql',
    request('graphql', {
      ...header('Authorization', 'Bearer first-one'),
      url: 'https://shop.test/graphql',
      body: JSON.stringify({
        query: 'mutation { login(password: "second-one") { id } }',
        variables: { password: 'third-one', note: 'It is third-one.' },
      }),
    }),
    [
      'login(password: "{{password}}")',
      "password: '{{password_2}}'",
      'It is {{password_2}}.',
      'bearerAuth: []',
    ],
  ],
  [
    'websocket',
    {
      ...request('websocket', { url: 'wss://joe:first-one@shop.test/live?room=7&access_token=second-one' }),
      messages: [message('{"password": "third-one"}', '{"hello": "kept-one"}')],
    },
    [
      'wss://shop.test/live?room=7\n',
      '"password": "{{password}}"',
      '{"hello": "{{kept}}"}',
      'access_token: []',
    ],
  ],
  [
    'grpc',
    {
      ...request('grpc', header('x-api-key', 'first-one')),
      messages: [message('{"password": "second-one"}', '{"secret": "third-one"}')],
    },
    ['"password": "{{password}}"', 'x-api-key: []'],
  ],
  [
    'mcp',
    request(
      'mcp',
      {
        body: JSON.stringify({
          method: 'tools/call',
          params: { name: 'echo', arguments: { token: 'second-one' } },
        }),
      },
      {
        transport: 'stdio',
        command: 'node',
        args: ['--token', 'third-one'],
        env: { API_TOKEN: 'first-one' },
      },
    ),
    ['method: tools/call', 'name: echo', "token: '{{token}}'", '- <token>', "API_TOKEN: ''"],
  ],
  [
    'a2a',
    request('a2a', {
      ...header('Authorization', 'Bearer first-one'),
      body: JSON.stringify({
        jsonrpc: '2.0',
        id: 1,
        method: 'SendMessage',
        params: { message: { parts: [{ text: 'kept-one' }] }, metadata: { apiKey: 'third-one' } },
      }),
    }),
    ["text: '{{kept}}'", "apiKey: '{{apiKey}}'", 'bearerAuth: []'],
  ],
  [
    'sse',
    request('sse', {
      url: 'https://shop.test/events?topic=a&api_key=first-one',
      ...header('Cookie', 'sid=second-one'),
    }),
    ['name: topic', 'api_key: []', 'sid: []'],
  ],
])('who has only the file of a %s request reads what to send, and no secret', async (_, scratch, told) => {
  const secrets = new Map([['kept-one', 'kept']])
  for (const version of ["swagger: '2.0'", 'openapi: 3.0.3', 'openapi: 3.2.0']) {
    const text = save(empty(version), scratch, { secrets })
    expect(text).not.toMatch(/\w+-one/)
    expect((await validateOpenApiDocument(text)).errors).toEqual([])
    for (const words of told) expect(text).toContain(words)
  }
})

const shop = `openapi: 3.1.0
info: {title: Shop, version: '1'}
servers:
  - url: https://shop.test/v1
  - url: https://staging.shop.test/v1
security:
  - key: []
paths:
  /customers/{customerId}: # ours
    get:
      operationId: getCustomer
      tags: [Customers]
      summary: Get a customer
      description: By number.
      parameters:
        - $ref: '#/components/parameters/Id'
      responses:
        '200':
          description: The customer
          links:
            self: {operationId: getCustomer}
        '404': {description: Unknown}
components:
  parameters:
    Id: {name: customerId, in: path, required: true, schema: {type: integer}}
  securitySchemes:
    key: {type: apiKey, in: header, name: X-Api-Key}
`
const saveAt = (url: string, fields: Partial<SavedDebugRequest> = {}, text = shop) => {
  const scratch = request('http', { ...fields, url })
  const document = parseSpecCached(text) as OpenApiDocument
  const suggestion = suggestOperationPath(scratch, /^.*\/v1/.exec(url)?.[0], document)
  const known = findOperation(document, { path: suggestion.path, method: 'get' })?.operation
  const { title, folder } = known
    ? { title: known.summary!, folder: 'Customers' }
    : { ...scratch, folder: null }
  const choice = { method: 'get', title, folder, overwrite: true, ...suggestion }
  const { document: changed, operation } = addScratch(document, scratch, choice)
  return { text: updateSpecText(text, changed), request: operation['x-korrindal-request'] }
}

test('an operation that is there learns what a request sends, and keeps all else that is said of it', () => {
  const { text, request } = saveAt(
    'https://shop.test/v1/customers/4711?fields=name',
    header('X-Api-Key', 'secret'),
  )
  expect(text).toBe(
    shop.replace(
      "        - $ref: '#/components/parameters/Id'\n",
      `$&        - name: fields
          in: query
          schema:
            type: string
`,
    ),
  )
  expect(request).toMatchObject({
    url: 'https://shop.test/v1/customers/{customerId}?fields=name',
    values: { '["path","customerId"]': { value: '4711', enabled: true } },
  })
})

test('a new operation leads on from the paths, servers and sign-ins that the document has', () => {
  const { text, request } = saveAt('https://staging.shop.test/v1/customers/4711/orders', {
    parameters: ['X-Api-Key', 'Accept', 'User-Agent'].map((name) => ({ name, in: 'header' })),
  })
  expect(text).toBe(
    shop.replace(
      'components:\n',
      `  /customers/{customerId}/orders:
    get:
      summary: New request
      operationId: getCustomersByCustomerIdOrders
      parameters:
        - $ref: '#/components/parameters/Id'
      responses:
        '200':
          description: Successful response
$&`,
    ),
  )
  expect(request).toMatchObject({ url: 'https://staging.shop.test/v1/customers/{customerId}/orders' })
})

test('the answer that was seen is the one that is documented', () => {
  const json = (status: number, body: string) =>
    describeAnswer({ status, statusText: 'Said', headers: { 'Content-Type': 'application/json' }, body })
  const created = json(201, '{"id": 1, "tags": ["a"]}')
  const refused = json(404, '{"error": "No"}')
  const schema = {
    type: 'object',
    properties: { id: { type: 'integer' }, tags: { type: 'array', items: { type: 'string' } } },
  }
  const saved = (text: string, answers: typeof created) => {
    const scratch = request('http', { url: 'https://shop.test/pets' })
    const document = parseSpecCached(save(text, scratch, { answers })) as OpenApiDocument
    return findOperation(document, { path: Object.keys(document.paths!)[0]!, method: 'get' })!.operation
      .responses!
  }
  const text = empty('openapi: 3.1.0')
  expect(saved(text, created)).toEqual({
    201: { description: 'Said', content: { 'application/json': { schema } } },
  })
  expect(Object.keys(saved(text, refused))).toEqual(['200', '404'])
  expect(saved(empty("swagger: '2.0'"), created)).toEqual({ 201: { description: 'Said', schema } })
  // What stands there was written by somebody who knows more.
  const known = saved(
    `${empty('openapi: 3.1.0').replace('paths: {}', "servers: [{url: 'https://shop.test'}]")}paths:
  /pets:
    get:
      responses:
        '201': {description: Mine}
`,
    { ...created, ...refused },
  )
  expect(known).toMatchObject({ 201: { description: 'Mine' }, 404: { description: 'Said' } })
})

test('a document of version 2.0 never says that another server has what was called', () => {
  const old = "swagger: '2.0'\ninfo: {title: Shop, version: '1'}\nhost: shop.test\npaths: {}\n"
  expect(() => saveAt('https://other.test/pets', {}, old)).toThrow('has one server')
  expect(saveAt('https://shop.test/pets', {}, old).text).toContain('/pets:')
})

test('operations with different secrets ask for different variables, those with the same one for the same', () => {
  const scratch = (path: string, password: string) => ({
    ...request('websocket', { url: `wss://shop.test/${path}` }),
    messages: [message(JSON.stringify({ password }))],
  })
  const given = new Map<string, string>()
  const first = save(empty('openapi: 3.1.0'), scratch('a', 'first-one'), { given })
  const isTaken = (name: string) => first.includes(`{{${name}}}`)
  const second = save(first, scratch('b', 'second-one'), { secrets: new Map(given), isTaken, given })
  const third = save(second, scratch('c', 'first-one'), { secrets: new Map(given), isTaken })
  expect(third.match(/\{\{\w+\}\}/g)).toEqual(['{{password}}', '{{password_2}}', '{{password}}'])
})
