import { expect, test } from 'vitest'
import type { OpenApiDocument } from '../../openapi/document'
import { operationProtocol, PROTOCOLS } from '../../openapi/operation-protocol'
import { validateOpenApiDocument } from '../../openapi/validate/validate-document'
import { addOperationToDocument, type NewOperation } from './add-operation'
import { operationToRequest } from './operation-to-request'
import { requestToOperation } from './request-to-operation'
import { createScratchRequest } from './scratch-request'
import { suggestOperationPath } from './suggest-operation-path'

const http = (url: string, more = {}) => {
  const scratch = createScratchRequest('d1', 'http')
  return { ...scratch, request: { ...scratch.request, url, ...more } }
}

test.each(PROTOCOLS)(
  'a new %s request is an operation that a document takes, and comes back whole',
  async (protocol) => {
    const scratch = createScratchRequest('d1', protocol, { labels: { summary: 'New', messageName: 'First' } })
    const operation = requestToOperation(scratch)
    expect(operationProtocol(operation)).toBe(protocol)
    const { path } = suggestOperationPath(scratch)
    const document = addOperationToDocument(
      { openapi: '3.2.0', info: { title: 'T', version: '1' } },
      { path, method: scratch.method, operation },
    )
    expect((await validateOpenApiDocument(document)).errors).toEqual([])

    const back = operationToRequest(scratch, operation)
    expect(back.request).toEqual(scratch.request)
    expect(back.messages).toEqual(scratch.messages)
    expect(requestToOperation({ ...scratch, ...back, request: scratch.request })).toEqual(operation)
  },
)

test('only named parameters join the operation, all stay in the request', () => {
  const parameters = [{ name: ' ', in: 'query' }, { name: 'limit', in: 'query' }, { $ref: '#/x' }]
  const operation = requestToOperation(http('{{baseUrl}}/pets', { parameters }), {
    path: '/pets',
    method: 'get',
  })
  expect(operation.parameters).toEqual(parameters.slice(1))
  expect(operation['x-korrindal-request']).toMatchObject({ url: '{{baseUrl}}/pets', parameters })
  expect(operation.servers).toBeUndefined()
})

test.each([
  ['https://a.example/v1', 'https://a.example/v1/pets?limit={{n}}'],
  [undefined, 'https://a.example/pets?limit={{n}}'],
])('a request aimed at a path of %s', (serverUrl, url) => {
  const request = http('https://me:secret@a.example/v1/pets?limit={{n}}#top')
  const operation = requestToOperation(request, { serverUrl, path: '/pets', method: 'get' })
  expect(operation.servers).toEqual([{ url: serverUrl ?? 'https://a.example' }])
  expect(operation['x-korrindal-request']).toMatchObject({ url, method: 'GET' })
})

test('a query in the URL is described by parameters, and keeps its values and its key for itself', () => {
  const parameters = [{ name: 'sort', in: 'query' }]
  const url = '{{baseUrl}}/pets?sort=up&limit=5&key=secret&tag=a&tag=b&{{more}}'
  const operation = requestToOperation(http(url, { parameters }), { path: '/pets', method: 'get' })
  expect(operation.parameters).toEqual([
    ...parameters,
    { name: 'limit', in: 'query', schema: { type: 'integer' } },
    { name: 'tag', in: 'query', schema: { type: 'array', items: { type: 'string' } } },
  ])
  expect(operation['x-korrindal-request']).toMatchObject({ url, parameters })
})

const form = (fields: object[]) =>
  JSON.stringify(fields.map((field, id) => ({ id: `${id}`, value: '', enabled: true, ...field })))

test.each([
  [
    'application/json',
    '{"name": "Rex", "age": 3, "mother": null, "type": ["a", 1]}',
    {
      type: 'object',
      properties: {
        name: { type: 'string' },
        age: { type: 'integer' },
        mother: {},
        type: { type: 'array', items: {} },
      },
    },
  ],
  ['application/json', '{"age": {{age}}}', {}],
  ['application/xml', '<pet/>', { type: 'string' }],
  [
    'multipart/form-data',
    form([
      { key: 'photo', file: true },
      { key: 'tag', value: 'a' },
      { key: 'tag', value: '1' },
      { key: 'off', enabled: false },
    ]),
    {
      type: 'object',
      properties: {
        photo: { type: 'string', format: 'binary' },
        tag: { type: 'array', items: { type: 'string' } },
      },
    },
  ],
])('a body of %s is described by its types: %s', (bodyType, body, schema) => {
  const request = http('http://a.example/pets', { body, bodyType })
  const operation = requestToOperation(request, { path: '/pets', method: 'post' })
  expect(operation.requestBody).toEqual({ content: { [bodyType]: { schema } } })
  expect(requestToOperation(request).requestBody).toBeUndefined()
})

test("a variable in the URL becomes the value of the path's parameter", () => {
  const request = http('https://a.example/pets/{{id}}')
  const operation = requestToOperation(request, { path: '/pets/{id}', method: 'get' })
  expect(operation['x-korrindal-request']).toMatchObject({
    url: 'https://a.example/pets/{id}',
    values: { '["path","id"]': { value: '{{id}}', enabled: true } },
  })
})

test.each([
  [
    'http',
    'https://a.example/v1/pets/{id}?x=1',
    'https://a.example/v1/',
    '/pets/{id}',
    'https://a.example/v1',
  ],
  ['http', 'https://a.example/v1', 'https://a.example/v1', '/', 'https://a.example/v1'],
  ['http', 'https://a.example/pets/{{id}}', undefined, '/pets/{id}', 'https://a.example'],
  ['sse', 'https://me:secret@a.example/v1', 'https://b.example', '/v1', 'https://a.example'],
  ['websocket', 'ws://a.example/api/live', 'http://a.example/api', '/live', undefined],
  ['http', '{{baseUrl}}/pets?a=1', 'https://a.example', '/pets', undefined],
  ['http', 'ftp://a.example/pets', undefined, '/resource', undefined],
  ['grpc', 'localhost:50051', 'https://a.example', '/grpc', undefined],
] as const)('%s %s on %s goes to %s', (protocol, url, server, path, serverUrl) => {
  const scratch = createScratchRequest('d1', protocol)
  const suggestion = suggestOperationPath({ ...scratch, request: { ...scratch.request, url } }, server)
  expect(suggestion).toEqual({ path, serverUrl })
})

const shop: OpenApiDocument = { openapi: '3.1.0', tags: [{ name: 'Pets' }], paths: { '/pets': { get: {} } } }

test('an operation joins a document in a new folder and leaves the rest alone', () => {
  const before = structuredClone(shop)
  const operation = { summary: 'Buy', tags: ['old'], 'x-korrindal-request': {}, externalUrl: 'x' }
  const document = addOperationToDocument(shop, {
    path: ' pets ',
    method: 'POST',
    operation,
    folder: 'B',
    newFolders: [{ name: ' A ' }, { name: 'B', parent: 'A' }],
  })
  expect(document).toEqual({
    openapi: '3.1.0',
    tags: [{ name: 'Pets' }, { name: 'A' }, { name: 'B', 'x-parent': 'A' }],
    paths: { '/pets': { get: {}, post: { summary: 'Buy', tags: ['B'] } } },
  })
  expect(shop).toEqual(before)
})

test('a method that only 3.2 knows takes the document there', () => {
  const added = { path: '/pets', method: 'copy' }
  expect(addOperationToDocument(shop, added)).toMatchObject({
    openapi: '3.2.0',
    paths: { '/pets': { additionalOperations: { COPY: { tags: [] } } } },
  })
  // Its schemas would mean something else.
  expect(() => addOperationToDocument({ ...shop, openapi: '3.0.3' }, added)).toThrow('Upgrade the document')
  expect(() => addOperationToDocument({ swagger: '2.0' }, added)).toThrow('Upgrade the document')
})

test.each([
  [{ method: 'GET /x' }, 'Unsupported HTTP method "GET /x".'],
  [{ path: ' ' }, 'Path is required.'],
  [{ method: 'get' }, 'GET /pets already exists.'],
  [{ newFolders: [{ name: 'Pets' }] }, 'Folder already exists or has no name: Pets'],
  [{ newFolders: [{ name: 'B', parent: 'A' }, { name: 'A' }] }, 'Parent folder does not exist: A'],
])('%j is refused', (wrong: Partial<NewOperation>, reason) => {
  expect(() => addOperationToDocument(shop, { path: '/pets', method: 'put', ...wrong })).toThrow(reason)
})

test('an existing operation is replaced when asked', () => {
  const added = { path: '/pets', method: 'get', operation: { summary: 'New' }, overwrite: true }
  expect(addOperationToDocument(shop, added).paths!['/pets']!.get).toEqual({ summary: 'New', tags: [] })
})
