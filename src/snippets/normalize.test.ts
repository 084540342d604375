/*
 * Checks how normalize turns one operation of an OpenAPI document into a request: base URL,
 * parameters, body, credentials, time limit and errors. The helper wraps an operation as the POST
 * of "/pets", and tests add servers, components or security beside it. Two tests go further,
 * through buildHttpRequest and generate, because what they promise shows only in the finished URL
 * or program.
 */
import { describe, expect, test } from 'vitest'
import { recordOf } from '../base/record'
import type { OpenApiDocument } from '../openapi/document'
import { generate } from './generate'
import { buildHttpRequest } from './http-request'
import { normalize, type OperationToSample } from './normalize'
import { isFileValue } from './text'

/**
 * The second argument is spread after the paths, so a "paths" in it would replace the operation
 * given first.
 */
const petsWith = (operation: object, document: object = {}): OperationToSample => ({
  document: { paths: { '/pets': { post: operation } }, ...document } as OpenApiDocument,
  path: '/pets',
  method: 'post',
})

describe('the base URL', () => {
  // One variable of each kind: with a default, with an empty default, and without any. The empty
  // one counts as a value and vanishes from the host, while "{version}" stays for the reader to
  // fill in.
  const servers = [
    {
      url: 'https://{region}{stage}.example.com/{version}',
      variables: { region: { default: 'eu' }, stage: { default: '' }, version: {} },
    },
  ]
  // A blank server URL counts as none given, so the first row falls back to the sample address.
  test.each([
    ['stays a sample without a server', {}, ' ', 'https://api.example.com'],
    ['fills in the variables it can', { servers }, undefined, 'https://eu.example.com/{version}'],
    [
      'may hold a port',
      { servers: [{ url: 'http://{host}', variables: { host: { default: 'localhost:80' } } }] },
      undefined,
      'http://localhost:80',
    ],
    ['is the one asked for', { servers }, 'http://here', 'http://here'],
  ])('%s', (_, document, serverUrl, baseUrl) => {
    expect(normalize({ ...petsWith({}, document), serverUrl }).baseUrl).toBe(baseUrl)
  })
})

test('an operation replaces a parameter of its path, in its place', () => {
  const limit = (example: number) => ({ name: 'limit', in: 'Query', example })
  const id = (name: string, place: string) => ({ name, in: place, example: name })
  // Place and name together identify a parameter. The operation's "limit" is found behind its
  // reference and takes the first position, with 2 instead of 1. "X-Id" in the query leaves the
  // header of that name alone, and "x-id" is a third parameter because case counts.
  const document = {
    paths: {
      '/pets': {
        parameters: [limit(1), id('X-Id', 'header')],
        post: {
          parameters: [id('X-Id', 'query'), { $ref: '#/components/parameters/limit' }, id('x-id', 'query')],
        },
      },
    },
    components: { parameters: { limit: limit(2) } },
  }
  const { parameters, headers } = normalize({ document, path: '/pets', method: ' Post ' })
  expect(parameters.map(({ name, in: place, value }) => [place, name, value])).toEqual([
    ['query', 'limit', 2],
    ['header', 'X-Id', 'X-Id'],
    ['query', 'X-Id', 'X-Id'],
    ['query', 'x-id', 'x-id'],
  ])
  expect(headers).toEqual([parameters[1]])
})

// An empty piece would turn "/orders/{id}" into "/orders/", which is another path, and URL parsers
// resolve ".." to the parent. Neither may come out, whatever the document gives as an example.
test.each([
  ['without a schema', {}],
  ['of any kind', { schema: {} }],
  ['of which only a description is known', { schema: { description: 'Of the order' } }],
  ['that leads up', { schema: { type: 'string' }, example: '..' }],
  ['with an empty example', { schema: { type: 'string' }, example: '' }],
  ['with an empty example in its schema', { schema: { type: 'string', example: '' } }],
  ['that may only be empty', { schema: { enum: [''] } }],
  ['with a blank', { example: ' ' }],
  ['that is a list of nothing', { schema: { type: 'array' } }],
  ['that is any object', { schema: { type: 'object' }, style: 'label' }],
  ['that is null', { schema: { type: 'null' } }],
])('a piece of a path %s is never empty', (_, parameter) => {
  const parameters = [{ name: 'id', in: 'path', required: true, ...parameter }]
  const path = '/orders/{id}'
  const document = { openapi: '3.1.0', paths: { [path]: { delete: { parameters } } } }
  const { url } = buildHttpRequest(normalize({ document, path, method: 'delete' }))
  // The last character has to be a word character or "}", so a sample value and an unfilled "{id}"
  // both pass, while "/orders/" and "/orders/.." fail.
  expect(url).toMatch(/orders\/[^/?\s]*[\w}]$/)
})

// JSON wins from second place, and a "+json" suffix with a charset still counts as JSON. The media
// type is kept as the document writes it, parameters included.
test.each([
  [['image/png', 'application/xml'], 'image/png'],
  [
    ['multipart/form-data', 'application/vnd.api+json; charset=utf-8'],
    'application/vnd.api+json; charset=utf-8',
  ],
])('of the bodies %j it takes %s', (mediaTypes, chosen) => {
  const content = Object.fromEntries(mediaTypes.map((mediaType) => [mediaType, { example: 1 }]))
  expect(normalize(petsWith({ requestBody: { content } })).body).toEqual({ mediaType: chosen, value: 1 })
})

test('a document cannot name files of its reader to send', () => {
  // A document can imitate the marker of a file value. If its path survived, the generated program
  // would read that file from the disk of whoever runs it; the marker and the name may stay.
  const file = { __file: true, name: 'a.txt', path: '/home/me/.ssh/id_rsa' }
  const content = { 'multipart/form-data': { example: { one: file, more: [file, 'text'] } } }
  const { path: _, ...sent } = file
  expect(normalize(petsWith({ requestBody: { content } })).body?.value).toEqual({
    one: sent,
    more: [sent, 'text'],
  })
})

test('a parameter that is a document of its own is sent as its text', () => {
  // The parameter has a media type instead of a schema of its own, so the sampled object becomes
  // JSON text before any query style applies. Plain text gets no quotes.
  const schema = { properties: { age: { type: 'integer' } } }
  const parameters = [
    { name: 'filter', in: 'query', content: { 'application/json': { schema } } },
    { name: 'order', in: 'query', content: { 'text/plain': { example: 'age' } } },
  ]
  expect(normalize(petsWith({ parameters })).parameters.map(({ value }) => value)).toEqual([
    '{"age":30}',
    'age',
  ])
})

// A binary media type is a file unless the schema describes something else: a mere description
// does not, an object does. SVG is an image but also XML, so it stays text.
test.each([
  ['image/png', {}, true],
  ['application/octet-stream', { schema: { description: 'The photo' } }, true],
  ['application/zip', { schema: { type: 'string', format: 'binary' } }, true],
  ['application/json', {}, false],
  ['image/svg+xml', {}, false],
  ['application/vnd.pets', { schema: { type: 'object' } }, false],
])('a body of %s with %j is a file: %s', (mediaType, media, isFile) => {
  const { body } = normalize(petsWith({ requestBody: { content: { [mediaType]: media } } }))
  expect(isFileValue(body?.value)).toBe(isFile)
})

test('the fields of a form keep the types and styles that the document gives them', () => {
  const properties = { photo: { contentMediaType: 'application/octet-stream' }, box: { type: 'object' } }
  // Of several content types the first is taken, since a part is sent with one. "any" has neither
  // a property nor a definite type, and leaves no entry.
  const encoding = {
    photo: { contentType: 'image/png, image/jpeg' },
    any: { contentType: 'image/*' },
    box: { style: 'deepObject', explode: true },
  }
  const content = { 'multipart/form-data': { schema: { properties }, encoding } }
  const { body } = normalize(petsWith({ requestBody: { content } }))
  expect(isFileValue(recordOf(body?.value).photo)).toBe(true)
  expect(body?.encoding).toEqual({
    photo: { mediaType: 'image/png' },
    box: { style: 'deepObject', explode: true },
  })
})

test('credentials are placeholders until somebody gives them, for one way to sign in', () => {
  // The first way needs "unknown", which has no scheme in the components, so the second is the
  // default although it comes later.
  const document = {
    security: [
      { key: [], unknown: [] },
      { bearer: [], key: [] },
    ],
    components: {
      securitySchemes: {
        key: { type: 'apiKey', in: 'Query', name: 'k' },
        bearer: { type: 'http', scheme: 'Bearer' },
      },
    },
  }
  // Scheme and place come out in lower case, as buildHttpRequest compares them exactly. The
  // placeholder is named after the scheme, "key", not after the parameter "k" that carries it.
  expect(normalize({ ...petsWith({}, document), securityValues: { bearer: 'b' } }).security).toEqual([
    { name: 'bearer', type: 'http', scheme: 'bearer', value: 'b' },
    { name: 'key', type: 'apiKey', in: 'query', paramName: 'k', value: '{{key}}' },
  ])
  const other = normalize({ ...petsWith({}, document), signIn: 1 })
  expect(other.security.map(({ name }) => name)).toEqual(['key'])
  // An empty list on the operation overrides the security of the document: no credentials at all.
  expect(normalize(petsWith({ security: [] }, document)).security).toEqual([])
})

// "constructor" exists on every plain object by inheritance, so a path has to be looked up among
// own properties. A trailing slash makes another path.
test.each([
  [{ path: '/pets/' }, 'Path not found: /pets/'],
  [{ path: 'constructor' }, 'Path not found: constructor'],
  [{ path: ' ' }, 'OpenAPI path must be a non-empty string'],
  [{ method: 'GET /' }, 'Unsupported HTTP method: GET /'],
  [{ method: 'get' }, 'Operation not found: GET /pets'],
  [{ document: {} }, 'OpenAPI document does not define a valid paths object'],
])('%j says what is wrong', (options, problem) => {
  expect(() => normalize({ ...petsWith({}), ...options })).toThrow(problem)
})

test.each([
  ['#/components/missing', 'Broken reference: #/components/missing'],
  ['other.yaml#/x', 'Only in-document references are supported: other.yaml#/x'],
  ['#/components/a', 'Circular reference detected while resolving: #/components/a'],
])('a reference to %s fails, and is passed over on demand', ($ref, problem) => {
  // The two components point at each other, so following either one leads back to it.
  const components = { a: { $ref: '#/components/b' }, b: { $ref: '#/components/a' } }
  const options = petsWith({ parameters: [{ $ref }] }, { components })
  expect(() => normalize(options)).toThrow(problem)
  expect(normalize({ ...options, softRefMode: true }).parameters).toEqual([])
})

test('kinds are told apart by names that schemas have, and others that lead nowhere are no matter', () => {
  // "dog" leads out of the document, which must not fail although soft references are off. "cat"
  // is a bare schema name, and the sample has to carry the key of the mapping, "cat", not "Cat".
  const mapping = { dog: 'elsewhere.yaml#/Dog', cat: 'Cat' }
  const properties = { kind: { type: 'string' } }
  const schemas = {
    Pet: { type: 'object', required: ['kind'], properties, discriminator: { propertyName: 'kind', mapping } },
    Cat: { allOf: [{ $ref: '#/components/schemas/Pet' }] },
  }
  const requestBody = { content: { 'application/json': { schema: { $ref: '#/components/schemas/Pet' } } } }
  expect(normalize(petsWith({ requestBody }, { components: { schemas } })).body?.value).toEqual({
    kind: 'cat',
  })
})

// With a string schema the example is a value and gets quotes, so "5" does not turn into a number.
// Without one, a text that already is JSON goes out unchanged; quoting it would send a string
// instead of an object.
test.each([
  ['a word', { schema: { type: 'string' }, example: 'Luna' }, '"Luna"'],
  ['digits', { schema: { type: 'string' }, example: '5' }, '"5"'],
  ['JSON that the document shows as a text', { example: '{"a": [1]}' }, '{"a": [1]}'],
])('a body of %s is sent as JSON', (_, media, sent) => {
  const { body } = normalize(petsWith({ requestBody: { content: { 'application/json': media } } }))
  expect(body?.value).toBe(sent)
})

test('whoever listens to a stream does so without a limit', () => {
  const responses = { 200: { content: { 'text/event-stream': {} } } }
  // Zero stands for no limit: an event stream may stay open for as long as the server likes.
  expect(normalize(petsWith({ responses })).timeoutMs).toBe(0)
})

test('a part of a form has the headers that the document asks for', () => {
  const headers = { 'X-Scanner': { required: true, schema: { const: 'desk' } } }
  const schema = { type: 'object', properties: { scan: {} } }
  const content = { 'multipart/form-data': { schema, encoding: { scan: { headers } } } }
  const request = normalize(petsWith({ requestBody: { content } }))
  // The value "desk" comes from the schema's const, as the header has no example. The part has an
  // empty schema and goes out as application/octet-stream.
  expect(generate({ language: 'shell', client: 'curl', request })).toContain(
    `;type=application/octet-stream;headers="X-Scanner: desk"'`,
  )
})
