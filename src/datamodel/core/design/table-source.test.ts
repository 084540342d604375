/*
 * Checks the two ways of shortening a document before tables are made of it. The first test strips
 * a whole document and compares what remains, the second fills a limited room with schemas picked
 * by how much others refer to them. The second runs a generator, which `atOnce` drives to its
 * result.
 */
import { expect, test } from 'vitest'
import { atOnce } from '../../../base/steps'
import { mostReferencedSource, tableSource } from './table-source'

test('what tables are made of stays, also where it is called like prose', () => {
  const description = 'What it is'
  const text = { type: 'string', description, example: 'a' }
  const document = {
    openapi: '3.1.0',
    info: { title: 'Shop', version: '1', description },
    servers: [{ url: 'https://shop.test' }],
    paths: {
      '/orders': {
        post: {
          summary: 'Order',
          parameters: [{ name: 'page', in: 'query', schema: text }],
          requestBody: {
            content: {
              'text/plain': { schema: text },
              'application/json': { schema: { $ref: '#/components/schemas/Order' }, example: {} },
            },
          },
          responses: { 201: { description }, 404: { description }, default: { description } },
          'x-websocket': { url: '/live' },
          'x-code': 'order()',
        },
      },
    },
    components: {
      schemas: {
        Order: {
          title: 'Order',
          required: ['title'],
          properties: { title: text, description: text, tags: { type: 'array', items: text } },
          'x-table-name': 'sales',
        },
      },
    },
  }
  // The keyword `description` goes, but the property of that name stays, because names within
  // `properties` are the author's. The query parameter is no body, so `parameters` is left empty.
  // Of the two forms of the request body the JSON one wins though it comes second, and of the
  // responses only 201 is no failure or default.
  expect(tableSource(document)).toEqual({
    openapi: '3.1.0',
    info: { version: '1' },
    paths: {
      '/orders': {
        post: {
          parameters: [],
          requestBody: {
            content: { 'application/json': { schema: { $ref: '#/components/schemas/Order' } } },
          },
          responses: { 201: {} },
          'x-websocket': { url: '/live' },
        },
      },
    },
    components: {
      schemas: {
        Order: {
          required: ['title'],
          properties: {
            title: { type: 'string' },
            description: { type: 'string' },
            tags: { type: 'array', items: { type: 'string' } },
          },
          'x-table-name': 'sales',
        },
      },
    },
  })
})

test('of a document that is too long what most others refer to stays, as far as there is room', () => {
  const ref = (name: string) => ({ $ref: `#/components/schemas/${name}` })
  const table = (properties: object) => ({ type: 'object', description: 'A thing', properties })
  const schemas = {
    Audit: table({ user: ref('User'), order: ref('Order') }),
    Log: table({ user: ref('User') }),
    Order: table({ user: ref('User') }),
    Page: table(Object.fromEntries(Array.from({ length: 90 }, (_, index) => [`part${index}`, ref('Order')]))),
    User: table({ name: { type: 'string', example: 'Ana' } }),
  }
  // `User` takes 66 characters as JSON and `Order` 86, which leaves 48 of the 200. `Log` needs 84
  // and `Audit` and `Page` even more, so they are passed over.
  const { source, shown, all } = atOnce(mostReferencedSource({ components: { schemas } }, 200))
  expect(source).toEqual({
    components: {
      schemas: {
        User: { type: 'object', properties: { name: { type: 'string' } } },
        Order: { type: 'object', properties: { user: ref('User') } },
      },
    },
  })
  expect([shown, all]).toEqual([2, 5])
})
