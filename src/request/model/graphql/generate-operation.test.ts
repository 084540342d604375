/*
 * Builds query structures step by step, generates operations from them and compares text,
 * variables and error messages. The graphql library serves as the judge: the index is made from
 * the introspection of the same schema against which the generated documents are validated, so a
 * document must be right for a real schema and not just match an expected text.
 */
import { buildSchema, introspectionFromSchema, parse, validate } from 'graphql'
import { expect, test } from 'vitest'
import { type GraphqlBuilderInput, generateGraphqlOperation } from './generate-operation'
import {
  addListItem,
  addRootField,
  emptyStructure,
  expand,
  type QueryStructure,
  setAlias,
  setValue,
  tickField,
} from './query-structure'
import { indexIntrospection, rootTypeOf } from './schema-index'

/**
 * The types hold the hard cases: "pages" is non-null but has a default and may be left out, Filter
 * contains itself, and "name" has one type in User and another in Post.
 */
const source = buildSchema(`
  type Query {
    user(id: ID!): User
    node(id: ID = "1"): Node
    find(where: Filter, kinds: [Kind!], pages: Int! = 3): [User!]!
  }
  interface Node { id: ID! }
  type User implements Node { id: ID! name: String posts(first: Int): [Post!]! }
  type Post implements Node { id: ID! title: String name: [String!] }
  input Filter { age: Int! name: String and: [Filter!] }
  enum Kind { CAT DOG }
`)
const schema = indexIntrospection({ data: introspectionFromSchema(source) })

/**
 * A step takes a structure and returns the next, so that steps can stand in lists and tables and
 * be folded over emptyStructure. Their order counts: roots are numbered as they are added, which
 * makes "node" after "find" node#2.
 */
type Step = (structure: QueryStructure) => QueryStructure
const root =
  (name: string): Step =>
  (structure) =>
    addRootField(structure, rootTypeOf(schema, 'query')!.fields!.find((field) => field.name === name)!)
const tick =
  (...paths: string[]): Step =>
  (structure) =>
    paths.reduce((next, path) => tickField(next, path, true), structure)
const enter =
  (path: string, value: string): Step =>
  (structure) =>
    setValue(structure, path, value)
const open =
  (path: string): Step =>
  (structure) =>
    expand(structure, path, true)

const generate = (steps: Step[], more: Partial<GraphqlBuilderInput> = {}) =>
  generateGraphqlOperation({
    schema,
    operation: 'query',
    operationName: 'MyQuery',
    structure: steps.reduce((structure, step) => step(structure), emptyStructure),
    ...more,
  })

const user = [
  root('user'),
  enter('user#1:id', '42'),
  tick('user#1.name', 'user#1.posts', 'user#1.posts.title'),
  enter('user#1.posts:first', '5'),
]

test('ticked fields become a query with variables, or with its values in place', () => {
  // The path user#1:id becomes the variable user_1_id. Its "42" stays text because the type is ID,
  // while the "5" for an Int becomes a number.
  expect(generate(user)).toEqual({
    document: `query MyQuery($user_1_id: ID!, $user_1_posts_first: Int) {
  user(id: $user_1_id) {
    name
    posts(first: $user_1_posts_first) {
      title
    }
  }
}
`,
    variables: { user_1_id: '42', user_1_posts_first: 5 },
    errors: [],
  })
  expect(generate(user, { inline: true }).document).toBe(`query MyQuery {
  user(id: "42") {
    name
    posts(first: 5) {
      title
    }
  }
}
`)
})

test('filters, lists, enums and fragments are written as the server wants them', () => {
  const steps = [
    root('find'),
    open('find#1:where'),
    enter('find#1:where.age', '2.9'),
    enter('find#1:where.name', 'a "b"'),
    (structure: QueryStructure) => addListItem(addListItem(structure, 'find#1:kinds'), 'find#1:kinds'),
    enter('find#1:kinds@it1', 'DOG'),
    enter('find#1:kinds@it2', 'CAT'),
    tick('find#1.id'),
    root('node'),
    open('node#2|Post'),
    tick('node#2|Post.title'),
  ]
  const { document, errors } = generate(steps, { inline: true })
  // 2.9 is cut to 2 for an Int, and enum values stand without quotes. The arguments "pages" and
  // "id" are missing because both have defaults.
  expect(document).toBe(`query MyQuery {
  find(where: { age: 2, name: "a \\"b\\"" }, kinds: [DOG, CAT]) {
    id
  }
  node {
    __typename
    ... on Post {
      title
    }
  }
}
`)
  expect(errors).toEqual([])
  // The form with variables is validated too, as its declared types must fit the places where they
  // are used.
  for (const text of [document, generate(steps).document])
    expect(validate(source, parse(text)).map(({ message }) => message)).toEqual([])
})

// The whole list of messages is compared, so each case also proves that one mistake draws no
// second message. An expanded filter needs its "age"; left collapsed, the optional argument would
// simply be omitted.
test.each<[string, Step[], string]>([
  ['nothing', [], 'Add at least one root field before running the operation.'],
  ['a missing argument', [root('user'), tick('user#1.name')], 'Argument "id" of user is required (ID!).'],
  [
    'an empty fragment',
    [root('node'), tick('node#1.id'), open('node#1|User')],
    'Inline fragment on User is empty. Select a field inside it or collapse it.',
  ],
  [
    'a half filled filter',
    [root('find'), tick('find#1.id'), open('find#1:where')],
    'Field "age" of Filter is required.',
  ],
  [
    'an impossible alias',
    [...user, (structure) => setAlias(structure, 'user#1', '1st')],
    'Alias "1st" is not a valid GraphQL name: use letters, digits and underscore, not starting with a digit.',
  ],
])('%s is pointed out', (_, steps, message) => {
  expect(generate(steps).errors.map((error) => error.message)).toEqual([message])
})

test('an object of which nothing is ticked yet asks for its type, and the query runs', () => {
  const steps = [
    root('user'),
    enter('user#1:id', '1'),
    tick('user#1.name', 'user#1.posts'),
    enter('user#1.posts:first', '5'),
  ]
  const { document, variables } = generate(steps)
  expect(variables).toEqual({ user_1_id: '1', user_1_posts_first: 5 })
  expect(document).toContain(`posts(first: $user_1_posts_first) {
      __typename
    }`)
  expect(validate(source, parse(document))).toEqual([])
})

test('a name that has another type in another fragment gets an alias', () => {
  // User comes first and keeps the plain "name"; Post's is a list and has to step aside. "id" is
  // ID! everywhere and needs no alias.
  const kinds = [open('node#1|User'), tick('node#1|User.name'), open('node#1|Post'), tick('node#1|Post.name')]
  const { document } = generate([root('node'), tick('node#1.id'), ...kinds, tick('node#1|Post.id')])
  expect(document).toContain('nameOfPost: name')
  expect(validate(source, parse(document)).map(({ message }) => message)).toEqual([])
})

test('the same field twice gets a name, and a field that is unticked forgets what was below it', () => {
  const twice = [...user, root('user')].reduce((structure, step) => step(structure), emptyStructure)
  expect(twice.roots.map(({ path, alias }) => [path, alias])).toEqual([
    ['user#1', ''],
    ['user#2', 'user2'],
  ])
  // Unticking "posts" takes the ticked "title" and the value of "first" along, but leaves its
  // neighbours alone.
  const { selection, values } = tickField(twice, 'user#1.posts', false)
  expect([...selection, ...values.keys()]).toEqual(['user#1.name', 'user#1:id'])
})
