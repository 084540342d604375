/*
 * Runs mergeEdit over a table of lists that two sides changed at once.
 */
import { expect, test } from 'vitest'
import { mergeEdit } from './merge-edit'

const [cash, card, bank] = ['Cash', 'Card', 'Bank'].map((title) => ({ type: 'object', title }))
const named = { ...cash, description: 'Notes and coins' }

// The columns are name, before, after, now and merged. In the last row the edit still has a, but
// the others removed it and the edit left it alone, so it goes, while c is new and stays.
test.each([
  ['an item is edited while one comes above it', [cash], [named], [card, cash], [card, named]],
  ['both add one', [cash], [cash, card], [bank, cash], [bank, cash, card]],
  [
    'one goes while another is edited',
    [cash, card],
    [card],
    [cash, { ...card, title: 'Cards' }],
    [{ ...card, title: 'Cards' }],
  ],
  ['an item that the others took away is edited', [cash, card], [named, card], [card], [named, card]],
  ['the others took one away', ['a', 'b'], ['a', 'b', 'c'], ['b'], ['b', 'c']],
])('%s', (_, before, after, now, merged) => {
  expect(mergeEdit({ list: before }, { list: after }, { list: now })).toEqual({ list: merged })
})
