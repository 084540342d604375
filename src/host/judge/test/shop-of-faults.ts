/*
 * Builds an OpenAPI document out of a table of cases, and a server that answers as the table says.
 * Each case becomes one GET operation at a numbered path, and a flag decides whether the server
 * gives its right or its wrong answer. Beside the cases there is a small store of pets that lives
 * as long as the server, so what a request gets there depends on those before it. Document and
 * server find a case by its position in the table, and neither holds a path of its own for it.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { gzipSync } from 'node:zlib'
import type { JsonObject } from '../../../base/record'

/**
 * What the listener is to send. Without a status it is 200, and a body that is there and not empty
 * counts as JSON unless the headers name another type.
 */
interface Said {
  status?: number
  headers?: Record<string, string>
  /** A text or bytes as they stand, or a value as JSON. */
  body?: unknown
}

/** An operation with an answer that keeps the contract, and one that breaks it. */
interface Case {
  /**
   * Becomes the summary of the operation; the server makes no use of it.
   */
  what: string
  /** Of the answer with status 200, or all responses. */
  schema?: unknown
  /**
   * Takes the place of what `schema` would give: where both are set, the schema is not looked at.
   */
  responses?: JsonObject
  right: Said
  wrong: Said
}

/**
 * `more` lands inside the response 200, beside `content`, which is how a case documents `headers`.
 * Further statuses have to be spread in next to the result, as in `{ ...answers(pet), 422: … }`.
 */
const answers = (schema: unknown, more: JsonObject = {}): JsonObject => ({
  200: { description: '', content: { 'application/json': { schema } }, ...more },
})
/**
 * The schema is meant for the text itself, without any JSON around it: with `type: 'integer'` the
 * text `12` keeps the contract and `a dozen` breaks it.
 */
const text = (schema: unknown): JsonObject => ({
  200: { description: '', content: { 'text/plain': { schema } } },
})
/**
 * The type has to be named here, since the listener would otherwise call any text that is not
 * empty JSON.
 */
const plain = (body: string): Said => ({ headers: { 'Content-Type': 'text/plain' }, body })

const stream = (schema: unknown): JsonObject => ({
  200: { description: '', content: { 'text/event-stream': { schema } } },
})
/**
 * Each text becomes one event, a `data:` line and the empty line that ends it. The schema of a
 * stream is held against the single event, so a fault can sit in the second one while the first is
 * fine.
 */
const events = (...all: string[]): Said => ({
  headers: { 'Content-Type': 'text/event-stream' },
  body: all.map((data) => `data: ${data}\n\n`).join(''),
})

const pet = { $ref: '#/components/schemas/Pet' }
/**
 * Keeps `Pet`: the id is an integer, the name a text and the kind one of the two allowed words.
 * Many wrong answers are this one with a single member changed, so that there is just one thing to
 * find.
 */
const rex = { id: 7, name: 'Rex', kind: 'dog' }
/**
 * The cases with a discriminator give no mapping, and the value `cat` is not spelled like the
 * schema name `Cat`. Which kind an answer is of follows from the `const` that each of the two has
 * for `type`.
 */
const kinds = [{ $ref: '#/components/schemas/Cat' }, { $ref: '#/components/schemas/Dog' }]

/**
 * The position is part of the data: it gives a case its path. A string as `body` goes out as it
 * stands, so a JSON text brings its own quotes: `"EUR"` with them is JSON, without them it is not.
 * Some right answers would trip a judge that is too strict: 19.99 is a multiple of 0.01, although
 * neither has an exact binary form and a plain `%` leaves a rest, and a stream may end with
 * `[DONE]`, which is no JSON. Some wrong ones look right: `2026-02-30` has the shape of a date,
 * but February has no such day.
 */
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
  {
    what: 'what a component says beside its reference',
    schema: { $ref: '#/components/schemas/Barker' },
    right: { body: { ...rex, barks: true } },
    wrong: { body: rex },
  },
  {
    what: 'a part that a schema leaves to others',
    schema: { $ref: '#/components/schemas/PetPage' },
    right: { body: { items: [rex] } },
    wrong: { body: { items: [{ id: 7 }] } },
  },
  {
    what: 'a member that must not be there',
    schema: { properties: { a: {}, password: false } },
    right: { body: { a: 1 } },
    wrong: { body: { a: 1, password: 'x' } },
  },
  {
    what: 'an item that must not be there',
    schema: { type: 'array', prefixItems: [{}], items: false },
    right: { body: [1] },
    wrong: { body: [1, 2] },
  },
  {
    what: 'what only holds where something else does',
    // biome-ignore lint/suspicious/noThenProperty: a keyword of JSON Schema
    schema: { if: { properties: { a: { const: 1 } } }, then: false },
    right: { body: { a: 2 } },
    wrong: { body: { a: 1 } },
  },
  {
    what: 'what the server keeps to itself',
    schema: { properties: { name: {}, pin: { type: 'string', writeOnly: true } }, required: ['name', 'pin'] },
    right: { body: { name: 'Rex' } },
    wrong: { body: { name: 'Rex', pin: '1234' } },
  },
  {
    what: 'a fault beside an odd pattern',
    schema: { properties: { phone: { pattern: '^\\+\\d{1,3}\\-\\d+$' }, id: { type: 'integer' } } },
    right: { body: { phone: '+49-228', id: 1 } },
    wrong: { body: { phone: '+49-228', id: 'one' } },
  },
  {
    what: 'a number that breaks an odd pattern',
    schema: { pattern: '^\\+\\d{1,3}\\-\\d+$' },
    right: { body: '"+49-228"' },
    wrong: { body: '"0228"' },
  },
  {
    what: 'a missing member that is asked for twice',
    schema: { required: ['a', 'b', 'a'], properties: { a: {}, b: {} } },
    right: { body: { a: 1, b: 2 } },
    wrong: { body: { a: 1 } },
  },
  {
    what: 'a fault where a reference stands for all kinds of body',
    responses: { 200: { description: '', content: { $ref: '#/components/x-contents/pet' } } },
    right: { body: rex },
    wrong: { body: { id: 7 } },
  },
  {
    what: 'a copy that nobody has',
    responses: { ...answers(pet), 304: { description: '' } },
    right: { body: rex },
    wrong: { status: 304 },
  },
  {
    what: 'a false gzip',
    schema: pet,
    right: { headers: { 'Content-Encoding': 'gzip' }, body: gzipSync(JSON.stringify(rex)) },
    wrong: { headers: { 'Content-Encoding': 'gzip' }, body: rex },
  },
  {
    what: 'half a gzip',
    schema: pet,
    right: { body: rex },
    wrong: { headers: { 'Content-Encoding': 'gzip' }, body: gzipSync(JSON.stringify(rex)).subarray(0, 30) },
  },
  {
    what: 'JSON in other bytes than it says',
    schema: pet,
    // A byte order mark is no fault.
    right: { body: Buffer.from(`\ufeff${JSON.stringify({ ...rex, name: 'Bär' })}`) },
    wrong: { body: Buffer.from(JSON.stringify({ ...rex, name: 'Bär' }), 'latin1') },
  },
  {
    what: 'one answer in place of a stream',
    responses: stream({ properties: { id: { type: 'integer' } } }),
    right: events('{"id":1}', '{"id":2}'),
    wrong: { body: { id: 1 } },
  },
  {
    what: 'a fault late in a stream',
    responses: stream({ properties: { id: { type: 'integer' } } }),
    right: events('{"id":1}', '[DONE]'),
    wrong: events('{"id":1}', '{"id":"two"}'),
  },
  {
    what: 'an error late in a stream',
    responses: stream({ type: 'object' }),
    right: events('{"id":1}', '{"id":2}'),
    wrong: events('{"id":1}', '{"error":{"message":"No money"}}'),
  },
  {
    what: 'a list of kinds with one that is unknown',
    schema: { type: 'array', items: { oneOf: kinds, discriminator: { propertyName: 'type' } } },
    right: { body: [{ type: 'cat', lives: 9 }] },
    wrong: { body: [{ type: 'cat', lives: 9 }, { type: 'cow' }] },
  },
  {
    what: 'too few of what a list must hold',
    schema: { type: 'array', contains: { const: 'a' }, minContains: 2 },
    right: { body: ['a', 'b', 'a'] },
    wrong: { body: ['a', 'b'] },
  },
  {
    what: 'a member that another one needs',
    schema: { dependentRequired: { card: ['address'] } },
    right: { body: { card: 1, address: 'Bonn' } },
    wrong: { body: { card: 1 } },
  },
  {
    what: 'a name that no member may have',
    schema: { propertyNames: { pattern: '^[a-z]+$' } },
    right: { body: { a: 1 } },
    wrong: { body: { A1: 1 } },
  },
  {
    what: 'equal items',
    schema: { type: 'array', uniqueItems: true },
    right: { body: [{ a: 1 }, { a: 2 }] },
    wrong: { body: [{ a: 1 }, { a: 1 }] },
  },
  {
    what: 'a member of no part of the whole',
    schema: { allOf: [{ properties: { a: {} } }], properties: { b: {} }, unevaluatedProperties: false },
    right: { body: { a: 1, b: 2 } },
    wrong: { body: { a: 1, c: 3 } },
  },
]

/**
 * Counts from 1, and `answer` takes the 1 off again: the case at index 0 is documented at
 * `/cases/1` and found as `cases[0]`.
 */
const pathOf = (index: number): string => `/cases/${index + 1}`

/**
 * What can be done with a single pet. `shopDocument` holds a mere reference to `paths.json` in its
 * place, so a tool has to follow that to see these operations at all. The status 412, which the
 * shop gives for a state that is out of date, is not documented for `put`: a change sent without
 * the current ETag breaks the contract.
 */
const item = {
  parameters: [{ name: 'petId', in: 'path', required: true, schema: { type: 'integer' }, example: 1 }],
  get: { summary: 'Read a pet', responses: { ...answers(pet), 404: { description: '' } } },
  put: {
    summary: 'Change a pet',
    parameters: [{ name: 'If-Match', in: 'header', required: true, schema: { type: 'string' } }],
    requestBody: { content: { 'application/json': { schema: { $ref: '#/components/schemas/NewPet' } } } },
    responses: { ...answers(pet), 404: { description: '' } },
  },
  delete: { summary: 'Delete a pet', responses: { 204: { description: '' }, 404: { description: '' } } },
}
/**
 * Used in two ways: as it is in the body of `post`, and by reference as `NewPet` in the body of
 * `put`. It has no `id`, since the shop hands that out.
 */
const newPet = { required: ['name'], properties: { name: { type: 'string', example: 'Rex' } } }

/**
 * A case without `responses` gets `answers(schema)`. Some schemas make sense only to a reader that
 * heeds what stands beside a `$ref`, as 3.1 does: `Word` with `maxLength: 3` refuses `euro`, which
 * has four letters, and `Barker` refuses `rex`, which has no `barks`. `Page` alone lets its items
 * be anything; entered through `PetPage`, `$dynamicRef: '#item'` leads to the outer `item`, which
 * is a `Pet`, so `{ id: 7 }` fails for want of a name.
 */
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
        parameters: [{ name: 'Idempotency-Key', in: 'header', required: true, schema: { type: 'string' } }],
        requestBody: { content: { 'application/json': { schema: newPet } } },
        responses: { 201: answers(pet)[200] },
      },
    },
    '/pets/{petId}': { $ref: 'paths.json' },
  },
  components: {
    'x-contents': { pet: { 'application/json': { schema: pet } } },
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
      Barker: { ...pet, required: ['barks'] },
      Page: {
        $defs: { item: { $dynamicAnchor: 'item' } },
        properties: { items: { type: 'array', items: { $dynamicRef: '#item' } } },
      },
      PetPage: {
        $ref: '#/components/schemas/Page',
        $defs: { item: { $dynamicAnchor: 'item', ...pet } },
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
  // Pet 1 is there before anybody adds one, and 1 is also the example for `petId` in the document.
  // A tool that deletes with the example value therefore takes away a pet it has not made, and the
  // shop lets it.
  const pets = new Map([[1, { id: 1, name: 'Somebody’s', kind: 'cat' }]])
  // The highest id handed out so far. It never goes down, so the id of a deleted pet is not given
  // to another one.
  let last = 1
  // Keys are kept as long as the shop lives. A tool that runs twice against the same shop needs
  // new ones the second time.
  const keys = new Set<unknown>()
  // The length of the pet as JSON plus the last id. For `{"id":2,"name":"Rex","kind":"dog"}`,
  // which has 34 characters, and a last id of 2 this is `36`. As `last` is part of it, adding one
  // pet changes the state of all the others too, and a state read before that no longer fits.
  const stateOf = (thing: unknown) => JSON.stringify(JSON.stringify(thing).length + last)
  function answer(
    method: string,
    path: string,
    sent: { name?: string },
    headers: IncomingMessage['headers'],
  ): Said {
    if (path === '/sign-in') return { headers: { 'Content-Type': 'text/html' }, body: '<form>' }
    // On any other path the pattern finds nothing, `Number(undefined)` is NaN, and `cases[NaN]` is
    // undefined, so the request goes on to the pets.
    const known = cases[Number(/^\/cases\/(\d+)$/.exec(path)?.[1]) - 1]
    if (known) return known[isFaulty ? 'wrong' : 'right']
    if (method === 'POST') {
      // Node gives the names of incoming headers in lower case, whatever the client wrote.
      const key = headers['idempotency-key']
      // Whoever says the same twice gets no second pet.
      if (!key || keys.size === keys.add(key).size) return { status: 422 }
      // The id is raised before it is used, so the first pet added is number 2.
      const made = { id: ++last, name: sent.name ?? '', kind: 'dog' }
      // The faulty shop still says 201 and names an id, but keeps nothing under it: whoever then
      // asks for that pet gets 404.
      if (!isFaulty) pets.set(last, made)
      return { status: 201, body: made }
    }
    // `/pets/2` gives 2. A last part that is no number gives NaN, under which no pet is kept, so
    // it ends in 404 like an unknown id.
    const id = Number(path.split('/').at(-1))
    const found = pets.get(id)
    if (!found) return { status: 404 }
    if (method === 'DELETE') return { status: pets.delete(id) ? 204 : 404 }
    if (method === 'PUT') {
      // Compared with the state as it is now, not with one handed out earlier. A request without
      // the header has undefined here, which equals no state, and is turned away as well.
      if (headers['if-match'] !== stateOf(found)) return { status: 412 }
      // What was sent wins, and what was not sent stays: `{ name: 'Rex' }` changes the name and
      // leaves the kind. This makes a new object, so `found` is still the old pet afterwards.
      pets.set(id, { ...found, ...sent })
    }
    // Read from the map again and not taken from `found`, so that after a PUT both the body and
    // the ETag are those of the changed pet.
    return { headers: { ETag: stateOf(pets.get(id)) }, body: pets.get(id) }
  }
  // The map itself and no copy, so a test can see at any time which pets are left.
  return {
    pets,
    async listener(request: IncomingMessage, response: ServerResponse) {
      const chunks: Buffer[] = []
      // The whole body is read before `answer` runs. That one never waits, so two requests can't
      // get in each other's way between the look at a pet or a key and the change to it.
      for await (const chunk of request) chunks.push(chunk as Buffer)
      // A request without a body counts as an empty object, so `sent` can be read and spread
      // without a check.
      const body = chunks.length > 0 ? JSON.parse(String(Buffer.concat(chunks))) : {}
      const said = answer(request.method!, request.url!, body, request.headers)
      const { status = 200, headers, body: value } = said
      // Bytes must not pass through `JSON.stringify`, or a gzip that is cut short or a text in
      // latin1 would arrive as something else than the case means.
      const isText = typeof value === 'string' || value instanceof Buffer
      // The headers of the answer come last and so win over the JSON type: a case can send
      // `text/html` where JSON is documented. An empty or missing body gets no type from here.
      response.writeHead(status, {
        ...(value !== undefined && value !== '' && { 'Content-Type': 'application/json' }),
        ...headers,
      })
      response.end(value === undefined || isText ? value : JSON.stringify(value))
    },
  }
}
