/*
 * Builds a small document with one schema and asks five parts of the program for an example of it:
 * the mock, the snippet, the request body, the test request and the sample rows of the data model.
 * All five must give the same values, so that nobody sees one plate number here and another there.
 */
import { expect, test } from 'vitest'
import { extractEntities } from '../../datamodel/core/entities/extract-entities'
import { sampleRows } from '../../datamodel/core/sample-rows'
import type { OpenApiDocument } from '../../openapi/document'
import { operationsOf } from '../../openapi/reading/operations'
import { bodyExample } from '../../request/model/body-example'
import { normalize } from '../../snippets/normalize'
import { mockRoutes } from '../mock/mock-routes'
import { exampleRequest } from './example-request'

test('a field has the same example wherever somebody meets it', () => {
  // The fields differ in what their example rests on: one given beside a reference, a pattern,
  // limits on a number, and a quotation in the description.
  const car = {
    currency: { $ref: '#/components/schemas/Code', example: 'EUR', maxLength: 3 },
    plate: { type: 'string', pattern: '^[A-Z]{2}-\\d{3}$' },
    seats: { type: 'integer', minimum: 3, multipleOf: 2 },
    name: { type: 'string', description: 'Such as "Golf".' },
  }
  const content = { 'application/json': { schema: { $ref: '#/components/schemas/Car' } } }
  const responses = { 200: { description: 'Kept', content } }
  const document: OpenApiDocument = {
    openapi: '3.1.0',
    info: { title: 'Cars', version: '1' },
    paths: { '/cars': { post: { requestBody: { content }, responses } } },
    components: { schemas: { Code: { type: 'string' }, Car: { type: 'object', properties: car } } },
  }
  const [placed] = operationsOf(document)
  const [entity] = extractEntities(document)
  const { columns, rows } = sampleRows(entity!, 1)
  // A row is a list in the order of its columns; with the keys put back it can be compared with
  // the objects.
  const row = Object.fromEntries(columns.map(({ key }, at) => [key, rows[0]![at]]))
  const shown = {
    mock: JSON.parse(String(mockRoutes(document)[0]!.answer().body)),
    sample: normalize({ document, path: '/cars', method: 'post' }).body?.value,
    request: JSON.parse(bodyExample(placed!.operation.requestBody, document).body),
    test: exampleRequest(document, placed!).body?.value,
    row: Object.fromEntries(Object.keys(car).map((name) => [name, row[name]])),
  }
  // Four seats are the smallest multiple of 2 that is not below 3.
  const same = { currency: 'EUR', plate: 'AB-456', seats: 4, name: 'Golf' }
  expect(shown).toEqual({ mock: same, sample: same, request: same, test: same, row: same })
})
