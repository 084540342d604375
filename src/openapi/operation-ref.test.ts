/*
 * Checks that formatting and parsing of operation names undo each other, blanks in the path
 * included.
 */
import { expect, test } from 'vitest'
import { formatOperationRef, parseOperationRef } from './operation-ref'

test('an operation and its name lead to each other', () => {
  const reference = formatOperationRef('get', '/pets and more')
  expect(reference).toBe('GET /pets and more')
  expect(parseOperationRef(reference)).toEqual({ method: 'get', path: '/pets and more' })
  // Trimming turns "GET " into "GET", which leaves no path.
  expect(['', 'GET', 'GET '].map(parseOperationRef)).toEqual([null, null, null])
})
