import { expect, test } from 'vitest'
import { lostParts } from './lost-parts'

const responses = { 200: { description: 'OK' }, 404: { description: 'None' } }
const shop = {
  openapi: '3.2.0',
  info: { title: 'Shop', version: '1', description: 'Sells' },
  security: [{ key: [] }],
  paths: {
    '/customers': {
      parameters: [{ name: 'tenant', in: 'header' }],
      get: {
        responses,
        parameters: [{ name: 'limit', in: 'query' }, { $ref: '#/components/parameters/Page' }],
      },
      post: { responses, security: [] },
    },
    '/shared': { $ref: '#/components/pathItems/Shared' },
  },
  components: {
    schemas: { Customer: { properties: { name: {}, nickname: {} } }, Order: {} },
    pathItems: { Shared: { put: { responses } } },
  },
}
const { paths, components } = shop
const customers = paths['/customers']

test.each<[string, object, string[], string[]]>([
  ['nothing', {}, [], []],
  [
    'a path written anew with one operation',
    { paths: { ...paths, '/customers': { get: customers.get } } },
    ['POST /customers'],
    ['/customers parameters'],
  ],
  ['all paths', { paths: {} }, ['GET /customers', 'POST /customers', 'PUT /shared'], []],
  ['what a path refers to', { components: { ...components, pathItems: {} } }, ['Shared'], []],
  [
    'a schema, and a property of another',
    { components: { ...components, schemas: { Customer: { properties: { name: {} } } } } },
    ['Order'],
    ['Customer nickname'],
  ],
  [
    'a response, a parameter and who may call it',
    {
      paths: {
        ...paths,
        '/customers': {
          ...customers,
          get: { responses: { 200: responses[200] }, parameters: [customers.get.parameters[1]] },
          post: { responses },
        },
      },
    },
    [],
    ['GET /customers limit', 'GET /customers 404', 'POST /customers security'],
  ],
  [
    'a sign-in that the document asks for',
    {
      paths: {
        ...paths,
        '/customers': { ...customers, get: { ...customers.get, security: [{ key: [] }, {}] } },
      },
    },
    [],
    ['GET /customers security key'],
  ],
  [
    'what holds for all',
    { info: { title: 'S', version: '1' }, security: [] },
    [],
    ['info description', 'security key'],
  ],
])('tells what goes with %s', (_, change, whole, parts) => {
  expect(lostParts(shop, { ...shop, ...change })).toEqual({ whole, parts })
})

const json = (schema: object) => ({ content: { 'application/json': { schema } } })
const pet = (...names: string[]) => ({
  type: 'object',
  properties: Object.fromEntries(names.map((name) => [name, { type: 'string' }])),
})
const Pet = { $ref: '#/components/schemas/Pet' }
const zoo = (before: object, after: object) =>
  [before, after].map((schema) => ({
    openapi: '3.1.0',
    components: { schemas: { Pet: pet('name'), Loop: { items: { $ref: '#/components/schemas/Loop' } } } },
    paths: { '/pets': { post: { requestBody: json(schema), responses: { 200: json(schema) } } } },
  }))

test.each<[string, object, object, string[]]>([
  ['a property', pet('name', 'nickname'), pet('name'), ['nickname']],
  [
    'one far below',
    { items: { properties: { owner: pet('id', 'name') } } },
    { items: { properties: { owner: pet('id') } } },
    ['owner name'],
  ],
  ['an allowed value', { enum: ['open', 'closed'] }, { enum: ['open'] }, ['"closed"']],
  ['what a reference no longer brings', Pet, pet('nickname'), ['name']],
  ['nothing, where a reference brings it', pet('name'), Pet, []],
  ['nothing, where its parts bring it', pet('name', 'id'), { allOf: [Pet, pet('id')] }, []],
  [
    'nothing of circles',
    { $ref: '#/components/schemas/Loop' },
    { items: { $ref: '#/components/schemas/Loop' } },
    [],
  ],
])('tells what goes out of a body: %s', (_, before, after, names) => {
  const [old, now] = zoo(before, after)
  const [inRequest, inAnswer] = ['requestBody', '200'].map((place) =>
    names.map((name) => `POST /pets ${place} ${name}`),
  )
  expect(lostParts(old, now)).toEqual({ whole: [], parts: [...inRequest!, ...inAnswer!] })
})

test('a sign-in that was no duty before is not lost with every change', () => {
  const optional = { ...shop, security: [{}, { key: [] }] }
  const lostOf = (change: object) => lostParts(optional, { ...optional, ...change }).parts
  expect(lostOf({ info: { ...shop.info, title: 'Zoo' } })).toEqual([])
  expect(lostOf({ security: [{ key: [] }] })).toEqual([])
  expect(lostOf({ security: [{}] })).toEqual(['security key'])
})
