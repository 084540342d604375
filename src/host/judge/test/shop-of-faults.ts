import type { IncomingMessage, ServerResponse } from 'node:http'
import type { JsonObject } from '../../../base/record'

interface Said {
  status?: number
  headers?: Record<string, string>
  /** A text as it stands, or a value as JSON. */
  body?: unknown
}

/** An operation with an answer that keeps the contract, and one that breaks it. */
interface Case {
  what: string
  /** Of the answer with status 200, or all responses. */
  schema?: unknown
  responses?: JsonObject
  right: Said
  wrong: Said
}

const answers = (schema: unknown, more: JsonObject = {}): JsonObject => ({
  200: { description: '', content: { 'application/json': { schema } }, ...more },
})
const text = (schema: unknown): JsonObject => ({
  200: { description: '', content: { 'text/plain': { schema } } },
})
const plain = (body: string): Said => ({ headers: { 'Content-Type': 'text/plain' }, body })

const pet = { $ref: '#/components/schemas/Pet' }
const rex = { id: 7, name: 'Rex', kind: 'dog' }
const kinds = [{ $ref: '#/components/schemas/Cat' }, { $ref: '#/components/schemas/Dog' }]

const cases: Case[] = [
  {
    what: 'a text for a number',
    schema: pet,
    right: { body: rex },
    wrong: { body: { ...rex, id: 'seven' } },
  },
  { what: 'a missing member', schema: pet, right: { body: rex }, wrong: { body: { id: 7, kind: 'dog' } } },
  { what: 'an unknown word', schema: pet, right: { body: rex }, wrong: { body: { ...rex, kind: 'cow' } } },
  { what: 'nothing for a text', schema: pet, right: { body: rex }, wrong: { body: { ...rex, name: null } } },
  { what: 'a list for a thing', schema: pet, right: { body: rex }, wrong: { body: [rex] } },
  {
    what: 'a member too many',
    schema: { properties: { a: {} }, additionalProperties: false },
    right: { body: { a: 1 } },
    wrong: { body: { b: 1 } },
  },
  {
    what: 'too many items',
    schema: { type: 'array', maxItems: 1 },
    right: { body: [1] },
    wrong: { body: [1, 2] },
  },
  { what: 'half a cent', schema: { multipleOf: 0.01 }, right: { body: 19.99 }, wrong: { body: 19.995 } },
  {
    what: 'a number out of its limits',
    schema: { type: 'integer', minimum: 1, maximum: 5 },
    right: { body: 5 },
    wrong: { body: 6 },
  },
  {
    what: 'a date that is none',
    schema: { type: 'string', format: 'date' },
    right: { body: '"2026-02-28"' },
    wrong: { body: '"2026-02-30"' },
  },
  {
    what: 'a code that breaks its pattern',
    schema: { type: 'string', pattern: '^[A-Z]{3}$' },
    right: { body: '"EUR"' },
    wrong: { body: '"euro"' },
  },
  {
    what: 'what stands beside a reference',
    schema: { $ref: '#/components/schemas/Word', maxLength: 3 },
    right: { body: '"EUR"' },
    wrong: { body: '"euro"' },
  },
  {
    what: 'a fault deep in a tree',
    schema: { $ref: '#/components/schemas/Node' },
    right: { body: { nodes: [{ nodes: [{ nodes: [] }] }] } },
    wrong: { body: { nodes: [{ nodes: [{ nodes: 'none' }] }] } },
  },
  {
    what: 'a cat that barks',
    schema: { oneOf: kinds, discriminator: { propertyName: 'type' } },
    right: { body: { type: 'cat', lives: 9 } },
    wrong: { body: { type: 'cat', barks: true } },
  },
  {
    what: 'a schema of another file',
    schema: { $ref: 'schemas.json#/Price' },
    right: { body: { amount: 3 } },
    wrong: { body: { amount: 'three' } },
  },
  {
    what: 'a plain word that is none of the allowed ones',
    responses: text({ enum: ['up', 'down'] }),
    right: plain('up'),
    wrong: plain('sideways'),
  },
  {
    what: 'a plain text that is too short',
    responses: text({ type: 'string', minLength: 3 }),
    right: plain('long'),
    wrong: plain('a'),
  },
  {
    what: 'a plain text that is no number',
    responses: text({ type: 'integer' }),
    right: plain('12'),
    wrong: plain('a dozen'),
  },
  { what: 'half a JSON', schema: pet, right: { body: rex }, wrong: { body: '{"id": 7, "na' } },
  { what: 'half a JSON without a schema', schema: undefined, right: { body: rex }, wrong: { body: '{"id"' } },
  { what: 'no body', schema: pet, right: { body: rex }, wrong: { body: '' } },
  {
    what: 'a page for JSON',
    schema: pet,
    right: { body: rex },
    wrong: { headers: { 'Content-Type': 'text/html' }, body: '<h1>Rex</h1>' },
  },
  {
    what: 'a missing header',
    responses: answers(pet, { headers: { ETag: { required: true, schema: { type: 'string' } } } }),
    right: { headers: { ETag: '"a"' }, body: rex },
    wrong: { body: rex },
  },
  {
    what: 'a header that is no number',
    responses: answers(pet, { headers: { 'X-Left': { schema: { type: 'integer' } } } }),
    right: { headers: { 'X-Left': '3' }, body: rex },
    wrong: { headers: { 'X-Left': 'three' }, body: rex },
  },
  { what: 'an undocumented status', schema: pet, right: { body: rex }, wrong: { status: 202, body: rex } },
  { what: 'a failure', schema: pet, right: { body: rex }, wrong: { status: 500, body: {} } },
  {
    what: 'a documented failure',
    responses: { ...answers(pet), '5XX': { description: '' } },
    right: { body: rex },
    wrong: { status: 503 },
  },
  {
    what: 'the way to a sign-in page',
    responses: { ...answers(pet), default: { description: '' } },
    right: { body: rex },
    wrong: { status: 302, headers: { Location: '/sign-in' } },
  },
  {
    what: 'a refusal of what the document itself asks for',
    responses: { ...answers(pet), 422: { description: '' } },
    right: { body: rex },
    wrong: { status: 422 },
  },
  {
    what: 'an error of a procedure',
    schema: { type: 'object' },
    right: { body: { jsonrpc: '2.0', result: {} } },
    wrong: { body: { jsonrpc: '2.0', error: { message: 'No money' } } },
  },
  { what: 'a closed door', schema: pet, right: { body: rex }, wrong: { status: 403 } },
]

const pathOf = (index: number): string => `/cases/${index + 1}`

const item = {
  parameters: [{ name: 'petId', in: 'path', required: true, schema: { type: 'integer' }, example: 1 }],
  get: { summary: 'Read a pet', responses: { ...answers(pet), 404: { description: '' } } },
  put: {
    summary: 'Change a pet',
    requestBody: { content: { 'application/json': { schema: { $ref: '#/components/schemas/NewPet' } } } },
    responses: { ...answers(pet), 404: { description: '' } },
  },
  delete: { summary: 'Delete a pet', responses: { 204: { description: '' }, 404: { description: '' } } },
}
const newPet = { required: ['name'], properties: { name: { type: 'string', example: 'Rex' } } }

export const shopDocument = {
  openapi: '3.1.0',
  info: { title: 'A shop of faults', version: '1' },
  paths: {
    ...Object.fromEntries(
      cases.map(({ what, schema, responses = answers(schema) }, index) => [
        pathOf(index),
        { get: { summary: what, responses } },
      ]),
    ),
    '/pets': {
      post: {
        summary: 'Add a pet',
        requestBody: { content: { 'application/json': { schema: newPet } } },
        responses: { 201: answers(pet)[200] },
      },
    },
    '/pets/{petId}': { $ref: 'paths.json' },
  },
  components: {
    schemas: {
      Pet: {
        type: 'object',
        required: ['id', 'name'],
        properties: { id: { type: 'integer' }, name: { type: 'string' }, kind: { enum: ['dog', 'cat'] } },
      },
      NewPet: newPet,
      Word: { type: 'string' },
      Node: {
        properties: { nodes: { type: 'array', items: { $ref: '#/components/schemas/Node' } } },
        // The same "$id" twice is no fault of a server's.
        examples: [{ $id: 'https://shop.test/node' }, { $id: 'https://shop.test/node' }],
      },
      Cat: { required: ['lives'], properties: { type: { const: 'cat' }, lives: { type: 'integer' } } },
      Dog: { required: ['barks'], properties: { type: { const: 'dog' }, barks: { type: 'boolean' } } },
    },
  },
}

/** What stands beside the document. */
export const otherFiles = {
  'schemas.json': { Price: { required: ['amount'], properties: { amount: { type: 'number' } } } },
  'paths.json': JSON.parse(
    JSON.stringify(item).replaceAll('#/components/', 'api.json#/components/'),
  ) as JsonObject,
}

/** The shop. Its pets are kept until they are deleted; a faulty one loses each at once. */
export function shop(isFaulty: boolean) {
  const pets = new Map([[1, { id: 1, name: 'Somebody’s', kind: 'cat' }]])
  let last = 1
  function answer(method: string, path: string, sent: { name?: string }): Said {
    if (path === '/sign-in') return { headers: { 'Content-Type': 'text/html' }, body: '<form>' }
    const known = cases[Number(/^\/cases\/(\d+)$/.exec(path)?.[1]) - 1]
    if (known) return known[isFaulty ? 'wrong' : 'right']
    if (method === 'POST') {
      const made = { id: ++last, name: sent.name ?? '', kind: 'dog' }
      if (!isFaulty) pets.set(last, made)
      return { status: 201, body: made }
    }
    const id = Number(path.split('/').at(-1))
    const found = pets.get(id)
    if (!found) return { status: 404 }
    if (method === 'DELETE') return { status: pets.delete(id) ? 204 : 404 }
    if (method === 'PUT') pets.set(id, { ...found, ...sent })
    return { body: pets.get(id) }
  }
  return {
    pets,
    async listener(request: IncomingMessage, response: ServerResponse) {
      const chunks: Buffer[] = []
      for await (const chunk of request) chunks.push(chunk as Buffer)
      const body = chunks.length > 0 ? JSON.parse(String(Buffer.concat(chunks))) : {}
      const said = answer(request.method!, request.url!, body)
      const { status = 200, headers, body: value } = said
      const isText = typeof value === 'string'
      response.writeHead(status, {
        ...(value !== undefined && value !== '' && { 'Content-Type': 'application/json' }),
        ...headers,
      })
      response.end(value === undefined || isText ? value : JSON.stringify(value))
    },
  }
}
