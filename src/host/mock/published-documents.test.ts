/*
 * Checks the mock's answers against the schemas they are made from. The first test walks real
 * published documents, takes some routes of each, and gathers the failures in one list, so that a
 * run names them all instead of ending at the first. The second builds a small document whose
 * schemas refer to each other in circles. Both send the body through JSON and validate it with the
 * schema that answerSchema gives.
 */
import { expect, test } from 'vitest'
import type { MediaType, OpenApiDocument } from '../../openapi/document'
import { documentedResponse } from '../../openapi/documented-response'
import { findOperation } from '../../openapi/reading/operations'
import { dereference } from '../../openapi/references/resolve-reference'
import { answerSchema } from '../../request/model/schemas/answer-schema'
import { createSchemaValidator } from '../../request/model/schemas/schema-validator'
import { publishedDocuments, someOf } from '../test/published-documents'
import { mockRoutes } from './mock-routes'

const object = (properties: object, more = {}) => ({ type: 'object', properties, ...more })

test('answers of published documents are short, and valid against their schemas', async () => {
  const wrong: string[] = []
  let count = 0
  for await (const { file, document } of publishedDocuments()) {
    const check = createSchemaValidator()
    for (const { method, path, answer } of someOf(mockRoutes(document))) {
      const { operation } = findOperation(document, { method, path })!
      // Without a documented response the media type is empty, so the route is skipped below like
      // any that doesn't answer JSON.
      const { media = '', contents = {} } = documentedResponse(operation, document, true) ?? {}
      if (!/json/.test(media)) continue
      count++
      const { schema } = answerSchema((dereference(contents[media], document) as MediaType).schema, document)
      const { body } = answer()
      // The length is tested first, so an overlong body counts as wrong without being parsed.
      if (body.length > 200_000 || !check.validate(schema, JSON.parse(String(body))))
        wrong.push(`${file} ${method} ${path}`)
    }
  }
  // Its schema wants a tree without an end.
  expect(wrong).toEqual(['@readme/oas-examples/3.0/json/circular-request-bodies.json POST /direct'])
  // Without this the test would also pass if no documents were found or nearly all routes were
  // skipped.
  expect(count).toBeGreaterThan(500)
}, 300_000)

test('where kinds lead to each other on many ways, an answer has what it must', () => {
  const one = (kind: string) => ({ $ref: `#/components/schemas/${kind}` })
  const list = (kind: string) => ({ type: 'array', items: one(kind) })
  const map = (kind: string) => ({ type: 'object', additionalProperties: one(kind) })
  const either = (kind: string) => ({ anyOf: [one(kind), { type: 'string' }] })
  const kindOf = (properties: object, required: string[] = []) =>
    object({ id: { type: 'integer' }, ...properties }, { required: ['id', ...required] })
  // Each kind has a finite answer despite the circles: optional members can be left out, required
  // lists can be empty, and a required either can be a string. So E is satisfied by an integer id
  // and strings for b and d.
  const schemas = {
    A: kindOf({ a: either('E'), b: list('A') }),
    B: kindOf({ a: either('A'), b: list('B'), c: either('D'), d: list('C') }, ['b']),
    C: kindOf({ a: list('A'), b: either('E'), c: one('B') }, ['a', 'b']),
    D: kindOf({ a: map('E'), b: either('A') }, ['b']),
    E: kindOf({ a: map('E'), b: either('C'), c: list('D'), d: either('C') }, ['b', 'd']),
  }
  const responses = { 200: { description: '', content: { 'application/json': { schema: one('A') } } } }
  const document: OpenApiDocument = { paths: { '/': { get: { responses } } }, components: { schemas } }
  const { schema } = answerSchema(one('A'), document)
  const { body } = mockRoutes(document)[0]!.answer()
  expect(createSchemaValidator().validate(schema, JSON.parse(String(body)))).toBe(true)
})
