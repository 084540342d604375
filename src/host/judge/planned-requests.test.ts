/*
 * Plans requests for a selection of operations from published documents and checks that nothing
 * required is absent. For each operation, lacks builds a plan of one step, compares its values
 * with the required parameters, and then holds a JSON body against its schema. Placeholders in
 * that body are first filled from the document's example, since a user would supply those values.
 */
import { expect, test } from 'vitest'
import { isJsonType } from '../../base/media-type'
import { onlyNameInBraces } from '../../base/names-in-braces'
import { isRecord, recordOf } from '../../base/record'
import { type OpenApiDocument, ownMember } from '../../openapi/document'
import { formatOperationRef } from '../../openapi/operation-ref'
import { bodyTypes } from '../../openapi/reading/body-types'
import { operationParameters, operationsOf, type PlacedOperation } from '../../openapi/reading/operations'
import { dereference } from '../../openapi/references/resolve-reference'
import { answerSchema } from '../../request/model/schemas/answer-schema'
import { requestSchemaFor } from '../../request/model/schemas/operation-schemas'
import { buildTestPlan } from '../../scenario/model/plan/test-plan'
import { hasImpossibleBody, publishedDocuments, someOf } from '../test/published-documents'
import { englishText } from '../texts'
import { exampleRequest } from './example-request'
import { schemaProblems } from './schema-problems'

/** The plan with the document's examples in place of what its user is asked for. */
function filled(planned: unknown, example: unknown): unknown {
  // A string that is nothing but a name in braces gives way to the example at the same spot; other
  // strings stay as planned.
  if (typeof planned === 'string') return onlyNameInBraces(planned) ? example : planned
  if (Array.isArray(planned)) return planned.map((item, index) => filled(item, ownItem(example, index)))
  if (!isRecord(planned)) return planned
  return Object.fromEntries(
    Object.entries(planned).map(([name, member]) => [name, filled(member, ownMember(example, name))]),
  )
}
const ownItem = (list: unknown, index: number): unknown => (Array.isArray(list) ? list[index] : undefined)

function lacks(document: OpenApiDocument, placed: PlacedOperation): string[] {
  const { plan } = buildTestPlan([formatOperationRef(placed.method, placed.path)], document, englishText)
  const { values = {} } = plan!.steps[0]!.request!
  const missing = operationParameters(document, placed)
    .filter(({ required, in: place = '', name = '' }) => {
      // Values are grouped by place, then by name: a path parameter petId is looked up as
      // values.path.petId.
      const isSaid = ownMember(ownMember(values, place), name) !== undefined
      return required === true && ['path', 'query', 'header', 'cookie'].includes(place) && !isSaid
    })
    .map(({ name }) => String(name))
  const body = recordOf(dereference(placed.operation.requestBody, document))
  const [type = ''] = bodyTypes(body.content)
  // An absent body counts as missing where the document requires one and names a type for it.
  if (values.body === undefined) return body.required === true && type ? [...missing, 'body'] : missing
  // A body of another type is not held against a schema; its being there is enough.
  if (!isJsonType(type)) return missing
  const schema = requestSchemaFor(placed.operation, type, document)
  // Left unfilled, a placeholder would be text where the schema may want a number.
  const sent = filled(values.body, exampleRequest(document, placed).body?.value)
  const { problems } = schemaProblems(answerSchema(schema, document, 'request').schema, sent)
  return [...missing, ...problems]
}

test('planned requests of published documents have all that they must', async () => {
  const wrong: string[] = []
  let count = 0
  for await (const { file, document } of publishedDocuments()) {
    for (const placed of someOf(operationsOf(document))) {
      count++
      const name = `${file.split('/').at(-1)} ${placed.method} ${placed.path}`
      if (!hasImpossibleBody(name)) wrong.push(...lacks(document, placed).map((part) => `${name}: ${part}`))
    }
  }
  expect(wrong).toEqual([])
  // Keeps the test from passing because few or no documents were found.
  expect(count).toBeGreaterThan(900)
}, 300_000)
