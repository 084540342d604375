/*
 * Puts answers in the varied shapes a model may write through `readResolution` and compares what
 * comes back with the resolution they must become. Every row is an answer that gets accepted, so a
 * member that is read differently, left over or refused makes it fail. The answer goes in as JSON
 * text, which takes it through the search for JSON too.
 */
import { expect, test } from 'vitest'
import { readResolution } from './read-resolution'

const text = { type: 'string' }

// A row holds its title, the answer, and the resolution without its confidence. In the list of
// parameters, `size` has neither `schema` nor `required`, so it becomes `{}` and only `page` is
// required.
test.each<[string, object, object]>([
  [
    'objects of OpenAPI in place of schemas',
    {
      bodySchema: { required: true, content: { 'application/json': { schema: text } } },
      responseSchemas: {
        200: { description: 'A page', content: { 'text/html': { schema: text } } },
        404: text,
      },
    },
    { bodySchema: text, responseSchemas: { 200: { ...text, contentMediaType: 'text/html' }, 404: text } },
  ],
  [
    'a list of parameters',
    { querySchema: [{ name: 'page', in: 'query', required: true, schema: text }, { name: 'size' }] },
    { querySchema: { type: 'object', properties: { page: text, size: {} }, required: ['page'] } },
  ],
  [
    'all members that there are, and an outcome beside what it can tell',
    { outcome: 'insufficient', bodySchema: text, querySchema: null, headerSchema: {}, sseEvents: '' },
    { bodySchema: text },
  ],
  [
    'that only the sign-in is wrong, and no half of it',
    { outcome: 'no-change', signIn: [{ type: 'http', scheme: 'Bearer', bearerFormat: 'JWT' }, {}] },
    { signIn: [{ type: 'http', scheme: 'bearer' }, {}] },
  ],
  [
    'the name of a member twice, and that nobody can call it',
    { address: { address: '/pets' }, server: '/shop', querySchema: { querySchema: text }, served: false },
    { address: '/pets', server: '/shop', querySchema: text, served: false },
  ],
  [
    'two keys that are needed together',
    {
      signIn: [
        [
          { type: 'http', scheme: 'bearer' },
          { type: 'apiKey', in: 'header', name: 'X-Shop' },
        ],
      ],
    },
    {
      signIn: [
        [
          { type: 'http', scheme: 'bearer' },
          { type: 'apiKey', in: 'header', name: 'X-Shop' },
        ],
      ],
    },
  ],
  [
    'a way to sign in that no document can hold, which leaves it open who may call',
    { bodySchema: text, signIn: [{ type: 'http', scheme: 'basic' }, 'a letter'] },
    { bodySchema: text, unproven: ['signIn'] },
  ],
  ['a single way to sign in', { signIn: { type: 'mutualTLS' } }, { signIn: [{ type: 'mutualTLS' }] }],
  [
    'who may call as it fills in all members',
    { bodySchema: text, signIn: {}, address: '', server: null },
    { bodySchema: text },
  ],
])('a model may write %s', (_, answer, resolution) => {
  // No row states a confidence, so `medium` is the default at work. `toEqual` passes over
  // undefined members, but an `outcome` kept beside a schema would fail here.
  expect(readResolution(JSON.stringify(answer))).toEqual({
    success: true,
    resolution: { ...resolution, confidence: 'medium' },
  })
})
