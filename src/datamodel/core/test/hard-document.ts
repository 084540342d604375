/**
 * Builds one OpenAPI document out of small schema helpers, full of cases that are hard to turn
 * into tables. References are plain strings, so schemas can point to themselves, as Employee does,
 * or to each other, as Chicken and Egg do, whatever the order they are written in. The name goes
 * in unescaped and has to equal a key under components.schemas; one with a slash or a tilde would
 * need JSON Pointer escapes. The shared pieces below are spread wherever a column needs more,
 * which leaves the shared object unchanged for the others.
 */
const ref = (name: string) => ({ $ref: `#/components/schemas/${name}` })
/**
 * An array of references. User and Role each hold such a list of the other, which makes a relation
 * of many to many.
 */
const listOf = (name: string) => ({ type: 'array', items: ref(name) })
/**
 * It has no maxLength, so a column made from it has to get its length from somewhere else.
 */
const text = { type: 'string' }
const uuid = { type: 'string', format: 'uuid' }
/**
 * A whole number without a format; User adds int64 to its own id instead of using this.
 */
const number = { type: 'integer' }
/**
 * Properties are optional unless they are named in the second argument. The third is spread last,
 * so it can add keys such as x-table-name beside the properties, and would also replace type,
 * required or properties if it held them.
 */
const table = (properties: object, required: string[] = [], more: object = {}) => ({
  type: 'object',
  required,
  properties,
  ...more,
})

/** Oracle takes no quotes in names, however they are written. */
export const oddName = 'a` "name" ]\n; DROP TABLE users; --'

/** Everything that has made a database refuse a script. */
export const hardDocument = {
  openapi: '3.1.0',
  info: { title: 'Hard', version: '1' },
  paths: {
    '/reports': {
      post: {
        responses: {
          200: { content: { 'application/json': { schema: table({ state: text }) } } },
          201: { content: { 'application/json': { schema: table({ place: text }) } } },
        },
      },
    },
  },
  components: {
    schemas: {
      Customer: table(
        {
          id: uuid,
          country: { type: 'string', enum: Array.from({ length: 249 }, (_, index) => `C${index}`) },
          initial: { type: 'string', maxLength: 1, unique: true },
          motto: { type: 'string', maxLength: 20_000, unique: true },
          since: { type: 'string', format: 'date-time' },
          birthday: { type: ['string', 'null'], format: 'date' },
          opens: { type: 'string', format: 'time' },
          photo: { type: 'string', format: 'byte' },
          tags: { type: 'array', items: text },
          biography: { type: 'string', maxLength: 400, example: 'long '.repeat(100) },
          visits: { type: 'integer', example: 1_615_379_430_000 },
          address: ref('Address'),
        },
        ['country', 'since', 'opens', 'photo', 'tags', 'biography', 'visits'],
      ),
      Address: table({ street: text }),
      Order: table(
        {
          id: uuid,
          customer: ref('Customer'),
          status: { type: 'string', enum: ["it's", 'back\\slash', 'a, b'] },
          direction: { type: 'string', enum: ['asc', 'ASC', 'Äsc'] },
          paid: { anyOf: [{ type: 'boolean' }, { type: 'null' }] },
          stars: { type: 'string', enum: [3, 5, null] },
          seen: { type: 'string', enum: [false, true] },
          grade: { type: 'integer', enum: [3, 5] },
          kind: { allOf: [ref('Kind')], description: 'An enum by way of allOf' },
          nothing: ref('Nothing'),
        },
        ['customer', 'status', 'direction', 'paid'],
      ),
      Kind: { type: 'string', enum: ['private', 'business'] },
      Nothing: { type: 'object' },
      Product: table({ id: { type: 'string', maxLength: 12 }, price: { type: 'number', example: 3.5 } }),
      OrderLine: table({ order: ref('Order'), product: ref('Product') }),
      Employee: table({ id: number, manager: ref('Employee'), mentor: ref('Employee') }, ['mentor']),
      Guard: table(
        { id: number, relief: { allOf: [ref('Guard')], unique: true }, locker: { ...text, unique: true } },
        ['relief'],
      ),
      Chicken: table({ id: number, from: ref('Egg') }, ['from']),
      Egg: table({ id: number, by: ref('Chicken') }),
      User: table({ id: { type: 'integer', format: 'int64' }, roles: listOf('Role') }),
      Role: table({ _id: text, users: listOf('User') }),
      Profile: table({ id: ref('User'), bio: {} }),
      Seat: table({
        row: { ...number, 'x-primary-key': true },
        place: { ...number, 'x-primary-key': true },
        neighbour: ref('Seat'),
      }),
      Place: table(
        Object.fromEntries(
          ['country', 'region', 'city', 'street'].map((name) => [name, { ...text, 'x-primary-key': true }]),
        ),
      ),
      Switch: table({
        on: { type: 'boolean', unique: true },
        mode: { ...text, enum: ['a ', 'a'], unique: true },
      }),
      Wide: table(Object.fromEntries(Array.from({ length: 150 }, (_, index) => [`field ${index}`, text]))),
      [oddName]: table({ '+1': number, "it's": text, '2fa': text, $ref: text, gone: ref('Nothing') }, [], {
        'x-table-name': 'odd ` " ]\ntable',
      }),
    },
  },
}
