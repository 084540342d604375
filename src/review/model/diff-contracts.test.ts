/*
 * Compares pairs of small documents that describe a single path, and checks the exact messages,
 * with '!' before those that break callers. The pairs cover operations, parameters, bodies and
 * success responses, also where a parameter or a body is a reference into the components.
 */
import { expect, test } from 'vitest'
import type { OpenApiDocument } from '../../openapi/document'
import { diffContracts } from './diff-contracts'

/**
 * An undefined get leaves the method out of the path, as if the operation did not exist, while {}
 * is an operation that declares nothing.
 */
const pets = (get: object | undefined, more: object = {}) =>
  ({ paths: { '/pets': { ...(get && { get }), ...more } } }) as OpenApiDocument
const limit = { name: 'limit', in: 'query', schema: { type: 'integer' } }

test.each([
  ['a removed operation', pets({}), pets(undefined), ['! Operation GET /pets was removed.']],
  ['a new operation', pets({}), pets({}, { post: {} }), ['  Operation POST /pets was added.']],
  [
    'parameters',
    pets({ parameters: [limit, { name: 'gone', in: 'query' }] }),
    pets({
      parameters: [
        { ...limit, required: true, schema: { type: 'string' } },
        { name: 'key', in: 'header', required: true },
      ],
    }),
    [
      '! Parameter limit became required.',
      '! Parameter limit type changed from integer to string.',
      '! Parameter gone (query) was removed.',
      '! Required parameter key was added.',
    ],
  ],
  [
    'parameters that are written once for all',
    {
      ...pets({ parameters: [{ $ref: '#/components/parameters/limit' }] }),
      components: { parameters: { limit } },
    },
    {
      ...pets({ parameters: [{ $ref: '#/components/parameters/limit' }] }),
      components: { parameters: { limit: { ...limit, required: true } } },
    },
    ['! Parameter limit became required.'],
  ],
  [
    'a body that is written once for all',
    {
      ...pets({ requestBody: { $ref: '#/components/requestBodies/pet' } }),
      components: { requestBodies: { pet: {} } },
    },
    {
      ...pets({ requestBody: { $ref: '#/components/requestBodies/pet' } }),
      components: { requestBodies: { pet: { required: true } } },
    },
    ['! Request body became required.'],
  ],
  [
    'bodies and answers',
    pets({ requestBody: {}, responses: { 200: {}, 404: {} } }),
    pets({ requestBody: { required: true }, responses: { 201: {} } }),
    ['! Request body became required.', '! Success response 200 was removed.'],
  ],
])('callers hear of %s', (_, before, after, expected) => {
  const found = diffContracts(before, after)
  // The order counts, too: what happened to old parameters comes first, in their old order, then
  // the added ones. In the last row neither the lost 404 nor the new 201 yields a message.
  expect(found.map(({ breaking, message }) => `${breaking ? '!' : ' '} ${message}`)).toEqual(expected)
})
