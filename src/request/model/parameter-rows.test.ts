/*
 * Checks that table rows keep their ids while parameters are renamed, moved or removed, and that
 * values stay with their rows. The second test keeps rows and values in step, as each call of
 * moveValues needs the rows from before and after the change.
 */
import { expect, test } from 'vitest'
import type { Parameter } from '../../openapi/document'
import { isBlank, moveValues, type ParameterRow, rowsOf } from './parameter-rows'
import { type ParameterValues, parameterKey } from './saved-debug-request'

const query = (name: string): Parameter => ({ in: 'query', name })
const valued = (values: Record<string, string>): ParameterValues =>
  Object.fromEntries(
    Object.entries(values).map(([name, value]) => [parameterKey('query', name), { value, enabled: true }]),
  )
const ids = (rows: ParameterRow[]) => rows.map(({ id }) => id)

test('rows keep their identity when parameters are renamed, moved or removed', () => {
  const [a, b, c] = [query('a'), query('b'), query('c')]
  const rows = rowsOf([a, b, c], [], 'query')
  const [idA, idB, idC, blank] = ids(rows)
  expect(rows.map(({ parameter }) => parameter.name)).toEqual(['a', 'b', 'c', ''])
  // No old row has this name, so the row at the same place is taken over.
  expect(ids(rowsOf([a, query('bee'), c], rows, 'query'))).toEqual([idA, idB, idC, blank])
  expect(ids(rowsOf([c, a], rows, 'query'))).toEqual([idC, idA, blank])
  // The first old row already belongs to a, which is found by its object, so the new parameter
  // gets a fresh id.
  expect(ids(rowsOf([query('new'), a], rows, 'query')).slice(1)).toEqual([idA, blank])
  expect(rowsOf([a], rows).some(isBlank)).toBe(false)

  // The name of the second row is cleared and the blank row at the end cut off. The emptied row
  // should stay in the middle and serve as the blank one.
  const emptied = rows.with(1, { ...rows[1]!, parameter: query('') }).slice(0, 3)
  expect(ids(rowsOf([a, c], emptied, 'query'))).toEqual([idA, idB, idC])
})

test('a value follows its parameter through every letter of a new name, past rows of the same', () => {
  let rows = rowsOf([query('page'), query('limit')], [])
  let values = valued({ limit: '10', page: '3' })
  const change = (next: ParameterRow[]) => {
    values = moveValues(values, rows, next)
    rows = next
  }
  const rename = (name: string) => change(rows.with(0, { ...rows[0]!, parameter: query(name) }))
  rename('limi')
  // Now both rows are called limit. The first takes the plain key and the second the numbered one,
  // so 10 has to move to make room for 3.
  rename('limit')
  expect(values).toEqual({
    [parameterKey('query', 'limit')]: { value: '3', enabled: true },
    [parameterKey('query', 'limit', 2)]: { value: '10', enabled: true },
  })
  change(rows.toReversed())
  // Reversing the rows swaps their keys, and 10 is under the plain one again.
  expect(values[parameterKey('query', 'limit')]!.value).toBe('10')
  change(rows.toReversed())
  rename('limit2')
  expect(values).toEqual(valued({ limit: '10', limit2: '3' }))
  // A row that goes takes its value along.
  change(rows.slice(1))
  expect(values).toEqual(valued({ limit: '10' }))
  // With nothing moved, the very same object comes back, not just an equal one.
  expect(moveValues(values, rows, [...rows])).toBe(values)
})
