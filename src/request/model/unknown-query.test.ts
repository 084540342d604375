/*
 * Checks which query names of an address count as unknown, with one string parameter and one API
 * key scheme as the names a document allows.
 */
import { expect, test } from 'vitest'
import type { Parameter } from '../../openapi/document'
import { unknownQueryNames } from './unknown-query'

const text = { type: 'string' }
const sort: Parameter = { name: 'sort', in: 'query', schema: text }
const key = { type: 'apiKey', in: 'query', name: 'key' }

// An object or an untyped schema may bring names of its own, so age goes unreported there, while a
// header called sort does not make the query name sort known.
test.each<[string, string, Parameter[], string[]]>([
  ['a slip', '/pets?sort=a&sotr=b', [sort], ['sotr']],
  ['items of a list', '/pets?sort[]=a&sort[1]=b', [sort], []],
  ['a sign-in', '/pets?key=a', [sort], []],
  ['a variable', '/pets?{{name}}=a', [sort], []],
  ['a header of that name', '/pets?sort=a', [{ ...sort, in: 'header' }], ['sort']],
  ['members of an object', '/pets?age=3', [{ ...sort, schema: { type: 'object' } }], []],
  ['one that allows anything', '/pets?age=3', [{ ...sort, schema: {} }], []],
  ['a whole query', '/pets?age=3', [{ name: 'all', in: 'querystring', schema: text }], []],
])('%s', (_, url, parameters, expected) => {
  const document = { components: { securitySchemes: { key } } }
  expect(unknownQueryNames(url, parameters, document)).toEqual(expected)
})
