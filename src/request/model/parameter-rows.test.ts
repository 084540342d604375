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
  expect(ids(rowsOf([a, query('bee'), c], rows, 'query'))).toEqual([idA, idB, idC, blank])
  expect(ids(rowsOf([c, a], rows, 'query'))).toEqual([idC, idA, blank])
  expect(ids(rowsOf([query('new'), a], rows, 'query')).slice(1)).toEqual([idA, blank])
  expect(rowsOf([a], rows).some(isBlank)).toBe(false)

  const emptied = rows.with(1, { ...rows[1]!, parameter: query('') }).slice(0, 3)
  expect(ids(rowsOf([a, c], emptied, 'query'))).toEqual([idA, idB, idC])
})

test('a value follows its parameter through every letter of a new name', () => {
  let rows = rowsOf([query('limit'), query('page')], [])
  let values = valued({ limit: '10', page: '3' })
  for (const name of ['limi', 'limit', 'limit2']) {
    const renamed = rows.with(1, { ...rows[1]!, parameter: query(name) })
    ;({ values, rows } = moveValues(values, rows, renamed))
  }
  expect(values).toEqual(valued({ limit: '10', limit2: '3' }))

  // A row that goes takes its value along, but not that of its namesake.
  ;({ values, rows } = moveValues(values, rows, rows.slice(0, 1)))
  expect(values).toEqual(valued({ limit: '10' }))
  const twins = rowsOf([query('limit'), query('limit')], rows)
  expect(moveValues(values, twins, twins.slice(0, 1)).values).toBe(values)
})
