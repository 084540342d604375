/*
 * Checks that withNamedTable stores a table name in the text of a document and changes nothing
 * else there.
 */
import { expect, test } from 'vitest'
import type { OpenApiDocument } from '../../../openapi/document'
import { parseSpecCached } from '../../../openapi/parse-spec'
import { updateSpecText } from '../../../openapi/update-spec'
import { extractEntities } from './extract-entities'
import { withNamedTable } from './named-table'

/**
 * The comment and the inline braces are there to show that the writing survives a change.
 */
const text = `openapi: 3.1.0
components:
  schemas:
    # Who buys
    Customer:
      type: object
      properties: { id: { type: integer } }
    Shared: { $ref: 'other.yaml#/Shared' }
`
/**
 * Gives the new text, or undefined where withNamedTable finds no place.
 */
const name = (source: string, id: string, typed: string) => {
  const named = withNamedTable(parseSpecCached(source) as OpenApiDocument, id, typed)
  return named && updateSpecText(source, named)
}

test('a table keeps its name in its schema, and an empty one leaves no line', () => {
  const named = name(text, 'schema:Customer', ' clients ')!
  // In the replacement "$&" stands for the matched text, so exactly one line is added.
  expect(named).toBe(text.replace('{ id: { type: integer } }\n', '$&      x-table-name: clients\n'))
  expect(extractEntities(parseSpecCached(named))[0]!.tableName).toBe('clients')
  expect(name(named, 'schema:Customer', '')).toBe(text)
  // The usual name of Customer is customers already, so nothing is written.
  expect(name(text, 'schema:Customer', 'customers')).toBe(text)
})

test('before version 3 as well', () => {
  // Version 2 keeps its schemas under definitions.
  const old = "swagger: '2.0'\ndefinitions:\n  Customer:\n    type: object\n"
  expect(name(old, 'schema:Customer', 'clients')).toBe(`${old}    x-table-name: clients\n`)
})

// Shared is only a reference, Gone does not exist, and the last id belongs to no schema.
test.each(['schema:Shared', 'schema:Gone', 'request:POST /pets'])('%s has no place for a name', (id) => {
  expect(name(text, id, 'x')).toBeUndefined()
})
