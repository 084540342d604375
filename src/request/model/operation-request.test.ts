/*
 * Checks the way from an operation in a document to a request and back again, mostly by running
 * both directions and comparing the result with the operation as it was written. The helper at the
 * top strings the steps together: operationRequest reads the whole document, requestToOperation
 * turns the request into an edited operation, and documentOperation fits that into the document as
 * written. Further tests look at one direction alone: parameters, servers, form fields, exact
 * digits and body types. Several of them share one small shop document, which no test changes.
 */
import { expect, test } from 'vitest'
import { largeDocument } from '../../../bench/large-document'
import type { OpenApiDocument, Operation } from '../../openapi/document'
import { operationProtocol } from '../../openapi/operation-protocol'
import { parseSpecCached, parseYaml } from '../../openapi/parse-spec'
import { getOperation, listOperations } from '../../openapi/path-item'
import { wholeOf } from '../../openapi/reading/whole-document'
import type { MessageGroup } from './message-group'
import { documentOperation, operationRequest } from './operation-request'
import { parameterExample } from './parameter-example'
import { requestToOperation } from './request-to-operation'

/** Every operation as a request, and back. */
function throughRequests(document: OpenApiDocument) {
  return Object.entries(document.paths!).flatMap(([path, pathItem]) =>
    listOperations(pathItem).map(([method, operation]) => {
      const place = { path, method }
      // Reading needs the whole document, while documentOperation below gets the plain one, since
      // it has to restore references and 2.0 spellings as they stand there.
      const request = operationRequest(wholeOf(document), place)!
      const protocol = operationProtocol(operation)
      // A request has no member for messages, so they are handed over separately; without this the
      // websocket case would come back without its list.
      const { messages } = (operation[`x-${protocol}`] ?? {}) as { messages?: MessageGroup[] }
      const edited = requestToOperation({ protocol, operation, request, messages })
      return { operation, request, back: documentOperation(document, place, edited) }
    }),
  )
}

test('every operation of a large document comes back equal, member by member', () => {
  const all = throughRequests(JSON.parse(largeDocument()))
  // An empty list would pass both checks below, so the number of operations is checked first.
  expect(all.length).toBeGreaterThan(1000)
  // Comparing text also catches members that changed their order, which toEqual would let pass.
  expect(all.filter(({ operation, back }) => JSON.stringify(back) !== JSON.stringify(operation))).toEqual([])
  expect(all.flatMap(({ request }) => request.parameters).filter(({ $ref }) => $ref)).toEqual([])
})

/**
 * Each oddity here serves a test: Limit reaches Size through a second reference, trace stands at
 * the path and at the operation, one reference leads nowhere, PURGE has a server of its own, and
 * /orders is a reference as a whole.
 */
const shop: OpenApiDocument = parseYaml(`
openapi: 3.2.0
servers: [{ url: https://shop.example/v1 }]
paths:
  /pets/{id}:
    parameters:
      - $ref: '#/components/parameters/Id'
      - { name: trace, in: header, schema: { type: string } }
    get:
      parameters:
        - { $ref: '#/components/parameters/Limit', description: Ours }
        - { name: trace, in: header, required: true }
        - { $ref: 'other.yaml#/Missing' }
    query: {}
    additionalOperations:
      PURGE: { servers: [{ url: http://cache.example }] }
  /orders:
    $ref: '#/components/pathItems/Orders'
  /upload:
    post:
      requestBody: { $ref: '#/components/requestBodies/Upload' }
components:
  parameters:
    Id: { name: id, in: path, required: true }
    Limit: { $ref: '#/components/parameters/Size' }
    Size: { name: limit, in: query, description: Theirs, example: 5 }
  pathItems:
    Orders: { get: { parameters: [{ $ref: '#/components/parameters/Size' }] } }
  requestBodies:
    Upload:
      content:
        multipart/form-data:
          examples: { one: { $ref: '#/components/examples/One' } }
  examples:
    One: { value: { title: Rex, tags: [a, b] } }
`) as OpenApiDocument

/**
 * The assertion holds only for operations that the shop has; a missing one is asked for directly,
 * as in the test of delete below.
 */
const requestOf = (path: string, method: string) => operationRequest(shop, { path, method })!

test("a request has its path's parameters and its own, references resolved", () => {
  // The path's trace gives way to the operation's own, which has the same name and location, so
  // only id is inherited and stands first. The description beside the reference wins over the one
  // of Size, whose example 5 still comes through. A reference that cannot be resolved stays in the
  // list as it is.
  expect(requestOf('/pets/{id}', 'get').parameters).toEqual([
    { name: 'id', in: 'path', required: true },
    { name: 'limit', in: 'query', description: 'Ours', example: 5 },
    { name: 'trace', in: 'header', required: true },
    { $ref: 'other.yaml#/Missing' },
  ])
  expect(requestOf('/orders', 'get').parameters).toMatchObject([{ name: 'limit' }])
})

test('unusual methods and their servers count', () => {
  expect(requestOf('/pets/{id}', 'query')).toMatchObject({
    method: 'QUERY',
    url: 'https://shop.example/v1/pets/{id}',
  })
  // The lower-case name finds the upper-case entry of additionalOperations, and the operation's
  // server takes the place of the document's, so /v1 is gone from the URL.
  expect(requestOf('/pets/{id}', 'purge')).toMatchObject({
    method: 'PURGE',
    url: 'http://cache.example/pets/{id}',
  })
  expect(operationRequest(shop, { path: '/pets/{id}', method: 'delete' })).toBeUndefined()
})

test('an example of a form fills its fields', () => {
  const { body, bodyType } = requestOf('/upload', 'post')
  expect(bodyType).toBe('multipart/form-data')
  // A list becomes one row for each item under the same key: tags [a, b] gives two rows. The match
  // is partial because rows also carry an id.
  expect(JSON.parse(body)).toMatchObject([
    { key: 'title', value: 'Rex', enabled: true },
    { key: 'tags', value: 'a', enabled: true },
    { key: 'tags', value: 'b', enabled: true },
  ])
})

test('a form without an example has the fields of its schema; an optional one without a value is off', () => {
  const document = parseYaml(`
paths:
  /upload:
    post:
      requestBody:
        content:
          multipart/form-data:
            schema:
              allOf: [{ $ref: '#/components/schemas/Named' }]
              required: [photo]
              properties:
                photo: { type: string, format: binary }
                more: { type: array, items: { contentMediaType: image/png } }
                size: { type: integer, default: 5 }
                made: { type: string, readOnly: true }
components:
  schemas:
    Named:
      required: [name]
      properties: { name: { type: string }, owner: { $ref: '#/components/schemas/Named' } }
`) as OpenApiDocument
  const { body } = operationRequest(document, { path: '/upload', method: 'post' })!
  // Fields that come through allOf stand before the schema's own. The required name is on though
  // empty, and size is on because its default 5 gives it a value. The read-only made is left out,
  // and owner, which refers back to its own schema, ends as one empty row instead of going round
  // without end.
  expect(JSON.parse(body).map(({ id, ...row }: { id: string }) => row)).toEqual([
    { key: 'name', value: '', enabled: true },
    { key: 'owner', value: '', enabled: false },
    { key: 'photo', value: '', enabled: true, file: true },
    { key: 'more', value: '', enabled: false, file: true },
    { key: 'size', value: '5', enabled: true },
  ])
})

test('a request of a 2.0 document has its body apart from its parameters, and comes back equal', () => {
  // The first operation has a body parameter, the second gathers a form from the path and from
  // itself, so both 2.0 ways to describe a body are covered.
  const document = parseYaml(`
swagger: '2.0'
host: shop.example
basePath: /v1
parameters:
  Photo: { name: photo, in: formData, type: file }
paths:
  /pets:
    post:
      parameters:
        - { name: pet, in: body, required: true, schema: { example: {} }, x-example: { name: Rex } }
        - { name: limit, in: query, type: integer, default: 5 }
  /photos:
    parameters: [{ $ref: '#/parameters/Photo' }]
    post:
      consumes: [application/x-www-form-urlencoded]
      parameters:
        - { name: title, in: formData, required: true, type: string }
`) as OpenApiDocument
  const current = wholeOf(document)
  const pet = operationRequest(current, { path: '/pets', method: 'post' })!
  // The document names no scheme, and the URL gets https.
  expect(pet.url).toBe('https://shop.example/v1/pets')
  expect(pet.bodyType).toBe('application/json')
  // The body parameter is gone from the list, and type and default of the 2.0 parameter have moved
  // into a schema.
  expect(pet.parameters).toEqual([{ name: 'limit', in: 'query', schema: { type: 'integer', default: 5 } }])
  const photo = operationRequest(current, { path: '/photos', method: 'post' })!
  expect(photo.parameters).toEqual([])
  // The file field comes from the path and counts as part of the form. It is off because it is
  // neither required nor filled, while title is required and therefore on.
  expect(JSON.parse(photo.body)).toMatchObject([
    { key: 'photo', enabled: false, file: true },
    { key: 'title', enabled: true },
  ])
  for (const { operation, back } of throughRequests(document)) expect(back).toEqual(operation)

  const place = { path: '/pets', method: 'post' }
  const { post } = document.paths!['/pets'] as { post: Operation }
  // An operation that is already in the 2.0 form must pass through unchanged.
  expect(documentOperation(document, place, post)).toEqual(post)
  const edited = { ...post, parameters: [{ name: 'page', in: 'query', schema: { type: 'integer' } }] }
  // The edited list names neither pet nor limit. The body parameter is kept all the same, since
  // requests do not show it among their parameters; limit counts as removed. The new parameter is
  // written the 2.0 way, with its type beside its name.
  expect(documentOperation(document, place, edited).parameters).toEqual([
    post.parameters![0],
    { name: 'page', in: 'query', type: 'integer' },
  ])
})

test('references and parameters of the path stay what they are, changes are written out', () => {
  for (const { operation, back } of throughRequests(shop)) expect(back).toEqual(operation)

  const place = { path: '/pets/{id}', method: 'get' }
  const operation = getOperation(shop.paths![place.path], 'get')!
  // The order is that of the request: id is inherited from the path, limit and the two in rest are
  // the operation's own.
  const [id, limit, ...rest] = requestOf(place.path, 'get').parameters
  // Only id differs from what the document says, and new is not in it at all; the others should be
  // recognised as unchanged.
  const parameters = [{ ...id, description: 'Chip' }, limit!, ...rest, { name: 'new', in: 'query' }]
  const edited: Operation = { ...operation, parameters, 'x-korrindal-request': {}, externalUrl: 'x' }
  // The changed id is written out at the operation, as the path's parameter may serve other
  // operations too. The unchanged ones return as their original references, and both members that
  // belong to the debugger are stripped.
  expect(documentOperation(shop, place, edited)).toEqual({
    parameters: [
      { name: 'id', in: 'path', required: true, description: 'Chip' },
      ...operation.parameters!,
      { name: 'new', in: 'query' },
    ],
  })
})

test.each([
  ['graphql', { query: '{ pets }', variables: { n: 1 }, operationName: 'P' }],
  ['mcp', { method: 'tools/call', name: 'find', arguments: { q: 'x' } }],
  [
    'a2a',
    {
      version: '0.3',
      method: 'tasks/get',
      example: { jsonrpc: '2.0', id: 1, method: 'tasks/get', params: {} },
    },
  ],
  ['websocket', { messages: [{ id: 'm', name: 'Hi', type: 'text', body: 'hi' }] }],
])('what a %s operation sends survives', (protocol, config) => {
  const url = protocol === 'websocket' ? 'url' : 'endpoint'
  const key = `x-${protocol}`
  const operation = { [key]: { ...config, [url]: 'http://a.example/x' } }
  const document = { openapi: '3.2.0', paths: { '/x': { post: operation } } }
  const [{ request, back }] = throughRequests(document) as [ReturnType<typeof throughRequests>[0]]
  // The address in the protocol's own member wins over the one that would be joined from server
  // and path.
  expect(request.url).toBe('http://a.example/x')
  expect(back).toEqual(operation)
})

test('numbers of examples keep the digits that only the text has', () => {
  // 9007199254740993 is one more than 2 to the power of 53, so a plain number would turn it into
  // 9007199254740992. The text member holds just those rounded digits as a string, to show that
  // strings are left alone.
  const document = parseSpecCached(`openapi: 3.1.0
paths:
  /pets:
    put:
      parameters: [{ name: owner, in: query, example: 1234567890123456789 }]
      requestBody:
        content:
          application/json:
            example: { id: 9007199254740993, text: "9007199254740992", weight: 0.12345678901234567891, n: 1e3 }
`) as OpenApiDocument
  const { body, parameters } = operationRequest(document, { path: '/pets', method: 'put' })!
  // Runs of white space are collapsed so that the indentation does not matter. 1e3 comes out as
  // 1000, since its value loses nothing as a number.
  expect(body.replace(/\s+/g, ' ')).toBe(
    '{ "id": 9007199254740993, "text": "9007199254740992", "weight": 0.12345678901234567891, "n": 1000 }',
  )
  expect(parameterExample(parameters[0]!, document)).toBe('1234567890123456789')
})

test('a parameter that somebody is still writing is in no request, and stays in the document', () => {
  // Only a and b have a name that is text; the others stand for a name that is an object, a
  // missing name and an entry that is no object.
  const parameters = [
    { name: 'a', in: 'query' },
    { name: { half: 1 }, in: 'query' },
    { in: 'query' },
    'lim',
    { name: 'b', in: 'query' },
  ]
  // A mapping where a list belongs gives a request without parameters, and documentOperation puts
  // it back untouched because nothing was written in its place.
  const noList = { limit: { in: 'query' } }
  const pets = { get: { parameters }, post: { parameters: noList } }
  const all = throughRequests({ paths: { '/pets': pets } } as unknown as OpenApiDocument)
  expect(all.map(({ request }) => request.parameters.map(({ name }) => name))).toEqual([['a', 'b'], []])
  for (const { operation, back } of all) expect(back).toEqual(operation)
})

// For types with one JSON value a line, text is sent as it stands, even if the schema asks for an
// object, and a list gives one line for each item. With a schema alone, minItems 2 makes two lines
// of the constant 1. Other JSON types quote the text x, plain text does not.
test.each([
  ['application/x-ndjson', { example: '{"a":1}\n{"a":2}\n' }, '{"a":1}\n{"a":2}\n'],
  ['application/jsonl', { example: [{ a: 1 }, { a: 2 }] }, '{"a":1}\n{"a":2}\n'],
  ['application/x-ndjson', { schema: { type: 'object' }, example: '{"a":1}\n' }, '{"a":1}\n'],
  [
    'application/x-ndjson',
    { schema: { type: 'object' }, example: [{ a: 1 }, { a: 2 }] },
    '{"a":1}\n{"a":2}\n',
  ],
  ['application/x-ndjson', { schema: { type: 'array', items: { const: 1 }, minItems: 2 } }, '1\n1\n'],
  ['application/problem+json', { example: 'x' }, '"x"'],
  ['text/plain', { example: 'x' }, 'x'],
])('an example of %s is sent as its type wants it', (type, media, body) => {
  const document = { paths: { '/x': { post: { requestBody: { content: { [type]: media } } } } } }
  expect(operationRequest(document, { path: '/x', method: 'post' })).toMatchObject({ body, bodyType: type })
})
