/*
 * Runs small schemas through `schemaFiller` and compares what comes back: references replaced by
 * their targets, `$defs` gone, and `{}` wherever a schema would contain itself or a pointer leads
 * nowhere.
 */
import { expect, test } from 'vitest'
import { schemaFiller } from './self-contained'

/**
 * The three uses of `$ref` differ: `next` is a real reference, the property called `$ref` is a
 * name with a schema, and the one in `default` is plain data. The last two must come through
 * unchanged.
 */
const node = {
  type: 'object',
  properties: { next: { $ref: '#/$defs/Node' }, $ref: { type: 'string' } },
  default: { $ref: '#/$defs/Node' },
}

test('a schema holds all that it refers to, and where it would hold itself anything may stand', () => {
  const root = { type: 'array', items: { $ref: '#/$defs/Node', title: 'First' }, $defs: { Node: node } }
  expect(schemaFiller()(root)).toEqual({
    type: 'array',
    items: { allOf: [{ ...node, properties: { ...node.properties, next: {} } }, { title: 'First' }] },
  })
  // The walk starts with "#" already counted as entered, so a reference to the root ends at once.
  expect(schemaFiller()({ items: { $ref: '#' } })).toEqual({ items: {} })
  expect(schemaFiller()({ items: { $ref: '#/gone' } })).toEqual({ items: {} })
})

test('schemas that refer to each other many times over end, too', () => {
  // Twelve schemas that each hold all twelve unfold into more paths than could be written out,
  // though no path repeats a schema. Here the budget for one schema ends it, not the check for
  // cycles.
  const names = Array.from({ length: 12 }, (_, index) => `S${index}`)
  const all = names.map((name) => [name, { $ref: `#/$defs/${name}` }])
  const $defs = Object.fromEntries(names.map((name) => [name, { properties: Object.fromEntries(all) }]))
  const filled = schemaFiller()({ $ref: '#/$defs/S0', $defs })
  expect(JSON.stringify(filled).length).toBeLessThan(2_000_000)
})
