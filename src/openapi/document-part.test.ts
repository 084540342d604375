/*
 * Cuts small documents down to a few paths and checks what stays. The first test follows
 * references through responses, schemas and other paths; the second follows a base schema to those
 * built on it, which no reference in the base names.
 */
import { expect, test } from 'vitest'
import { documentPart } from './document-part'

test('a part of a document has all that its paths lead to, and nothing else', () => {
  const list = { get: { responses: { 200: { $ref: '#/components/responses/List' } } } }
  // Pet and Owner lead to each other, so the walk must stop at what it has seen. The reference to
  // Owner goes on to one property, yet the whole of Owner is kept, because only the first three
  // keys count.
  const schemas = {
    Pet: { properties: { owner: { $ref: '#/components/schemas/Owner/properties/name' } } },
    Owner: { properties: { name: { type: 'string' }, pets: { $ref: '#/components/schemas/Pet' } } },
    Order: { type: 'object' },
  }
  const responses = { List: { content: { a: { schema: { $ref: '#/components/schemas/Pet' } } } }, Gone: {} }
  const securitySchemes = { key: { type: 'apiKey' } }
  // "~1" is how a JSON pointer writes the slash in "/animals".
  const shared = { $ref: '#/paths/~1animals' }
  const document = {
    openapi: '3.1.0',
    paths: { '/pets': list, '/orders': {}, '/beasts': shared, '/animals': { get: {} } },
    webhooks: {},
    components: { schemas, responses, securitySchemes },
  }
  const { Order: _, ...reached } = schemas
  // "/none" adds nothing, and the security scheme stays although nothing refers to it.
  expect(documentPart(document, ['/pets', '/none'])).toEqual({
    openapi: '3.1.0',
    paths: { '/pets': list },
    components: { schemas: reached, responses: { List: responses.List }, securitySchemes },
  })
  expect(documentPart(document, ['/beasts']).paths).toEqual({ '/beasts': shared, '/animals': { get: {} } })
})

test('a base schema brings along all that may stand for it', () => {
  const schemas = {
    Pet: { discriminator: { propertyName: 'kind' }, properties: { kind: {} } },
    Cat: {
      allOf: [{ $ref: '#/components/schemas/Pet' }],
      properties: { toy: { $ref: '#/components/schemas/Toy' } },
    },
    Toy: {},
    Order: {},
  }
  const body = { content: { a: { schema: { $ref: '#/components/schemas/Pet' } } } }
  const document = { paths: { '/pets': { post: { requestBody: body } } }, components: { schemas } }
  expect(Object.keys(documentPart(document, ['/pets']).components!.schemas!)).toEqual(['Pet', 'Cat', 'Toy'])
})
