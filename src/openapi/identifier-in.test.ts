/*
 * Checks which keys identifierIn finds for a name: at the top, in the first item of a list, within
 * a single wrapper, or none.
 */
import { expect, test } from 'vitest'
import { identifierIn } from './identifier-in'

test.each<[unknown, string, string | undefined]>([
  [{ id: 7 }, 'bookId', 'id'],
  [{ id: 7, bookId: 8 }, 'bookId', 'bookId'],
  [[{ isbn: 'a' }, { isbn: 'b' }], 'isbn', '0 isbn'],
  [{ data: { id: 7 }, total: 1 }, 'bookId', 'data id'],
  [{ items: [{ id: 7 }] }, 'id', 'items 0 id'],
  // Whose it is nobody can tell.
  [{ owner: { id: 7 }, shop: { id: 8 } }, 'bookId', undefined],
  [{ id: 7 }, 'isbn', undefined],
  [[], 'id', undefined],
  // No thing has that for a name.
  [{ id: null, bookId: 8 }, 'bookId', 'bookId'],
  [{ id: null }, 'bookId', undefined],
])('%j calls the %s %j', (answer, name, keys) => {
  // Keys are joined by spaces, so "0 isbn" means the key isbn within item 0.
  expect(identifierIn(answer, name)?.join(' ')).toBe(keys)
})
