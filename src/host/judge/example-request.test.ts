/*
 * Tests exampleRequest from two sides. Requests for operations of published documents are
 * validated against the schemas that these documents give for parameters and JSON bodies, and the
 * misfits are gathered by name, so that one run shows them together. A small document then fixes
 * exactly which parameters are sent and which are left out.
 */
import { expect, test } from 'vitest'
import { recordOf } from '../../base/record'
import { type OpenApiDocument, ownMember } from '../../openapi/document'
import { parseYaml } from '../../openapi/parse-spec'
import { operationParameters, operationsOf, type PlacedOperation } from '../../openapi/reading/operations'
import { dereference } from '../../openapi/references/resolve-reference'
import { answerSchema } from '../../request/model/schemas/answer-schema'
import { createSchemaValidator } from '../../request/model/schemas/schema-validator'
import { hasImpossibleBody, publishedDocuments, someOf } from '../test/published-documents'
import { exampleRequest } from './example-request'

/** What of the request its document would refuse. */
function wrongParts(document: OpenApiDocument, placed: PlacedOperation): string[] {
  const validator = createSchemaValidator()
  const fits = (schema: unknown, value: unknown) => {
    return validator.validate(answerSchema(schema, document, 'request').schema, value)
  }
  const { parameters, body } = exampleRequest(document, placed)
  const described = operationParameters(document, placed)
  // Parameters are matched by name and place. One that its document does not describe, such as a
  // forgotten name in the path, has no schema here and cannot be wrong.
  const wrong = parameters.filter(({ name, in: place, value }) => {
    const schema = described.find((each) => each.name === name && each.in === place)?.schema
    return schema !== undefined && !fits(schema, value)
  })
  const content = ownMember(dereference(placed.operation.requestBody, document), 'content')
  const { schema } = recordOf(dereference(ownMember(content, body?.mediaType ?? ''), document))
  // Only JSON bodies with a schema are validated; for others the parameters alone are reported.
  if (!body || !/json/.test(body.mediaType) || schema === undefined) return wrong.map(({ name }) => name)
  // The value may already be written as JSON, as "Rex" with its quotes is in the test below, so a
  // string is parsed before the schema sees it. A string that is no JSON throws here and ends the
  // test.
  const value = typeof body.value === 'string' ? JSON.parse(body.value) : body.value
  return [...wrong.map(({ name }) => name), ...(fits(schema, value) ? [] : ['body'])]
}

test('requests with the examples of published documents are as their schemas want them', async () => {
  const wrong: string[] = []
  let count = 0
  for await (const { file, document } of publishedDocuments()) {
    for (const placed of someOf(operationsOf(document))) {
      // Counted before the exception below, so operations with an impossible body are part of the
      // total though they are not validated.
      count++
      const name = `${file.split('/').at(-1)} ${placed.method} ${placed.path}`
      if (!hasImpossibleBody(name))
        wrong.push(...wrongParts(document, placed).map((part) => `${name}: ${part}`))
    }
  }
  expect(wrong).toEqual([])
  // An empty list of faults would also come from a run that found no documents; this lower bound
  // rules that out.
  expect(count).toBeGreaterThan(900)
}, 300_000)

// `id` stays because it is in the path, though nothing marks it as required, and `page` because it
// is required. `X-Trace` is optional and goes. `part` is described only as an optional query
// parameter, so that one is dropped and the name in the path is filled in separately.
test('a request has what it needs and no more, also where its document forgets to say so', () => {
  const document = parseYaml(`
openapi: 3.1.0
paths:
  /pets/{id}/{part}:
    post:
      parameters:
        - { name: id, in: path, example: 7, schema: { type: integer } }
        - { name: part, in: query, example: whole, schema: { type: string } }
        - { name: page, in: query, required: true, example: 2, schema: { type: integer } }
        - { name: X-Trace, in: header, example: on, schema: { type: string } }
      requestBody: { content: { application/json: { schema: { type: string }, example: Rex } } }
`) as OpenApiDocument
  const { parameters, headers, body } = exampleRequest(document, operationsOf(document)[0]!)
  const sent = parameters.map((each) => [each.in, each.name, each.value])
  // Described parameters come first and those added for the path last, hence `part` at the end.
  // Its value is made up, not the "whole" of the query parameter.
  expect(sent).toEqual([
    ['path', 'id', 7],
    ['query', 'page', 2],
    ['path', 'part', expect.any(String)],
  ])
  expect([headers, body?.value]).toEqual([[], '"Rex"'])
})
