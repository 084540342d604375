/*
 * Runs the document checks on a parsed YAML text and looks up the keys of each problem in that
 * same text. Cutting the found ranges out of their lines shows what a reader would see marked.
 */
import { expect, test } from 'vitest'
import type { JsonObject } from '../../base/record'
import { atOnce } from '../../base/steps'
import { parseYaml } from '../../openapi/parse-spec'
import { documentProblems } from '../../openapi/validate/document-problems'
import { locate } from './locate'

/**
 * `get` lacks the `id` that its path asks for, while `put` declares it. The `$ref` under `example`
 * is plain data and must yield no problem.
 */
const text = `openapi: 3.1.0
paths:
  /pets/{id}:
    get:
      parameters:
        - {name: page, in: query}
        - $ref: '#/components/parameters/gone'
    put:
      parameters: [{name: id, in: path}]
components:
  schemas:
    Pet:
      example: {$ref: '#/x'}
      properties:
        owner: { "$ref": "#/components/schemas/Owner" }
`
const read = () => parseYaml(text) as JsonObject

test('references that lead nowhere and undeclared path parameters are found, at their places', () => {
  const problems = atOnce(documentProblems(read()))
  expect(problems.map(({ message }) => message)).toEqual([
    "Can't resolve reference: #/components/parameters/gone",
    'Declared path parameter "id" needs to be defined as a path parameter at either the path or operation level',
    "Can't resolve reference: #/components/schemas/Owner",
  ])
  // A `$ref` is marked with its value, any other key by its name alone, hence the bare `get`.
  const places = locate({ text, paths: problems.map(({ keys }) => keys) })
  const lines = text.split('\n')
  expect(
    places.map((place) => lines[place!.line - 1]!.slice(place!.column - 1, place!.endColumn - 1)),
  ).toEqual(["$ref: '#/components/parameters/gone'", 'get', '"$ref": "#/components/schemas/Owner"'])
})

// `Pet` is the same object in both documents. Anything remembered about it from the first run,
// when `Owner` was missing, must not come back as a problem in the second.
test('a part that stays the same is judged by the new document', () => {
  const before = read()
  atOnce(documentProblems(before))
  const { schemas } = before.components as { schemas: JsonObject }
  const after = { ...before, paths: {}, components: { schemas: { ...schemas, Owner: {} } } }
  expect(atOnce(documentProblems(after))).toEqual([])
})
