import { expect, test } from 'vitest'
import { Clash, mergeDocuments } from './merge-documents'

test('of twins in a list none is lost: nobody can tell them apart, so nothing is merged', () => {
  const withItem = (...more: string[]) => ({ a: ['x', 'x', ...more] })
  expect(() => mergeDocuments(withItem(), withItem('own'), withItem('other'))).toThrow(Clash)
  expect(mergeDocuments({ a: ['x'] }, { a: ['x', 'own'] }, { a: ['x', 'other'] })).toEqual({
    a: expect.arrayContaining(['x', 'own', 'other']),
  })
})
