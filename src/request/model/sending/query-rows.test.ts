import { expect, test } from 'vitest'
import type { Parameter } from '../../../openapi/document'
import { type ParameterValues, parameterKey } from '../saved-debug-request'
import { addressAfterRows, rowsAfterAddress } from './query-rows'

const parameters: Parameter[] = [
  { name: 'x', in: 'query' },
  { name: 'tags', in: 'query' },
]
const rows = (given: Record<string, unknown>): ParameterValues =>
  Object.fromEntries(
    Object.entries(given).map(([name, value]) => [
      parameterKey('query', name),
      { value: value ?? 'off', enabled: value !== null },
    ]),
  )

test('what is typed into the address stands in the rows, too, as long as it is there', () => {
  const typed = rowsAfterAddress(rows({ x: '5' }), parameters, '/a?x=1+2&tags=a&tags=b&other=1', '/a')
  expect(typed).toEqual(rows({ x: '1 2', tags: ['a', 'b'] }))
  expect(rowsAfterAddress(typed, parameters, '/a?tags=a&tags=b', '/a?x=1+2&tags=a&tags=b')).toEqual(
    rows({ tags: ['a', 'b'] }),
  )
  const same = rows({ x: '5' })
  expect(rowsAfterAddress(same, parameters, '/b?other=2', '/a')).toBe(same)
})

test.each([
  ['/a?x=2&other=1#top', { x: '5' }, '/a?other=1#top'],
  ['/a?x=2', { x: null }, '/a'],
  ['/a?x=2', { x: '2' }, '/a?x=2'],
  ['/a?wsdl&x=1+2', { x: '1 2', y: '1' }, '/a?wsdl&x=1+2'],
])('%s with the rows %j is %s', (url, given, expected) => {
  expect(addressAfterRows(url, rows(given))).toBe(expected)
})

test('a row that is switched off leaves the address, though both say the same', () => {
  const off = { [parameterKey('query', 'x')]: { value: '2', enabled: false } }
  expect(addressAfterRows('/a?x=2&other=1', off)).toBe('/a?other=1')
})

test('rows of one name share what the address has under it', () => {
  const twins = [...parameters, { name: 'x', in: 'query' }]
  const second = parameterKey('query', 'x', 2)
  const on = (value: unknown) => ({ value, enabled: true })
  const typed = rowsAfterAddress({}, twins, '/a?x=1&x=2&x=3', '/a')
  expect(typed).toEqual({ ...rows({ x: '1' }), [second]: on(['2', '3']) })
  expect(addressAfterRows('/a?x=1&x=2&x=3', typed)).toBe('/a?x=1&x=2&x=3')
  expect(addressAfterRows('/a?x=1&x=2&x=3', { ...typed, [second]: on('2') }, typed)).toBe('/a')
  expect(rowsAfterAddress(typed, twins, '/a?x=1', '/a?x=1&x=2&x=3')).toEqual(rows({ x: '1' }))
})
