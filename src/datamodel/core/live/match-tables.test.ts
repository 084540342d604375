/*
 * Tests how matchTables pairs entities with live tables, from exact names down to looser ones,
 * links and shared prefixes. The helpers build the smallest entities and tables that the matcher
 * reads and turn its Map into a plain object, so that each case is one line of data. An entity
 * that gets no table is simply absent from the result, which is why an empty object stands for "no
 * match".
 */
import { expect, test } from 'vitest'
import { defaultTableName } from '../entities/naming'
import { matchTables } from './match-tables'

/**
 * Without a second argument the table name is the derived one, which opens the looser matching.
 * Any other name counts as chosen by somebody.
 */
const entity = (name: string, tableName = defaultTableName(name)) => ({ id: name, name, tableName })
const link = (leftTable: string, rightTable: string) => ({
  ...entity(`${leftTable}+${rightTable}`, `${leftTable}_${rightTable}`),
  junction: { leftTable, rightTable },
})
const found = (entities: object[], tables: string[]) =>
  Object.fromEntries(
    [...matchTables(entities as never, tables.map((name) => ({ name })) as never)].map(([id, { name }]) => [
      id,
      name,
    ]),
  )

test.each<[string, object[], string[], Record<string, string>]>([
  ['by its name, in any letters', [entity('Pet')], ['PETS', 'dogs'], { Pet: 'PETS' }],
  ['by its own name before one that is like it', [entity('Pet')], ['Pet', 'pets'], { Pet: 'pets' }],
  ['by what others call it', [entity('UserAccount')], ['USER_ACCOUNT'], { UserAccount: 'USER_ACCOUNT' }],
  ['written without a joint', [entity('UserAccount')], ['useraccount'], { UserAccount: 'useraccount' }],
  ['never by a guess where two could be meant', [entity('UserAccount')], ['UserAccount', 'user_account'], {}],
  ['nor by another name than somebody has chosen', [entity('UserAccount', 'people')], ['useraccount'], {}],
  ['once', [entity('Pet'), { ...entity('Animal', 'pets'), id: 'b' }], ['pets'], { Pet: 'pets', b: 'pets' }],
  [
    'as a link of the same two, whichever comes first',
    [link('nurses', 'trainings')],
    ['training_nurse', 'nurses'],
    { 'nurses+trainings': 'training_nurse' },
  ],
])('a table is found %s', (_, entities, tables, expected) => {
  expect(found(entities, tables)).toEqual(expected)
})

test('a prefix that all tables have is no part of their names, unless there are only a few', () => {
  const wiki = ['page', 'user', 'link', 'image', 'text'].map((name) => `wiki_${name}`)
  const entities = [entity('Page'), entity('User')]
  expect(found(entities, wiki)).toEqual({ Page: 'wiki_page', User: 'wiki_user' })
  // Four tables are one short of the five that a prefix needs, so "wiki_page" keeps its prefix and
  // matches nothing. In the next line "settings" has no prefix at all, which rules out removal for
  // all tables.
  expect(found(entities, wiki.slice(0, 4))).toEqual({})
  expect(found(entities, [...wiki, 'settings'])).toEqual({})
  // Two areas of five tables each are enough. With "shop_page" in place of "shop_page2", Page
  // would have two candidates and get none.
  const shop = ['order', 'item', 'page2', 'cart', 'till'].map((name) => `shop_${name}`)
  expect(found(entities, [...wiki, ...shop])).toEqual({ Page: 'wiki_page', User: 'wiki_user' })
})
