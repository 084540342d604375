/*
 * Checks the one-line hint beside a parameter, which joins type, allowed values and description as
 * far as they are there.
 */
import { expect, test } from 'vitest'
import type { OpenApiDocument, Parameter } from '../../openapi/document'
import { parameterHint } from './parameter-schema'

const document: OpenApiDocument = {
  components: {
    schemas: { State: { type: 'string', enum: ['healthy', 'ill'] }, Size: { oneOf: [{ type: 'integer' }] } },
  },
}
const state = { $ref: '#/components/schemas/State' }

// References are followed first, also inside content. Size has no type of its own, so oneOf is
// named instead. Of a description only the first line is used, without its Markdown signs.
test.each<[hint: string, Partial<Parameter>]>([
  [
    'string · healthy, ill · Only pets in this state',
    { schema: state, description: '**Only** pets in this state\n…' },
  ],
  ['integer (int64)', { schema: { type: 'integer', format: 'int64' } }],
  ['string | null', { schema: { type: ['string', 'null'] } }],
  ['oneOf', { schema: { $ref: '#/components/schemas/Size' } }],
  ['string · healthy, ill', { content: { 'application/json': { schema: state } } }],
  ['any', { schema: true }],
  ['never', { schema: false }],
  ['How many', { description: 'How many' }],
])('whoever fills in a parameter reads "%s" beside it', (hint, parameter) => {
  expect(parameterHint({ name: 'state', in: 'query', ...parameter }, document)).toBe(hint)
})
