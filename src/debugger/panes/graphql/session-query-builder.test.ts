/*
 * Tests how a session's body and its query builder keep in step. Each test opens a real store with
 * a builder tied to it, then works in both directions: edits to the builder must arrive in the
 * body, and a body or schema set from outside must arrive in the builder. Most of the checks read
 * the body, as that is what gets sent.
 */
import { buildSchema, introspectionFromSchema } from 'graphql'
import { expect, test } from 'vitest'
import type { JsonObject } from '../../../base/record'
import { areVariablesValid } from '../../../request/graphql/query-builder'
import {
  addRootField,
  removeRootField,
  setValue,
  tickField,
} from '../../../request/model/graphql/query-structure'
import { rootTypeOf } from '../../../request/model/graphql/schema-index'
import type { RequestState } from '../../../request/model/sending/request-state'
import { createDebugSessionStore } from '../../session/debug-session-store'
import { queryBuilderOf } from './session-query-builder'

const types = `
  type User { id: ID! name: String posts(first: Int): [Post!]! }
  type Post { title: String }
`
const schema = `type Query { user(id: ID!): User } ${types}`

/**
 * The store keeps a schema as its introspection, so the readable text is built and turned into
 * that form first.
 */
const discoveryOf = (text: string) => ({
  introspection: { raw: introspectionFromSchema(buildSchema(text)).__schema as unknown as JsonObject },
})

/**
 * The schema is in the store before the builder is asked for, so fields can be picked at once.
 */
function open(body = '', server = schema) {
  const store = createDebugSessionStore({ body } as RequestState, { discovery: discoveryOf(server) })
  const builder = queryBuilderOf(store)
  const tick = (...paths: string[]) => {
    for (const path of paths) builder.edit((structure) => tickField(structure, path, true))
  }
  return {
    store,
    builder,
    tick,
    // The name has to be a field of the schema's query type, otherwise the assertions hide an
    // undefined field.
    pick(name: string) {
      const field = rootTypeOf(builder.getState().schema, 'query')!.fields!.find((each) => each.name === name)
      builder.edit((structure) => addRootField(structure, field!))
    },
    enter: (path: string, value: string) => builder.edit((structure) => setValue(structure, path, value)),
    body: () => store.getState().body,
  }
}

/**
 * The common start: one root field with an argument and one ticked child. In a path, 'user#1' is
 * the picked root, '.' leads to a child field and ':' to an argument.
 */
function ticked() {
  const request = open()
  request.pick('user')
  request.enter('user#1:id', '42')
  request.tick('user#1.name')
  return request
}

test('what is ticked is what will be sent', () => {
  const { tick, enter, body, builder } = ticked()
  const before = body()
  // 'title' is ticked while its parent 'posts' is not. The body stays the same and 'posts' is only
  // marked as an ancestor; ticking it then brings in both.
  tick('user#1.posts.title')
  expect(body()).toBe(before)
  expect([...builder.getState().ancestors]).toContain('user#1.posts')
  tick('user#1.posts')
  // Values follow the argument's type: '5' for an Int is sent as the number 5, while '42' for an
  // ID stays a string. The variable is named after the path, so 'user#1.posts:first' becomes
  // `user_1_posts_first`.
  enter('user#1.posts:first', '5')
  expect(JSON.parse(body())).toEqual({
    query: `query MyQuery($user_1_id: ID!, $user_1_posts_first: Int) {
  user(id: $user_1_id) {
    name
    posts(first: $user_1_posts_first) {
      title
    }
  }
}
`,
    variables: { user_1_id: '42', user_1_posts_first: 5 },
  })
})

// The last column is how many picked roots are left under the new schema. The body must not change
// in either case.
test.each([
  ['has the same fields', `type Query { pets: Int user(id: ID!): User } ${types}`, 1],
  ['lacks one', 'type Query { pets: Int }', 0],
])('the query outlives another address whose server %s', (_, other, left) => {
  const { store, builder, body } = ticked()
  const before = body()
  // A change of address passes through a time without any schema, and the ticks have to survive
  // that.
  store.setState({ discovery: null })
  store.setState({ discovery: discoveryOf(other) })
  expect(body()).toBe(before)
  expect(builder.getState().structure.roots).toHaveLength(left)
  // Editing the variables writes the body anew. The query must come through even when the new
  // schema has left no root to build it from.
  builder.type('variables', '{"user_1_id": 1}')
  expect(JSON.parse(body()).query).toBe(JSON.parse(before).query)
})

/**
 * `n` is above the largest integer a JavaScript number holds exactly. Parsed and written again it
 * would end in 000, so comparing texts shows whether the variables were left alone.
 */
const stored = `{
  "query": "query A { user(id: 1) { id } } query B($n: Int) { user(id: 2) { posts(first: $n) { title } } }",
  "variables": {
    "n": 12345678901234567890
  },
  "operationName": "B"
}`

// Compared as text, not as parsed JSON: changing one word of the query may not touch the layout,
// the long number or the operation's name.
test('a stored query stays as it is until the user changes it', () => {
  const { builder, pick, body } = open(stored)
  expect(body()).toBe(stored)
  builder.type('document', JSON.parse(stored).query.replace('title', 'id'))
  expect(body()).toBe(stored.replace('title', 'id'))

  // A field that is picked once the user has typed waits until it is wanted.
  pick('user')
  // Typed text outranks a picked field until it is taken back.
  expect(body()).toBe(stored.replace('title', 'id'))
  builder.takeBack('document')
  // Nothing is ticked below 'user', so `__typename` fills the selection, which GraphQL does not
  // allow to be empty. The argument without a value gives no variable.
  expect(JSON.parse(body())).toEqual({
    query: 'query MyQuery {\n  user {\n    __typename\n  }\n}\n',
    variables: {},
  })
})

// An empty query does not discard the variables stored with it. An emptied variables text, on the
// other hand, counts as invalid and not as `{}`.
test('stored variables wait for their query, and none at all are no object', () => {
  const { builder, body } = open('{"query": "", "variables": {"id": 1}}')
  builder.type('document', 'q')
  expect(JSON.parse(body())).toEqual({ query: 'q', variables: { id: 1 } })
  builder.type('variables', '')
  expect(areVariablesValid(builder.getState())).toBe(false)
})

test('another saved request takes the place of all that was ticked and typed', () => {
  const { store, builder, body } = ticked()
  builder.type('variables', '{"user_1_id": 1}')
  // Set on the store and not through the builder, as when another request is loaded.
  store.setState({ body: stored })
  expect(builder.getState().structure.roots).toEqual([])
  builder.type('variables', '{"n": 2}')
  // Only the variables differ from the stored request: its query and the operation 'B' are kept.
  expect(JSON.parse(body())).toEqual({ ...JSON.parse(stored), variables: { n: 2 } })
})

test('a stored query makes way for what is ticked, and comes back without it', () => {
  const { builder, pick, tick, enter, body } = open(stored)
  pick('user')
  enter('user#1:id', '1')
  tick('user#1.name')
  expect(JSON.parse(body()).variables).toEqual({ user_1_id: '1' })
  // With its last root gone the builder has nothing to write, so the stored text returns
  // unchanged, long number included.
  builder.edit((structure) => removeRootField(structure, 'user#1'))
  expect(body()).toBe(stored)
})

test('typed texts that a click takes away come back with another', () => {
  const { builder, pick, body } = open(stored)
  pick('user')
  builder.type('document', 'query Typed { pets }')
  builder.type('variables', '{"typed": true}')
  const typed = body()
  for (const take of [() => builder.takeBack('document'), builder.clear]) {
    take()
    expect(body()).not.toContain('Typed')
    // The array is evaluated from left to right, so the body is read between the two calls. The
    // first brings the typed texts back, the second finds nothing more to restore.
    expect([builder.bringBack(), body(), builder.bringBack()]).toEqual([true, typed, false])
  }
  builder.clear()
  // Typing after a clear gives up what could have been brought back.
  builder.type('document', '{ new }')
  expect(builder.bringBack()).toBe(false)
})

test('one of several operations is chosen to run', () => {
  // Two operations and no name, so neither is chosen until the user does so.
  const { builder, body } = open(stored.replace(',\n  "operationName": "B"', ''))
  expect(JSON.parse(body()).operationName).toBeUndefined()
  builder.chooseRun('A')
  expect(JSON.parse(body()).operationName).toBe('A')
  // The new text has no operation 'A', so its name may not stay in the body.
  builder.type('document', '{ pets }')
  expect(JSON.parse(body()).operationName).toBeUndefined()
})
