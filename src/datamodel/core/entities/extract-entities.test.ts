/*
 * Checks which tables are made of a document, with their names, columns, keys and links. Most
 * tests build small documents from the helpers below and compare either a one-line outline of each
 * table or a few chosen members. Others look at the limit on the number of tables, at what the
 * reconciliation with live tables says of those left out, and at the time that nested schemas
 * take.
 */
import { expect, test } from 'vitest'
import { processorTime } from '../../../base/test/processor-time'
import type { OpenApiDocument } from '../../../openapi/document'
import { wholeOf } from '../../../openapi/reading/whole-document'
import { reconcileDataModel } from '../reconciliation/reconcile'
import { schemaUsage } from '../reconciliation/schema-usage'
import type { DataModelEntity } from './entity'
import { extractEntities, readDataModel } from './extract-entities'

const ref = (name: string) => ({ $ref: `#/components/schemas/${name}` })
const listOf = (name: string) => ({ type: 'array', items: ref(name) })
const id = { type: 'integer' }
const text = { type: 'string' }
const json = (schema: object) => ({ content: { 'application/json': { schema } } })

/**
 * Schemas with one of these keywords are used as they stand; others are taken for a bare map of
 * properties. A test property called `enum` would thus turn its map into a schema.
 */
const isWhole = (schema: object) => ['$ref', 'enum', 'oneOf'].some((keyword) => keyword in schema)

/**
 * `more` is spread last and adds members such as `openapi`; a `components` in it would replace the
 * schemas given first.
 */
const entitiesOf = (schemas: Record<string, object>, more: object = {}) =>
  extractEntities({
    components: {
      schemas: Object.fromEntries(
        Object.entries(schemas).map(([name, schema]) => [
          name,
          isWhole(schema) ? schema : { properties: schema },
        ]),
      ),
    },
    ...more,
  })

/** "users: id integer key, author integer -> schema:User" */
const outline = ({ tableName, columns }: DataModelEntity) =>
  `${tableName}: ${columns
    .map(({ columnName, jsonType, format, primaryKey, refEntityId }) =>
      [
        columnName,
        [jsonType, format].filter(Boolean).join('/'),
        ...(primaryKey ? ['key'] : []),
        ...(refEntityId ? ['->', refEntityId] : []),
      ].join(' '),
    )
    .join(', ')}`

// Each row holds a title, the schemas and the outlines of all tables expected. The outlines follow
// the names of the tables, not the order of the schemas: `Address` comes before `User` although it
// is declared after it.
test.each<[string, Record<string, object>, string[]]>([
  [
    'a reference becomes a foreign key with the type of the key',
    {
      Post: { id, author: ref('User'), tenant: ref('Tenant') },
      Tenant: { id: { type: 'string', format: 'uuid' } },
      User: { id },
    },
    [
      'posts: id integer key, author integer/int64 -> schema:User, tenant string/uuid -> schema:Tenant',
      'tenants: id string/uuid key',
      'users: id integer key',
    ],
  ],
  [
    'a table that others point to gets the key that its schema lacks',
    { User: { home: ref('Address') }, Address: { street: text } },
    ['addresses: id integer/int64 key, street string', 'users: home integer/int64 -> schema:Address'],
  ],
  [
    'a reference to an enum is a plain column, also by way of allOf',
    {
      Order: { state: ref('State'), kind: { allOf: [ref('State')] } },
      State: ref('States'),
      States: { type: 'string', enum: ['on'] },
    },
    ['orders: state string, kind string'],
  ],
  [
    'lists that name the other table make a link table, from both sides one',
    { User: { id, roles: listOf('Role') }, Role: { id, users: listOf('User') } },
    [
      'roles: id integer key, users array',
      'users: id integer key, roles array',
      'roles_users: role_id integer/int64 -> schema:Role, user_id integer/int64 -> schema:User',
    ],
  ],
  [
    "a child's key to its parent makes none",
    { User: { id, roles: listOf('Role') }, Role: { id, user: ref('User') } },
    ['roles: id integer key, user integer/int64 -> schema:User', 'users: id integer key, roles array'],
  ],
  [
    'alternatives keep what they have in common',
    {
      Payment: { properties: { id, kind: text }, oneOf: [ref('Card')] },
      Card: { number: text },
    },
    ['cards: number string', 'payments: id integer key, kind string, number string'],
  ],
  [
    'two spellings of one column are one',
    { User: { userId: id, user_id: text } },
    ['users: user_id integer'],
  ],
  ['a circle of references is nothing', { A: ref('B'), B: ref('A') }, []],
])('%s', (_, schemas, expected) => {
  // The whole list is compared, so a table too many fails as well: the enums `State` and `States`
  // must not show up beside `orders`.
  expect(entitiesOf(schemas).map(outline)).toEqual(expected)
})

test('only what holds nothing but two references has them as its key: one may visit a shop twice', () => {
  const pair = { customer: ref('Customer'), shop: ref('Shop') }
  // Gives the three members that can describe a pair of references. `toEqual` treats an undefined
  // member as missing, so an expected `{}` means that none of them is set.
  const keyOf = (properties: object, others = {}) => {
    const entities = entitiesOf({ Customer: { id }, Shop: { id }, Visit: properties, ...others })
    const { compositePrimaryKey, compositeIndexes, repeatablePair } = entities.find(
      ({ name }) => name === 'Visit',
    )!
    return { compositePrimaryKey, compositeIndexes, repeatablePair }
  }
  const names = Object.keys(pair)
  // With nothing but the two references, the pair itself identifies a row.
  expect(keyOf(pair)).toEqual({ compositePrimaryKey: names })
  // Others point to a key of its own.
  expect(keyOf(pair, { Note: { id, visit: ref('Visit') } })).toEqual({
    compositeIndexes: [{ columns: names, unique: true, reason: 'junction' }],
  })
  // The pair no longer serves as the key once there is an `id` or a time of creation, but it is
  // still reported as one that may repeat. An audit column such as `created_at` does not count as
  // data of its own.
  expect(keyOf({ id, ...pair, created_at: text })).toEqual({ repeatablePair: names })
  expect(keyOf({ ...pair, created_at: text })).toEqual({ repeatablePair: names })
  // An `amount` is such data, so the table is no mere link and nothing is said of the pair.
  expect(keyOf({ ...pair, amount: id })).toEqual({})
  // Here the `id` is itself a reference, a third one beside the pair.
  expect(keyOf({ ...pair, id: ref('Customer') })).toEqual({})
})

test('names are shortened and cleaned first, and made different then', () => {
  // 69 characters, so the endings `One` and `Two` lie beyond a cut at 64. Names made different
  // before the cut would be equal again after it.
  const long = 'veryLongNameOfSomething'.repeat(3)
  // The Japanese names have just 51 characters but 153 bytes in UTF-8, so they break the limit in
  // bytes and not the one in characters.
  const schemas = {
    [`${long}One`]: { id, '👍': text, '👎': text, [`${long}A`]: text, [`${long}B`]: text },
    [`${long}Two`]: { id },
    名前: Object.fromEntries(['あ', 'い'].map((end) => ['長'.repeat(50) + end, text])),
  }
  const entities = entitiesOf(schemas)
  const lists = [
    entities.map(({ tableName }) => tableName),
    ...entities.map(({ columns }) => columns.map(({ columnName }) => columnName)),
  ]
  // Three tables, then the columns of each: five, one and two. None may get lost when names
  // collide.
  expect(lists.map(({ length }) => length)).toEqual([3, 5, 1, 2])
  for (const names of lists) {
    // A set drops duplicates, so its size equals the length only if all names differ.
    expect(new Set(names).size).toBe(names.length)
    // The limits of MySQL and Oracle.
    for (const name of names) {
      expect(name.length).toBeLessThanOrEqual(64)
      expect(Buffer.byteLength(name)).toBeLessThanOrEqual(128)
    }
  }
  // Both emoji are cleaned to `_`, and the second gets `_2` appended. The slice skips `id`, which
  // comes first.
  expect(lists[1]!.slice(1, 3)).toEqual(['_', '__2'])
})

test('a column may be empty unless it is a key, or required and not nullable', () => {
  const properties = {
    id,
    plain: text,
    nullable: { type: 'string', nullable: true },
    listed: { type: ['string', 'null'] },
    chosen: { anyOf: [{ type: 'integer' }, { type: 'null' }] },
    among: { enum: ['a', null] },
    optional: text,
  }
  // All but `optional` are required, so the four others that may be empty owe it to their own
  // schema.
  const required = ['id', 'plain', 'nullable', 'listed', 'chosen', 'among']
  const [entity] = extractEntities({ components: { schemas: { T: { properties, required } } } })
  expect(entity!.columns.filter(({ nullable }) => nullable).map(({ name }) => name)).toEqual([
    'nullable',
    'listed',
    'chosen',
    'among',
    'optional',
  ])
  // The type `null` does not count: `listed` is a string and `chosen` takes the type of its other
  // alternative. `among` states no type and gets `string` from its value 'a'.
  expect(entity!.columns.map(({ jsonType }) => jsonType)).toEqual([
    'integer',
    'string',
    'string',
    'string',
    'integer',
    'string',
    'string',
  ])
})

// From OpenAPI 3.1 on, keywords beside `$ref` apply; in 3.0 they are ignored, so the same property
// loses its `maxLength` and is not unique.
test.each([
  ['3.1.0', { maxLength: 3, unique: true }],
  ['3.0.3', { unique: false }],
])('what stands beside a reference holds for a column in %s: %j', (openapi, rules) => {
  // `Currency` is an enum, so the column stays plain and can carry a length; it also makes no
  // table, which leaves `Price` as the first entity.
  const currency = { ...ref('Currency'), maxLength: 3, unique: true }
  const [price] = entitiesOf({ Price: { currency }, Currency: { enum: ['EUR'] } }, { openapi })
  const { maxLength, unique } = price!.columns[0]!
  expect({ maxLength, unique }).toEqual(rules)
})

test('bodies that operations describe inline are tables, pages of lists are none', () => {
  const item = { properties: { id } }
  const paths = {
    '/pets': {
      get: {
        responses: {
          200: json({ properties: { data: { type: 'array', items: item }, total: id } }),
          206: json({ type: 'array', items: item }),
          404: json({ properties: { message: text } }),
        },
      },
      post: { requestBody: json(item), responses: { 201: json({ ...item }), 200: json(ref('Pet')) } },
    },
  }
  // The 200 of GET wraps its list in a page with a total, and 404 is a failure, so neither gives a
  // table. The bare list of 206 gives one for its items, hence the ending `:item`. For POST the
  // request and the 201 have equal schemas but keep an entry each, while the reference in 200 adds
  // none.
  expect(extractEntities({ paths }).map(({ id }) => id)).toEqual([
    'response:GET /pets:206:item',
    'request:POST /pets',
    'response:POST /pets:201',
  ])
})

test('each body has a table of its own, named after its path', () => {
  // One object serves three paths, so equal or even identical bodies must not be merged into one
  // table.
  const patch = { requestBody: json({ properties: { name: text } }) }
  const entities = extractEntities({
    paths: { '/users/{id}': { patch }, '/orders/{id}': { patch }, '/pets': { patch } },
    components: { schemas: { User: { properties: { id } }, Users: { properties: { next: text } } } },
  })
  // The component `User` already takes `users`, so `Users` has to become `users_2`. Tables of
  // components precede those of bodies. `Id` enters a name only where the path has `{id}`: `/pets`
  // gives `UpdatePetRequest`.
  expect(entities.map(({ name, tableName }) => `${name} ${tableName}`)).toEqual([
    'User users',
    'Users users_2',
    'UpdateOrderIdRequest update_order_id_requests',
    'UpdatePetRequest update_pet_requests',
    'UpdateUserIdRequest update_user_id_requests',
  ])
})

test('what others refer to comes before what nobody does', () => {
  // 201 tables that nobody refers to; with `Users` there are 202, two more than fit.
  const names = Array.from({ length: 201 }, (_, index) => `T${String(index).padStart(3, '0')}`)
  const schemas = Object.fromEntries(names.map((name) => [name, { properties: { id } }]))
  const users = { properties: { id } }
  const list = { type: 'array', items: ref('Users') }
  const paths = { '/users': { get: { responses: { 200: { description: '', schema: list } } } } }
  const { entities, leftOut } = readDataModel({
    paths,
    components: { schemas: { ...schemas, Users: users } },
  })
  // `Users` would be last by name and fall out, but the reference from the response secures its
  // place, so `T199` goes along with `T200`. Being chosen first does not move it forward: it still
  // stands at the end of the list.
  expect(leftOut.map(({ name }) => name)).toEqual(['T199', 'T200'])
  expect(entities.at(-1)!.name).toBe('Users')
})

test('what does not fit is told, and its live tables are no strangers', () => {
  const names = Array.from({ length: 203 }, (_, index) => `T${String(index).padStart(3, '0')}`)
  const schemas = Object.fromEntries(names.map((name) => [name, { properties: { id } }]))
  const doc = { components: { schemas } }
  expect(readDataModel(doc).leftOut.map(({ name }) => name)).toEqual(['T200', 'T201', 'T202'])
  const columns = [{ name: 'id', isPrimaryKey: true }]
  // `t201s` is the live table of `T201`, one of the three schemas left out. It must not be taken
  // for a table unknown to the document, unlike `other`.
  const liveTables = [
    { name: 't201s', columns },
    { name: 'other', columns },
  ]
  const { orphanTables, openQuestions } = reconcileDataModel({ doc, liveTables })
  expect(orphanTables.map(({ table }) => table)).toEqual(['other'])
  expect(openQuestions[0]!.message).toBe(
    'The document describes 3 more table(s) that are not here: T200, T201, T202.',
  )
})

test('a document of version 2.0 has tables, too', () => {
  const schema = { $ref: '#/definitions/Pet' }
  const doc = wholeOf({
    swagger: '2.0',
    paths: { '/pets': { get: { responses: { 200: { schema: { type: 'array', items: schema } } } } } },
    definitions: { Pet: { properties: { id, mother: schema } } },
  } as OpenApiDocument)
  // A reference to `#/definitions/Pet` ends up as `schema:Pet`, like one to a component, and a pet
  // may point to its own table. The list in the response refers to `Pet` and so makes no second
  // table.
  expect(extractEntities(doc).map(outline)).toEqual([
    'pets: id integer key, mother integer/int64 -> schema:Pet',
  ])
  // The use is found through the items of the list, not just where a response names the schema
  // directly.
  expect([...schemaUsage(doc).operationsOf('Pet')]).toEqual(['GET /pets'])
})

test('a few lines that ask for billions of schemas are read in no time', () => {
  // Each level names the next one 30 times, and there are nine such levels above `L9`. Followed
  // one by one, the references of `L0` lead to 30 to the power of 9 copies of it, almost 20
  // trillion.
  const wide = (name: string) => ({ allOf: Array(30).fill(ref(name)) })
  const levels = Object.fromEntries(
    Array.from({ length: 9 }, (_, level) => [`L${level}`, wide(`L${level + 1}`)]),
  )
  const document = { components: { schemas: { ...levels, L9: { properties: { id } } } } }
  // Only the time matters here: unfolding every reference afresh would not end within any useful
  // limit.
  expect(processorTime(() => extractEntities(document))).toBeLessThan(5000)
})
