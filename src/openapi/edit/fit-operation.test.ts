/*
 * Fits operations written in the newest terms to documents of versions 2.0, 3.1 and 3.2. `fit`
 * needs only the version member and an operation, since the rest of the document hardly matters
 * here. The first test covers parameters and forms for 2.0, the second the schema of a streamed
 * event in all three.
 */
import { expect, test } from 'vitest'
import type { OpenApiDocument, Operation } from '../document'
import { fitOperation } from './fit-operation'

const fit = (version: object, operation: object) =>
  fitOperation({ paths: {}, ...version } as unknown as OpenApiDocument, operation as Operation)

test('version 2.0 gets the parameters that it knows, lists as they are sent, and a form in its fields', () => {
  // `title` is there to be dropped, both on the list and on its items; `minItems` narrows the
  // value and stays.
  const list = { type: 'array', items: { type: 'string', title: 'T' }, minItems: 1, title: 'T' }
  const plainList = { type: 'array', items: { type: 'string' }, minItems: 1 }
  // Only `tags` is a query list without `explode: false`, so only it gets `multi`. The cookie has
  // no counterpart and goes, and the object in `deep` becomes a string without its example.
  const parameters = [
    { name: 'tags', in: 'query', schema: list },
    { name: 'ids', in: 'query', explode: false, schema: list },
    { name: 'X-Ids', in: 'header', schema: list },
    { name: 'sid', in: 'cookie', schema: { type: 'string' } },
    { name: 'deep', in: 'query', required: true, schema: { type: 'object' }, example: 1 },
  ]
  const schema = {
    type: 'object',
    required: ['photo'],
    properties: { photo: { type: 'string', format: 'binary' }, age: { type: 'integer', maximum: 9 } },
  }
  const requestBody = { description: 'Ours', required: true, content: { 'multipart/form-data': { schema } } }
  const fitted = fit(
    { swagger: '2.0' },
    { summary: 'A', servers: [], callbacks: {}, parameters, requestBody },
  )
  // The form turns into one parameter per property, `photo` as a file because of its binary
  // format. The description of the body is not carried over to the fields.
  expect(fitted).toEqual({
    summary: 'A',
    consumes: ['multipart/form-data'],
    parameters: [
      { name: 'tags', in: 'query', ...plainList, collectionFormat: 'multi' },
      { name: 'ids', in: 'query', ...plainList },
      { name: 'X-Ids', in: 'header', ...plainList },
      { name: 'deep', in: 'query', required: true, type: 'string' },
      { name: 'photo', in: 'formData', required: true, type: 'file' },
      { name: 'age', in: 'formData', type: 'integer', maximum: 9 },
    ],
  })
})

test('what describes one event stands where the version has a place for it', () => {
  // The event schema and the list schema differ in type, so the results show which was taken:
  // where there is no `itemSchema`, the one for the event wins.
  const itemSchema = { type: 'object' }
  const responses = {
    200: {
      description: 'ok',
      headers: {},
      content: { 'text/event-stream': { itemSchema, schema: { type: 'array' } } },
    },
    204: { description: 'none' },
  }
  const newest = fit({ openapi: '3.2.0' }, { responses })
  expect(newest).toEqual({ responses })
  const inContent = { 'text/event-stream': { schema: itemSchema } }
  expect(fit({ openapi: '3.1.0' }, { responses }).responses).toEqual({
    200: { ...responses[200], content: inContent },
    204: responses[204],
  })
  // In 2.0 the media type moves to `produces`, the schema stands directly in the answer, and
  // `headers` goes with the content.
  expect(fit({ swagger: '2.0' }, { responses })).toEqual({
    produces: ['text/event-stream'],
    responses: { 200: { description: 'ok', schema: itemSchema }, 204: responses[204] },
  })
})
