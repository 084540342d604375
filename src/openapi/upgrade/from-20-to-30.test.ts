/*
 * Puts a small 2.0 document through the upgrade. One test compares the main parts that change
 * their form, the other varies only the body parameter and looks at the examples of the resulting
 * request body. Both get their input from the same helper, which spreads its argument over the
 * body parameter last, so that it can add or override members.
 */
import { expect, test } from 'vitest'
import type { JsonObject } from '../../base/record'
import { upgradeFrom20To30 } from './from-20-to-30'

const pet = {
  type: 'object',
  discriminator: 'kind',
  properties: { kind: { type: 'string' }, note: { type: 'string', 'x-nullable': true } },
}
const upgraded = (body: object) =>
  upgradeFrom20To30({
    swagger: '2.0',
    info: { title: 'Shop', version: '1', termsOfService: 'Be kind, please' },
    host: 'a.test',
    basePath: '/v1',
    schemes: ['https'],
    consumes: ['application/json'],
    definitions: { Pet: pet },
    paths: {
      '/pets': {
        post: {
          parameters: [{ in: 'body', name: 'pet', schema: { $ref: '#/definitions/Pet' }, ...body }],
          responses: { 200: { description: 'OK', schema: { type: 'file' } } },
        },
      },
    },
  }) as JsonObject & { paths: { '/pets': { post: JsonObject } } }

test('a document of version 2.0 says the same in the words of version 3', () => {
  const document = upgraded({})
  // Further members are ignored by toMatchObject, so this is the least that the result holds. In
  // the terms only the spaces are encoded, as an address may contain a comma.
  expect(document).toMatchObject({
    openapi: '3.0.4',
    info: { termsOfService: 'Be%20kind,%20please' },
    servers: [{ url: 'https://a.test/v1' }],
    components: {
      schemas: { Pet: { discriminator: { propertyName: 'kind' }, properties: { note: { nullable: true } } } },
    },
  })
  expect(document.paths['/pets'].post).toMatchObject({
    requestBody: { content: { 'application/json': { schema: { $ref: '#/components/schemas/Pet' } } } },
    responses: {
      200: { content: { 'application/octet-stream': { schema: { type: 'string', format: 'binary' } } } },
    },
  })
})

const cat = { kind: 'cat' }

// An object stands for the exact members beside the schema, the number for examples named "one"
// and "two". In the second row no media type is a key, so nothing is taken over. In the third, cat
// has no "value" and is wrapped under "default".
test.each([
  [{ 'x-example': { 'application/json': cat, 'text/xml': '<cat/>' } }, { example: cat }],
  [{ 'x-example': cat }, {}],
  [{ 'x-examples': { 'application/json': cat } }, { examples: { default: { value: cat } } }],
  [{ 'x-examples': { one: cat, two: { value: cat, summary: 'Two' } } }, 2],
  [{ 'x-examples': { 'application/json': { one: { value: cat }, two: { value: 1 } } } }, 2],
])('the examples that people write beside a body, %j, come along', (given, expected) => {
  const { requestBody } = upgraded(given).paths['/pets'].post as {
    requestBody: { content: { 'application/json': { schema: object; examples?: JsonObject } } }
  }
  const { schema: _, ...media } = requestBody.content['application/json']
  if (typeof expected !== 'number') return expect(media).toEqual(expected)
  expect(Object.keys(media.examples!)).toEqual(['one', 'two'])
  expect(media.examples!.one).toEqual({ value: cat })
})
