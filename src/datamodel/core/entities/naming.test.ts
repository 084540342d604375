/*
 * Pins how names of schemas, tables and inline bodies are derived from each other, as tables of
 * inputs and expected results. Generated names depend on these rules, so a changed rule for word
 * endings or capitals shows up here.
 */
import { expect, test } from 'vitest'
import {
  componentNameForTable,
  defaultTableName,
  inlineEntityName,
  singularize,
  snakeCase,
  tableKey,
} from './naming'

/**
 * Each entry pairs a function with a record from input to expected result. Keys that are no plain
 * identifiers, as 'dbo.Users', are quoted.
 */
const table: [(text: string) => string, Record<string, string>][] = [
  [
    snakeCase,
    {
      userId: 'user_id',
      HTMLParser: 'html_parser',
      IPAddress: 'ip_address',
      'User Profile': 'user_profile',
      JSONValue2Go: 'json_value2_go',
      __x__: 'x',
      ID: 'id',
      tagIDs: 'tag_ids',
    },
  ],
  [
    defaultTableName,
    {
      UserProfile: 'user_profiles',
      Person: 'people',
      Category: 'categories',
      Address: 'addresses',
      user_account: 'user_accounts',
      Data: 'data',
      Quiz: 'quizes',
      Users: 'users',
      FAQ: 'faqs',
      Status: 'statuses',
      ImageAlias: 'image_aliases',
      注文: '注文',
      Größe: 'größes',
    },
  ],
  [
    singularize,
    {
      people: 'person',
      statuses: 'status',
      lenses: 'lens',
      addresses: 'address',
      nurses: 'nurse',
      warehouses: 'warehouse',
      expenses: 'expense',
      categories: 'category',
      churches: 'church',
      class: 'class',
      status: 'statu',
      movies: 'movy',
      keys: 'key',
    },
  ],
  [
    tableKey,
    {
      'dbo.Users': 'users',
      '`Users`': 'users',
      '[Sales].[Order Items]': 'order items',
      'x.y.z': 'z',
      '🙂.Users': 'users',
    },
  ],
  [
    componentNameForTable,
    {
      'dbo.user_accounts': 'UserAccount',
      people: 'Person',
      'order-items': 'OrderItem',
      ___: 'GeneratedComponent',
    },
  ],
]

// Spreads the records into one case for each input: function, input, expected result.
test.each(table.flatMap(([name, cases]) => Object.entries(cases).map((pair) => [name, ...pair] as const)))(
  '%o of %s is %s',
  (name, text, expected) => expect(name(text)).toBe(expected),
)

// The verb depends on the method and, for get, on the suffix too: Query for a request, List for a
// response or an item. The noun is the last part of the path in the singular, with {id} read as
// Id.
test.each([
  ['post', '/users', 'Request', 'CreateUserRequest'],
  ['get', '/users', 'Request', 'QueryUserRequest'],
  ['get', '/users/{id}', 'Response', 'ListIdResponse'],
  ['get', '/order-items', 'Item', 'ListOrderItemItem'],
  ['delete', '/people', 'Response', 'DeletePersonResponse'],
  ['head', '/users', 'Response', 'headUserResponse'],
  ['put', '/', 'Response', 'ReplaceResourceResponse'],
] as const)('the inline body of %s %s (%s) is called %s', (method, path, suffix, expected) => {
  // A method without a verb of its own, as head, stays as written, and the bare path / gives
  // Resource.
  expect(inlineEntityName(method, path, suffix)).toBe(expected)
})
