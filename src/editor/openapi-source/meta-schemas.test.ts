/*
 * Checks which schema a text is given and what the analysis then finds with it. The first tests
 * look at the schema itself: the version chosen and the rewritten keywords. The later ones send
 * whole documents, and files with only a part of one, through `analyse` and compare the places of
 * the findings.
 */
import { expect, test } from 'vitest'
import { analyse } from '../engine/diagnostics/analyse'
import { metaSchemaOf } from './meta-schemas'

const versionOf = (text: string) => {
  const { $id } = metaSchemaOf(text)
  // Reads the version from the schema's own `$id`, so it shows which schema was really chosen.
  return /v2|3\.\d/.exec(String($id))?.[0]
}

// In the last three rows no supported version is recognised, and the newest schema steps in;
// 3.10.0 must not pass for 3.1.
test.each([
  ['openapi: 3.0.3\ninfo: {}', '3.0'],
  ['# ours\nopenapi: "3.1.0"', '3.1'],
  ["openapi: '3.2'", '3.2'],
  ['{\n  "openapi": "3.0.0",\n  "info": {}\n}', '3.0'],
  ['{"openapi":"3.1.0"}', '3.1'],
  ['swagger: "2.0"', 'v2'],
  ['openapi: 3.10.0', '3.2'],
  ['openapi: 2.0', '3.2'],
  ['', '3.2'],
])('%j is edited by the schema of %s', (text, version) => expect(versionOf(text)).toBe(version))

test('bounds of the 3.0 schema are those of later drafts', () => {
  const { Schema } = metaSchemaOf('openapi: 3.0.3').definitions as { Schema: { properties: object } }
  expect(Schema.properties).toMatchObject({ multipleOf: { type: 'number', exclusiveMinimum: 0 } })
  // `toMatchObject` overlooks additional members, so a `minimum` left beside the new bound needs a
  // check of its own.
  expect(Schema.properties).not.toMatchObject({ multipleOf: { minimum: 0 } })
})

test('schema objects of 3.1 know their keywords', () => {
  const { schema } = metaSchemaOf('openapi: 3.1.0').$defs as { schema: { properties: object } }
  // The vocabularies' references must point to their new place inside `schema`, or they would lead
  // nowhere.
  expect(schema.properties).toMatchObject({
    items: { $ref: '#/$defs/schema' },
    required: { $ref: '#/$defs/schema/$defs/stringArray' },
  })
})

const pets = `openapi: 3.1.0
info: { title: Pets, version: 1.0.0 }
paths:
  /pets:
    get:
      operationId: listPets
      parameters:
        - name: limit
          in: query
          required: false
          schema: { type: integer }
`

test.each([
  ['in: query', 'in: query', []],
  ['in: query', 'in: querry', ['9:11 Value must be one of: query, header, path, cookie.']],
  ['required: false', 'required: no way', ['10:11 Value must be of type boolean.']],
  ['operationId:', 'operationID:', ['6:7 Property "operationID" is not allowed here.']],
])('%j written as %j is found at its place', (right, written, findings) => {
  const text = pets.replace(right, written)
  const { diagnostics } = analyse({ text, mode: 'yaml', schema: metaSchemaOf(text), check: 'schema' })
  expect(diagnostics.map(({ line, column, message }) => `${line}:${column} ${message}`)).toEqual(findings)
})

// The number is the line of the one mistake in each text. Comparing the whole list also rules out
// further findings, which a wrongly guessed part would bring.
test.each([
  ['type: object\nproperties:\n  id: {type: strin}\n', 3],
  ['{\n  "type": "object",\n  "properties": {\n    "id": {"type": "strin"}\n  }\n}', 4],
  ['get:\n  responses: {200: {description: a}}\n  tags: all\n', 3],
  ['Pet:\n  type: object\n\nShop:\n  type: objet\n', 5],
  ['components:\n  schemas:\n    Pet: {type: objet}\n', 3],
  ['schemas:\n  Pet: {type: objet}\nresponses: {}\n', 2],
  ['limit:\n  name: limit\n  in: quer\n  schema: {}\n', 3],
  ['name: limit\nin: quer\nschema: {}\n', 2],
  ['type: apiKey\nin: header\nname: X\ndescription: 1\n', 4],
  ['Gone:\n  description: 1\n  content: {}\n', 2],
  ['/pets:\n  get:\n    tags: all\n', 3],
])('a file with a part of a document is checked as that part: %j', (text, line) => {
  const mode = text.startsWith('{') ? 'json' : 'yaml'
  const { diagnostics } = analyse({ text, mode, schema: metaSchemaOf(text), check: 'schema' })
  expect(diagnostics.map((each) => each.line)).toEqual([line])
})

// Neither these keys nor any below them point to a known part, so the schema is the empty one,
// which accepts everything.
test('an example in a file of its own may be anything', () => {
  const text = 'id: 1\nname: Rex\n'
  expect(analyse({ text, mode: 'yaml', schema: metaSchemaOf(text), check: 'schema' }).diagnostics).toEqual([])
})
