import { expect, test } from 'vitest'
import { jsonTemplate } from './json-template'

const document = {
  components: {
    schemas: {
      Line: {
        properties: {
          count: { type: ['integer', 'null'] },
          sku: { type: 'string' },
          gift: { type: 'boolean' },
        },
      },
    },
  },
}
const schema = {
  allOf: [
    { properties: { lines: { items: { $ref: '#/components/schemas/Line' } } } },
    { properties: { total: { type: 'number' } } },
  ],
}
const values: Record<string, string> = { two: '2', yes: 'true', word: 'many', later: '' }

test('a variable loses its quotes where the document wants no text and has not got one', () => {
  const body = {
    lines: [
      { count: '{{two}}', sku: '{{two}}', gift: '{{yes}}' },
      { count: '{{word}}', sku: 'x {{two}}', gift: '{{two}}' },
      { count: '{{later}}', more: '{{two}}' },
    ],
    total: '{{yes}}',
    none: null,
  }
  expect(jsonTemplate(body, schema, document, (name) => values[name])).toBe(
    '{"lines":[{"count":{{two}},"sku":"{{two}}","gift":{{yes}}},{"count":"{{word}}","sku":"x {{two}}","gift":"{{two}}"},{"count":{{later}},"more":"{{two}}"}],"total":"{{yes}}","none":null}',
  )
})
