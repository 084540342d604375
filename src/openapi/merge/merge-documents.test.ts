/*
 * Checks two edges of the three-way merge: repeated list items, and a change that both sides
 * share.
 */
import { expect, test } from 'vitest'
import { Clash, mergeDocuments } from './merge-documents'

test('of twins in a list none is lost: nobody can tell them apart, so nothing is merged', () => {
  const withItem = (...more: string[]) => ({ a: ['x', 'x', ...more] })
  expect(() => mergeDocuments(withItem(), withItem('own'), withItem('other'))).toThrow(Clash)
  expect(mergeDocuments({ a: ['x'] }, { a: ['x', 'own'] }, { a: ['x', 'other'] })).toEqual({
    a: expect.arrayContaining(['x', 'own', 'other']),
  })
})

test('what both have made alike is no clash, whatever else they have done', () => {
  // The order is base, own, other: only own changed "a" and only other added "b", so both survive.
  const merged = mergeDocuments({ title: 'A', a: 1 }, { title: 'B', a: 2 }, { title: 'B', a: 1, b: 3 })
  expect(merged).toEqual({ title: 'B', a: 2, b: 3 })
})
