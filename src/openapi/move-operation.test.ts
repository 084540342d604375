/*
 * Checks `moveOperation` by the document it returns and, together with `updateSpecText`, by the
 * text that comes of it. The document tests pin what an operation takes along from its path, which
 * references follow and which moves are refused. The text tests write the moved operation back
 * into YAML, where comments and spelling must survive. Several tests share one parsed `document`,
 * so a move must leave its input unchanged.
 */
import { expect, test } from 'vitest'
import type { OpenApiDocument, Operation } from './document'
import { moveOperation } from './move-operation'
import { parseSpecCached } from './parse-spec'
import { updateSpecText } from './update-spec'

/**
 * Each link stands for one kind of reference: as it is, percent-encoded, leading into the
 * operation, to a key that merely begins alike, and into another file. The first three must follow
 * a move, the last two must not. The path and its operation both have a query parameter `q`, of
 * which the operation's own must stay as it is.
 */
const text = `openapi: 3.1.0
paths:
  /pets/{id}:
    summary: Pets
    parameters:
      - {name: id, in: path, required: true}
      - {name: q, in: query}
    get:
      parameters:
        - {name: q, in: query, description: own}
      responses:
        200:
          description: ok
  # Health
  /health:
    # Called each minute
    get:
      operationId: health # keep
      responses: {}
components:
  links:
    plain: {operationRef: '#/paths/~1pets~1{id}/get'}
    escaped: {operationRef: '#/paths/~1pets~1%7Bid%7D/get'}
    inside: {$ref: '#/paths/~1pets~1{id}/get/responses/200'}
    longer: {$ref: '#/paths/~1pets~1{id}/getter'}
    elsewhere: {$ref: 'other.yaml#/paths/~1pets~1{id}/get'}
`
const document = parseSpecCached(text) as OpenApiDocument
const pet = { path: '/pets/{id}', method: 'get' }
const operation = document.paths!['/pets/{id}']!.get as Operation

test('a moved operation takes along what it had from its path, and references follow', () => {
  const moved = moveOperation(
    document,
    pet,
    { path: '/animals/{id}', method: 'GET' },
    {
      ...operation,
      'x-korrindal-request': {},
      externalUrl: 'x',
    },
  )
  const shared = [
    { name: 'id', in: 'path', required: true },
    { name: 'q', in: 'query' },
  ]
  // The new path stands right after the old one, which remains because it still has a summary and
  // parameters. `get` equals the original operation, so the two members added above must be gone.
  expect(Object.entries(moved.paths!).slice(0, 2)).toEqual([
    ['/pets/{id}', { summary: 'Pets', parameters: shared }],
    [
      '/animals/{id}',
      {
        summary: 'Pets',
        parameters: shared,
        get: operation,
      },
    ],
  ])
  // Keys are compared whole, so `getter` is not taken for `get`. Each reference keeps its way of
  // writing the braces, and what follows the operation's key stays.
  expect(moved.components!.links).toEqual({
    plain: { operationRef: '#/paths/~1animals~1{id}/get' },
    escaped: { operationRef: '#/paths/~1animals~1%7Bid%7D/get' },
    inside: { $ref: '#/paths/~1animals~1{id}/get/responses/200' },
    longer: { $ref: '#/paths/~1pets~1{id}/getter' },
    elsewhere: { $ref: 'other.yaml#/paths/~1pets~1{id}/get' },
  })
  // `toBe` asks for the same object: a path that the move does not touch is shared, not copied.
  expect(moved.paths!['/health']).toBe(document.paths!['/health'])
})

test("a moved operation still calls its path's own server, also beside others that don't", () => {
  const servers = [{ url: 'https://files.example' }]
  const paths = { '/a': { servers, get: {} }, '/b': { put: {} } }
  const moved = moveOperation({ paths }, { path: '/a', method: 'get' }, { path: '/b', method: 'get' }, {})
  // `/b` exists already, so the servers go into the operation. On the path item they would
  // redirect `put` as well.
  expect(moved.paths!['/b']).toEqual({ put: {}, get: { servers } })
})

test('a shared parameter of the path gives way to the same one of the operation', () => {
  const limit = { name: 'limit', in: 'query' }
  const $ref = '#/components/parameters/limit'
  // `/b` is new here, so its path item takes over the shared reference, and the operation keeps
  // just its own stricter `limit`.
  const moved = moveOperation(
    { components: { parameters: { limit } }, paths: { '/a': { parameters: [{ $ref }], get: {} } } },
    { path: '/a', method: 'get' },
    { path: '/b', method: 'get' },
    { parameters: [{ ...limit, required: true }] },
  )
  expect(moved.paths!['/b']!.get).toEqual({ parameters: [{ ...limit, required: true }] })
})

test('in the text, what moves takes along how it was written', () => {
  // `x-limit` has more digits than a JavaScript number holds exactly. It comes out unchanged only
  // if the written text is carried over instead of the parsed value.
  const before = `openapi: 3.1.0
paths:
  /health: # probed
    # Each minute
    get:
      operationId: "health" # keep
      x-limit: 9223372036854775807
    put: {}
  /alive:
    summary: Alive
`
  const parsed = parseSpecCached(before) as OpenApiDocument
  const get = parsed.paths!['/health']!.get as Operation
  const move = (path: string, method: string) =>
    updateSpecText(before, moveOperation(parsed, { path: '/health', method: 'get' }, { path, method }, get))
  // Under its new method the operation goes behind `put`. The comment above it moves along, while
  // `# probed` belongs to the path and stays.
  expect(move('/health', 'post')).toBe(`openapi: 3.1.0
paths:
  /health: # probed
    put: {}
    # Each minute
    post:
      operationId: "health" # keep
      x-limit: 9223372036854775807
  /alive:
    summary: Alive
`)
  // `/health` remains because it still has `put`, and `/alive` keeps its summary in front.
  expect(move('/alive', 'get')).toBe(`openapi: 3.1.0
paths:
  /health: # probed
    put: {}
  /alive:
    summary: Alive
    # Each minute
    get:
      operationId: "health" # keep
      x-limit: 9223372036854775807
`)
})

test('the only operation of a path keeps its comments when it joins another, aliases or not', () => {
  // `# *ours*` looks like an alias but is a comment. The real alias `*none` refers to an anchor in
  // `/a`.
  const before = `openapi: 3.1.0
paths:
  /a:
    get: # *ours*
      # first
      responses: &none {}
  # Old
  /b: # by us
    # Slow
    get:
      summary: Read # often
      responses: *none
  /c:
    put: {}
`
  const parsed = parseSpecCached(before) as OpenApiDocument
  const get = parsed.paths!['/b']!.get as Operation
  const text = updateSpecText(
    before,
    moveOperation(parsed, { path: '/b', method: 'get' }, { path: '/c', method: 'get' }, get),
  )
  // Nothing is left of `/b`, so it disappears, and its comments `# Old` and `# by us` go above the
  // operation's own. The alias is written out as `{}`, the value it stood for.
  expect(text).toBe(
    before
      .replace(
        '  # Old\n  /b: # by us\n    # Slow\n    get:\n      summary: Read # often\n      responses: *none\n',
        '',
      )
      .concat(
        '    # Old\n    # by us\n    # Slow\n    get:\n      summary: Read # often\n      responses: {}\n',
      ),
  )
})

test('what stands in brackets keeps its comments as well', () => {
  // In brackets commas separate the members, so a move has to set and remove them besides carrying
  // the comments.
  const before = `openapi: 3.1.0
paths:
  /a: {
    # Reads
    get: { summary: Read, # often
      responses: {} },
    # Writes
    put: {}
  }
  /b:
    put: {}
`
  const parsed = parseSpecCached(before) as OpenApiDocument
  const get = parsed.paths!['/a']!.get as Operation
  const move = (path: string, method: string) =>
    updateSpecText(before, moveOperation(parsed, { path: '/a', method: 'get' }, { path, method }, get))
  // `put` is no longer the last member and gains a comma, which `post` at the end must not have.
  expect(move('/a', 'post')).toBe(`openapi: 3.1.0
paths:
  /a: {
    # Writes
    put: {},
    # Reads
    post: { summary: Read, # often
      responses: {} }
  }
  /b:
    put: {}
`)
  // The block style of `/b` needs no comma after the operation, whose own brackets stay as they
  // were.
  expect(move('/b', 'get')).toBe(`openapi: 3.1.0
paths:
  /a: {
    # Writes
    put: {}
  }
  /b:
    put: {}
    # Reads
    get: { summary: Read, # often
      responses: {} }
`)
})

test('methods since 3.2 raise the version, unless that would change the meaning of schemas', () => {
  // COPY has no member of its own in a path item. Version 3.2 has `additionalOperations` for such
  // methods, so 3.1.0 rises to 3.2.0 and the method is stored in capitals.
  const copied = moveOperation(document, pet, { ...pet, method: 'copy' }, operation)
  expect(copied.openapi).toBe('3.2.0')
  expect(copied.paths!['/pets/{id}']).toMatchObject({ additionalOperations: { COPY: operation } })
  expect(copied.components!.links).toMatchObject({
    plain: { operationRef: '#/paths/~1pets~1{id}/additionalOperations/COPY' },
  })
  // Schemas of 3.0 and 2.0 follow other rules than those of 3.2, so raising the version silently
  // could change what they mean.
  for (const version of [{ openapi: '3.0.3' }, { openapi: undefined, swagger: '2.0' }]) {
    expect(() =>
      moveOperation({ ...document, ...version }, pet, { ...pet, method: 'query' }, operation),
    ).toThrow('Upgrade the document to OpenAPI 3.2 before using the method QUERY.')
  }
})

test('the same place in other letters is a save in place', () => {
  // `get` and `GET` are the same place, so the operation's own presence does not count as a taken
  // target.
  const saved = moveOperation(document, pet, { ...pet, method: 'GET' }, { summary: 'new' })
  expect(saved.paths!['/pets/{id}']!.get).toEqual({ summary: 'new' })
  // The same object proves that no references were rewritten on a save in place.
  expect(saved.components).toBe(document.components)
})

test.each([
  [
    { path: 'pets', method: 'get' },
    'Use an OpenAPI path starting with /, without spaces, a query or a fragment.',
  ],
  [
    { path: '/my pets', method: 'get' },
    'Use an OpenAPI path starting with /, without spaces, a query or a fragment.',
  ],
  [{ path: '/x/{id}', method: 'GET /x' }, 'Invalid HTTP method.'],
  [
    { path: '/x/{key}', method: 'get' },
    'Change path template parameters in the design editor before moving this operation.',
  ],
  [{ path: '/taken/{id}', method: 'get' }, 'The target operation already exists.'],
  [{ ...pet, method: 'POST' }, 'The target operation already exists.'],
  [{ ...pet, method: 'COPY' }, 'The target operation already exists.'],
  [
    { path: '/ref/{id}', method: 'get' },
    'Edit the referenced path definition before moving or updating this operation.',
  ],
])('refuses %o', (to, message) => {
  // POST is taken by a member of the path item and COPY by an entry in `additionalOperations`;
  // both must count as existing.
  const paths = {
    '/pets/{id}': { get: operation, post: {}, additionalOperations: { COPY: {} } },
    '/taken/{id}': { get: {} },
    '/ref/{id}': { $ref: '#/x' },
  }
  expect(() => moveOperation({ ...document, paths }, pet, to, operation)).toThrow(message)
  // `pet` itself is taken as well, so this also pins the order: a missing source is reported
  // before a target that exists.
  expect(() => moveOperation(document, { ...pet, method: 'put' }, pet, operation)).toThrow(
    'Endpoint no longer exists.',
  )
})
