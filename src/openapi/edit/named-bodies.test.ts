/*
 * Checks that the bodies of an operation can be pointed at schemas that the document names, and
 * read back as the same names. The tests share one document; each builds an operation, changes it
 * with withNamedBodies and compares both the whole result and, in two of them, what bodiesOf reads
 * from it.
 */
import { expect, test } from 'vitest'
import type { Operation } from '../document'
import { bodiesOf, withNamedBodies } from './named-bodies'

/**
 * The space in "Pet owner" makes the reference need escaping, as %20, and bodiesOf has to undo
 * that.
 */
const document = {
  openapi: '3.1.0',
  components: {
    schemas: { Visit: { type: 'object' }, 'Pet owner': { type: 'object' } },
    responses: { Done: { description: 'Done', content: { 'application/json': { schema: {} } } } },
  },
}
const json = (schema: object) => ({ 'application/json': { schema } })

test('an operation gets bodies that the document names, and keeps what else it says', () => {
  const operation: Operation = {
    summary: 'Enter a visit',
    requestBody: {
      description: 'As it was',
      content: { 'application/merge-patch+json': { schema: {}, example: 1 }, 'text/csv': {} },
    },
    responses: { 404: { description: 'Unknown pet' }, 201: { $ref: '#/components/responses/Done' } },
  }
  // Both are there but neither schema is a reference. For the response, 404 is passed over for
  // 201, whose reference leads to Done.
  expect(bodiesOf(document, operation)).toEqual({ requestBody: 'unnamed', responseBody: 'unnamed' })

  const requestBody = { schema: 'Visit', isList: false }
  const responseBody = { schema: 'Pet owner', isList: true }
  const changed = withNamedBodies(document, operation, { requestBody, responseBody })
  const owner = { $ref: '#/components/schemas/Pet%20owner' }
  // The whole entry of the chosen media type is replaced, so its example goes while text/csv
  // stays. The reference under 201 becomes a copy written into the operation, since a change to
  // Done itself would reach whatever else refers to it.
  expect(changed).toEqual({
    summary: 'Enter a visit',
    requestBody: {
      description: 'As it was',
      content: {
        'application/merge-patch+json': { schema: { $ref: '#/components/schemas/Visit' } },
        'text/csv': {},
      },
    },
    responses: {
      404: { description: 'Unknown pet' },
      201: { description: 'Done', content: json({ type: 'array', items: owner }) },
    },
  })
  expect(bodiesOf(document, changed)).toEqual({ requestBody, responseBody })
  expect(withNamedBodies(document, operation, {})).toEqual(operation)
})

test('an operation without bodies gets its first', () => {
  // Without content there is no media type to read, so both members are undefined, which toEqual
  // treats as absent.
  expect(bodiesOf(document, {})).toEqual({})
  const body = { schema: 'Visit', isList: false }
  expect(withNamedBodies(document, {}, { requestBody: body, responseBody: body })).toMatchObject({
    requestBody: { required: true, content: json({ $ref: '#/components/schemas/Visit' }) },
    responses: { 200: { content: json({ $ref: '#/components/schemas/Visit' }) } },
  })
})

test('a body has the type that the server takes, and none comes with 204', () => {
  const body = { schema: 'Visit', isList: false }
  const schema = { $ref: '#/components/schemas/Visit' }
  const form = 'application/x-www-form-urlencoded'
  const operation: Operation = {
    requestBody: { content: { [form]: { schema: {} } } },
    responses: { 204: { description: 'Done' } },
  }
  // With no JSON type on offer, the first one listed is kept, here the form. Status 204 is skipped
  // as having no body, so the response goes to a new 200 beside it.
  const changed = withNamedBodies(document, operation, { requestBody: body, responseBody: body })
  expect(changed.requestBody).toEqual({ content: { [form]: { schema } } })
  expect(changed.responses).toEqual({
    200: { description: 'Successful response', content: json(schema) },
    204: { description: 'Done' },
  })
  expect(bodiesOf(document, changed)).toEqual({ requestBody: body, responseBody: body })
})
