/*
 * Runs `upgradeToOpenApi32` as a whole, so every expected document is the outcome of all steps up
 * to 3.2, with validation before and after them. The inputs start from 2.0, 3.0, 3.1 or 3.2 and
 * hold little more than the part in question. Besides the converted content, the tests fix that
 * the input stays untouched and which code and message each kind of failure has.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { parseYaml } from '../parse-spec'
import { findOperation } from '../reading/operations'
import { upgradeToOpenApi32 } from './upgrade-to-32'

const fixture = (name: string) => readFileSync(join(import.meta.dirname, 'fixtures', name), 'utf8')

/**
 * The least that passes validation, `paths` included. `members` is spread last, so a test can put
 * its own `paths` in place of the empty one.
 */
const documentOf = (openapi: string, members: object) => ({
  openapi,
  info: { title: 'T', version: '1.0.0' },
  paths: {},
  ...members,
})

test('a 2.0 document keeps its meaning in 3.2', async () => {
  // Both sides are compared as data, so the order of keys and the comments of the fixture don't
  // matter.
  expect(await upgradeToOpenApi32(fixture('petshop-2.0.yaml'))).toEqual(
    parseYaml(fixture('petshop-3.2.yaml')),
  )
})

// Without schemes, `https` is assumed. A base path of `/` adds nothing, which avoids a trailing
// slash. Without a host the schemes have nothing to apply to, and the base path alone is a
// relative address.
test.each([
  [{ host: 'a.b:8080' }, ['https://a.b:8080']],
  [{ host: 'a.b', basePath: '/', schemes: ['ws'] }, ['ws://a.b']],
  [{ basePath: '/v2', schemes: ['http'] }, ['/v2']],
  [{}, undefined],
])('the address %j of a 2.0 document becomes the servers %j', async (address, urls) => {
  const { servers } = await upgradeToOpenApi32({
    swagger: '2.0',
    info: { title: 'T', version: '1' },
    paths: {},
    ...address,
  })
  // In the last row `servers` itself has to be missing; an empty list would give `[]` and fail.
  expect(servers?.map(({ url }) => url)).toEqual(urls)
})

test('component names that later versions refuse become unique ones', async () => {
  const { components } = await upgradeToOpenApi32({
    swagger: '2.0',
    info: { title: 'T', version: '1' },
    paths: {},
    definitions: {
      用户: {},
      订单: { items: { $ref: '#/definitions/%E7%94%A8%E6%88%B7' } },
      'A b': {},
      A_b: {},
    },
  })
  // A name without any usable character becomes `component`, and the next one is numbered. `A b`
  // would become `A_b`, but a valid name keeps its place, so it turns into `A_b_2`. A renamed
  // schema keeps its old name as title; `A_b` was not renamed and gets none. The percent-encoded
  // reference is 用户, and follows it to its new name.
  expect(components?.schemas).toEqual({
    component: { title: '用户' },
    component_2: { title: '订单', items: { $ref: '#/components/schemas/component' } },
    A_b_2: { title: 'A b' },
    A_b: {},
  })
})

test('so do those of 3.0, with all that refers to them', async () => {
  // The reference writes the space as `%20`, while the key in `components` has a plain space; both
  // must be seen as the same name.
  const pet = { $ref: '#/components/schemas/My%20pet' }
  // A mapping may hold bare names as well as references: `a` and `b` lead to the renamed schema in
  // these two ways, while `c` names one that stays and `d` leads to another file.
  const mapping = { a: 'My pet', b: pet.$ref, c: 'Cat', d: 'other.yaml' }
  const upgraded = await upgradeToOpenApi32(
    documentOf('3.0.3', {
      security: [{ 'My key': [] }],
      components: {
        schemas: {
          'My pet': {},
          Cat: { items: pet, discriminator: { propertyName: 'a', mapping } },
          'My%20dog': { items: { $ref: '#/components/schemas/My%20dog' } },
        },
        securitySchemes: { 'My key': { type: 'http', scheme: 'basic' } },
      },
    }),
  )
  // The schema `My%20dog` has the percent sign in its very name. Its reference is found by the
  // literal text and becomes `My_20dog`, not `My_dog`.
  const renamed = { $ref: '#/components/schemas/My_pet' }
  const newMapping = { ...mapping, a: 'My_pet', b: renamed.$ref }
  // The security requirement follows its scheme to `My_key`. Only the schemas get a title from
  // their old name; the security scheme does not.
  expect(upgraded).toEqual(
    documentOf('3.2.0', {
      security: [{ My_key: [] }],
      components: {
        schemas: {
          My_pet: { title: 'My pet' },
          Cat: { items: renamed, discriminator: { propertyName: 'a', mapping: newMapping } },
          My_20dog: { title: 'My%20dog', items: { $ref: '#/components/schemas/My_20dog' } },
        },
        securitySchemes: { My_key: { type: 'http', scheme: 'basic' } },
      },
    }),
  )
})

describe('a schema of 3.0', () => {
  const ref = { $ref: '#/components/schemas/A' }
  const nothing = { type: 'null' }
  // Null joins an existing `type`. Beside a reference or `allOf` it becomes an alternative in
  // `anyOf`: a single `allOf` element is unwrapped, while several, or an `allOf` with an `anyOf`
  // beside it, stay together as one alternative. `nullable` without a type means null only inside
  // `oneOf` or `anyOf`; elsewhere it stays as written. A true `exclusiveMinimum` takes over the
  // number of `minimum`, and a false flag just goes. The last rows make sure that property names
  // are not taken for keywords, nor data in `default`, `enum` and extensions for schemas.
  test.each<[before: object, after: object]>([
    [{ type: 'string', nullable: true }, { type: ['string', 'null'] }],
    [{ nullable: true, ...ref }, { anyOf: [ref, nothing] }],
    [
      { nullable: true, allOf: [ref], title: 'A' },
      { title: 'A', anyOf: [ref, nothing] },
    ],
    [{ nullable: true, allOf: [ref, ref] }, { anyOf: [{ allOf: [ref, ref] }, nothing] }],
    [
      { nullable: true, allOf: [ref], anyOf: [{ type: 'object' }] },
      { anyOf: [{ allOf: [ref], anyOf: [{ type: 'object' }] }, nothing] },
    ],
    [
      { oneOf: [ref, { nullable: true, description: 'none' }] },
      { oneOf: [ref, { description: 'none', type: 'null' }] },
    ],
    [
      { nullable: true, description: 'anything' },
      { nullable: true, description: 'anything' },
    ],
    [{ minimum: 5, exclusiveMinimum: true }, { exclusiveMinimum: 5 }],
    [{ maximum: 9, exclusiveMaximum: false }, { maximum: 9 }],
    [{ type: 'string', format: 'binary' }, { contentMediaType: 'application/octet-stream' }],
    [
      { type: 'string', format: 'byte' },
      { type: 'string', contentEncoding: 'base64' },
    ],
    [{ example: null }, { examples: [null] }],
    // Names and data that look like keywords.
    [
      { properties: { example: { example: 1 }, default: { type: 'string', nullable: true } } },
      { properties: { example: { examples: [1] }, default: { type: ['string', 'null'] } } },
    ],
    [
      {
        default: { type: 'a', nullable: true },
        enum: [{ example: 1 }],
        'x-a': { example: 1, nullable: true },
      },
      {
        default: { type: 'a', nullable: true },
        enum: [{ example: 1 }],
        'x-a': { example: 1, nullable: true },
      },
    ],
  ])('%j becomes %j', async (before, after) => {
    // `A` exists so that the references in the table lead somewhere; `B` is the schema under test.
    const upgraded = await upgradeToOpenApi32(
      documentOf('3.0.3', { components: { schemas: { A: {}, B: before } } }),
    )
    expect(upgraded.components?.schemas?.B).toEqual(after)
  })
})

test('around its schemas, a 3.0 document changes where 3.1 differs', async () => {
  // As the schema of a whole body this loses both `type` and `format`, because `image/png` already
  // says what the bytes are.
  const binary = { schema: { type: 'string', format: 'binary' }, example: 'x' }
  // Mixes places that look alike: a header that is named `example`, a message body that is plain
  // data with a member `example`, and a `responseSchema` inside an extension that is a real
  // schema.
  const operation = (content: object, schema: object) => ({
    requestBody: { content },
    responses: {
      default: {
        description: 'ok',
        headers: {
          example: { schema: { example: 1 }, example: 1 },
        },
        links: { next: { operationId: 'a', parameters: { page: 2, of: '$request.body' } } },
      },
    },
    'x-websocket': { url: 'ws://a', messages: [{ body: { example: 1 }, responseSchema: schema }] },
  })
  const upgraded = await upgradeToOpenApi32(
    documentOf('3.0.3', {
      paths: { '/a': { post: operation({ 'image/png': binary }, { type: 'string', nullable: true }) } },
      'x-webhooks': { example: { post: operation({}, {}) } },
    }),
  )
  // Only the responses differ in shape: the header's `example` becomes a named one under
  // `examples`, and the link parameter `2` becomes the string `'2'`. The message body keeps its
  // `example`, while `responseSchema` is passed in already upgraded.
  const changed = (content: object, schema: object) => ({
    ...operation(content, schema),
    responses: {
      default: {
        description: 'ok',
        headers: {
          example: { schema: { examples: [1] }, examples: { default: { value: 1 } } },
        },
        links: { next: { operationId: 'a', parameters: { page: '2', of: '$request.body' } } },
      },
    },
  })
  const png = { schema: {}, examples: { default: { value: 'x' } } }
  // `x-webhooks` has become `webhooks`, and the operations in it are upgraded like those of
  // `paths`.
  expect(upgraded).toEqual({
    ...documentOf('3.2.0', {}),
    paths: { '/a': { post: changed({ 'image/png': png }, { type: ['string', 'null'] }) } },
    webhooks: { example: { post: changed({}, {}) } },
  })
})

test('what only 3.0 takes goes, or says the same in another way', async () => {
  // The empty `enum` has to go, and the default stays.
  const variable = { default: 'a', enum: [] }
  // Both flags are kept for a query parameter only; headers and parameters in other places lose
  // them.
  const header = { schema: {}, allowEmptyValue: true, allowReserved: true }
  // `x-plain` is a number among path items, so the upgrade must pass over it instead of treating
  // it as one.
  const callback = {
    'x-plain': 1,
    '{$request.body#/url}': { post: { responses: { default: { description: 'ok' } } } },
  }
  const members = {
    servers: [{ url: '/{a}', variables: { a: variable } }],
    components: {
      headers: { A: header },
      parameters: Object.fromEntries(
        ['query', 'header', 'cookie'].map((place) => [place, { name: 'a', in: place, ...header }]),
      ),
      links: { A: { description: 'Some day' } },
      examples: { A: { value: 1, externalValue: 'a.json' } },
      callbacks: { A: callback },
    },
  }
  const { servers, components } = await upgradeToOpenApi32(documentOf('3.0.3', members))
  expect(servers).toEqual([{ url: '/{a}', variables: { a: { default: 'a' } } }])
  // A link that names no operation gets `operationRef: '#'`. An example may not have both `value`
  // and `externalValue`, so the second one moves to an extension.
  expect(components).toEqual({
    headers: { A: { schema: {} } },
    parameters: {
      query: members.components.parameters.query,
      header: { name: 'a', in: 'header', schema: {} },
      cookie: { name: 'a', in: 'cookie', schema: {} },
    },
    links: { A: { operationRef: '#', description: 'Some day' } },
    examples: { A: { value: 1, 'x-externalValue': 'a.json' } },
    callbacks: { A: callback },
  })
})

test('3.2 has kinds of tags for groups, and node types for the flags of XML', async () => {
  // These two flags contradict each other and make the upgrade fail in a real schema. Here they
  // are data inside an `example` and must stay as they are.
  const xml = { wrapped: true, attribute: true }
  const upgraded = await upgradeToOpenApi32(
    documentOf('3.1.0', {
      tags: [...['pets', 'orders', 'new'].map((name) => ({ name })), { name: 'other', 'x-parent': 'pets' }],
      'x-tagGroups': [
        { name: 'Navigation', tags: ['pets', 'unknown'] },
        { name: 'Partner audience', tags: ['orders'] },
        { name: 'Badges', tags: ['new'] },
        { name: 'Broken' },
      ],
      components: {
        schemas: {
          A: {
            xml: { wrapped: true, name: 'a' },
            properties: { xml: { xml: { attribute: true } } },
            example: { xml },
          },
        },
      },
    }),
  )
  // The kind follows from the group's name: "Navigation" gives `nav`, "Partner audience" gives
  // `audience` and "Badges" gives `badge`. The unknown tag is not created, and the group without
  // tags has no effect. `x-parent` becomes `parent`. Below `properties`, the outer `xml` is a
  // property name and only the inner one the keyword.
  expect(upgraded).toEqual(
    documentOf('3.2.0', {
      tags: [
        { name: 'pets', kind: 'nav' },
        { name: 'orders', kind: 'audience' },
        { name: 'new', kind: 'badge' },
        { name: 'other', parent: 'pets' },
      ],
      components: {
        schemas: {
          A: {
            xml: { nodeType: 'element', name: 'a' },
            properties: { xml: { xml: { nodeType: 'attribute' } } },
            example: { xml },
          },
        },
      },
    }),
  )
})

test('a parsed document stays as it is and shares nothing with the result', async () => {
  // A document that is 3.2 already has nothing to convert, so a result that is simply the input
  // would be noticed here.
  const source = documentOf('3.2.0', { components: { schemas: { A: { type: 'string' } } } })
  const before = structuredClone(source)
  const upgraded = await upgradeToOpenApi32(source)
  expect(upgraded).toEqual(before)
  // Writing deep inside the result shows whether an inner object is still shared with the source.
  upgraded.components!.schemas!.A = {}
  expect(source).toEqual(before)
})

/**
 * Assigning from a list sets the member `0`, so the same line puts an object or a list into
 * itself.
 */
const circle = (value: object | unknown[]) => {
  Object.assign(value, [value])
  return documentOf('3.2.0', { 'x-a': { b: value } })
}
/**
 * Valid in 3.1, but refused in 3.2, so that the failure comes from the check of the result and not
 * from that of the input.
 */
const cookie = { name: 'ids', in: 'cookie', explode: false, schema: { type: 'array' } }

// The rows follow the steps of the upgrade. The first five are not text and fail while the input
// is copied, before any validation; then come the check of the input, the conversion from 3.1 and
// the check of the result.
test.each<[what: string, input: unknown, code: string, message: string]>([
  [
    'a number',
    42,
    'INVALID_INPUT',
    'The input must be a plain object or a JSON/YAML string, but received a value of type number.',
  ],
  [
    'a list',
    [],
    'INVALID_INPUT',
    'The input must be a plain object or a JSON/YAML string, but received an array.',
  ],
  [
    'a function inside',
    documentOf('3.2.0', { 'x-a': () => 1 }),
    'INVALID_INPUT',
    'The input document could not be cloned; it may contain values that are not representable as JSON.',
  ],
  [
    'an object in itself',
    circle({}),
    'CIRCULAR_REFERENCE',
    'The input document contains a circular reference, which is not supported by the upgrade pipeline.',
  ],
  [
    'a list in itself',
    circle([]),
    'CIRCULAR_REFERENCE',
    'The input document contains a circular array reference.',
  ],
  [
    'an invalid document',
    'openapi: 3.1.0\ninfo: {title: T, version: "1"}',
    'PARSE_OR_VALIDATE_FAILED',
    "The input is not a valid OpenAPI document: must have required property 'paths'",
  ],
  [
    'impossible XML',
    documentOf('3.1.0', { components: { schemas: { A: { xml: { wrapped: true, attribute: true } } } } }),
    'SECOND_UPGRADE_FAILED',
    'The 3.1-to-3.2 upgrader threw while converting the document.',
  ],
  [
    'what 3.2 refuses',
    documentOf('3.1.0', { components: { parameters: { Ids: cookie } } }),
    'VALIDATION_FAILED',
    'The upgraded document is not valid OpenAPI 3.2: Cookie parameter "ids" cannot serialize an array or object with style: form and explode: false because comma-separated cookie values are invalid. Use style: cookie with explode: true.',
  ],
])('fails on %s', async (_, input, code, message) => {
  // Only these three members are compared; `cause` and `issues` may hold more.
  await expect(upgradeToOpenApi32(input)).rejects.toMatchObject({
    name: 'OpenApiUpgradeError',
    code,
    message,
  })
})

// A value below the media type is one example, named `default`, unless its members look like named
// examples with a `value`. Names may also stand directly in `x-examples`, and a bare `2` is then
// wrapped as `{ value: 2 }`. Examples for `text/csv` alone give nothing, as the operation consumes
// only JSON.
test.each([
  [{ 'x-example': { 'application/json': { a: 1 } } }, { default: { value: { a: 1 } } }],
  [{ 'x-examples': { 'application/json': { a: 1 } } }, { default: { value: { a: 1 } } }],
  [
    { 'x-examples': { 'application/json': { one: { value: 1 }, two: { summary: 'Two', value: 2 } } } },
    { one: { value: 1 }, two: { summary: 'Two', value: 2 } },
  ],
  [{ 'x-examples': { one: { value: 1 }, two: 2 } }, { one: { value: 1 }, two: { value: 2 } }],
  [{ 'x-examples': { 'text/csv': 'a' } }, undefined],
])('2.0 has no place for examples of a body, and people find one: %j', async (written, examples) => {
  const parameters = [{ name: 'pet', in: 'body', schema: { type: 'object' }, ...written }]
  const post = { consumes: ['application/json'], parameters, responses: { 200: { description: '' } } }
  const info = { title: 'T', version: '1' }
  const document = await upgradeToOpenApi32({ swagger: '2.0', info, paths: { '/pets': { post } } })
  const { operation } = findOperation(document, { path: '/pets', method: 'post' })!
  // `undefined` in the last row means that no `examples` is written.
  expect(operation.requestBody!.content!['application/json']!.examples).toEqual(examples)
})
