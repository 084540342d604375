/*
 * Each test parses a small YAML text, runs documentProblems to its end with atOnce, and compares
 * the complete list of findings. Because whole lists are compared, the order of the findings is
 * fixed too, and an extra finding fails a test just as a missing one does. The texts therefore
 * also hold near misses that must stay silent.
 */
import { expect, test } from 'vitest'
import { atOnce } from '../../base/steps'
import { readSpec } from '../parse-spec'
import { documentProblems } from './document-problems'

/**
 * Flattens a finding to its keys, joined by spaces, and its message, so that an expected line
 * shows place and text together.
 */
const problemsOf = (text: string) =>
  atOnce(documentProblems(readSpec(text).document as never)).map(
    ({ keys, message }) => `${keys.join(' ')}: ${message}`,
  )

test('what breaks generated programs is named at its place', () => {
  const text = `openapi: 3.1.0
servers: [{url: 'https://{region}.shop.test/{stage}', variables: {region: {default: eu}}}]
security: [{none: []}]
tags: [{name: pets}, {name: shops}, {name: pets, description: All}]
paths:
  /pets/{id}:
    parameters:
      - {name: id, in: path, required: true, schema: {type: string}}
    get:
      operationId: pet
      security: [{key: []}, {kye: []}, {}]
      parameters:
        - {name: q, in: query, schema: {type: integer, default: ten, enum: [1, free]}}
        - $ref: '#/components/parameters/q'
        - {name: q, in: header, schema: {type: [string, 'null'], default: null}}
  /pets/{name}:
    parameters:
      - {name: name, in: path, required: true, schema: {type: number, default: 1}}
    get: {operationId: pet}
components:
  parameters:
    q: {name: q, in: query, schema: {type: string, default: '1'}}
  securitySchemes:
    key: {type: apiKey, in: header, name: X-Key}
`
  // Findings on the document as a whole come first, then those of each path, where values of a
  // wrong type precede clashes. Silent on purpose: the null default beside type [string, 'null'],
  // the default 1 of type number, since an integer is a number, and the q in the header, which
  // differs from the q in the query.
  expect(problemsOf(text)).toEqual([
    'servers 0 url: The variable "stage" of this address is not declared',
    'security 0 none: The security scheme "none" is not declared in this document',
    'tags 2 name: The tag "pets" is declared twice',
    'paths /pets/{id} get parameters 0 schema default: The default is a string, but the type is integer',
    'paths /pets/{id} get parameters 0 schema enum 1: This value is a string, but the type is integer',
    'paths /pets/{id} get security 1 kye: The security scheme "kye" is not declared in this document',
    'paths /pets/{id} get parameters 1: The query parameter "q" stands in this list twice',
    'paths /pets/{name}: "/pets/{name}" and "/pets/{id}" are the same path',
    'paths /pets/{name} get operationId: GET /pets/{id} has the operationId "pet", too',
  ])
})

test('a list says what it holds, until 3.1', () => {
  const text = (version: string) => `openapi: ${version}\ncomponents: {schemas: {Names: {type: array}}}`
  // The keys end in "type" because the rule points at the member that asks for "items".
  expect(problemsOf(text('3.0.3'))).toEqual([
    'components schemas Names type: An array needs "items" before OpenAPI 3.1',
  ])
  // The same schema is still marked while it is read, but documentProblems drops findings marked
  // isOlder from 3.1 on.
  expect(problemsOf(text('3.1.0'))).toEqual([])
})

test('a sound document has no problems', () => {
  // Each part comes close to a finding: /a/c/b has a literal where /a/{x}/b has a variable,
  // nullable allows the null default, and x-note merely looks as if it held a schema with a wrong
  // default.
  const text = `openapi: 3.0.3
paths:
  /a/{x}/b: {parameters: [{name: x, in: path}], get: {operationId: a}}
  /a/c/b: {get: {operationId: b, parameters: [{name: x, in: query, schema: {type: string, nullable: true, default: null}}]}}
x-note: {schema: {type: string, default: 1}}
`
  expect(problemsOf(text)).toEqual([])
})

test('a path is looked at with its own servers, and what only another file can tell is marked', () => {
  // The security list names one scheme by its reference and by its plain name; neither may be
  // reported. Both paths differ in the variable's name alone, so the second one clashes.
  const text = `openapi: 3.2.0
security: [{'#/components/securitySchemes/key': []}, {key: []}]
paths:
  /shops/{id}/pets:
    servers: [{url: 'https://{region}.shop.test'}]
    parameters: [{name: id, in: path, required: true, schema: {$ref: 'shared.yaml#/id'}}]
    get: {}
  /shops/{shop}/pets:
    parameters: [{name: shop, in: path, required: true, schema: {$ref: '#/gone'}}]
    get: {}
components: {securitySchemes: {key: {type: apiKey, in: header, name: X-Key}}}
`
  const found = atOnce(documentProblems(readSpec(text).document as never))
  // Drops the leading "paths" key and the message. Outside is set for shared.yaml#/id, which
  // points to another file, but not for #/gone, which the document itself can refute.
  expect(found.map(({ keys, outside }) => [keys.slice(1).join(' '), outside])).toEqual([
    ['/shops/{id}/pets parameters 0 schema $ref', 'shared.yaml#/id'],
    ['/shops/{id}/pets servers 0 url', undefined],
    ['/shops/{shop}/pets parameters 0 schema $ref', undefined],
    ['/shops/{shop}/pets', undefined],
  ])
})
