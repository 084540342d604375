/*
 * Checks holdsChange on a YAML text that updateText has changed. The spreads share all untouched
 * members with the old value, so only the changed place differs by identity.
 */
import { expect, test } from 'vitest'
import { parseYaml } from '../parse-spec'
import { holdsChange } from './holds-change'
import { updateText } from './update-text'

/**
 * 200 times 16 characters make 3200, above the 2000 of shortPiece, so this path is followed entry
 * by entry.
 */
const text = `openapi: 3.2.0
tags: [pets, shop] # ours
paths:
  /pets:
    get:
      summary: ${'List all pets. '.repeat(200)}
      tags: [pets]
  /shop:
    get: {summary: Shop, parameters: [{name: page}]}
`
const before = parseYaml(text) as { paths: Record<string, { get: object }>; tags: string[] }

test.each([
  ['a word', { ...before, paths: { ...before.paths, '/pets': { get: { summary: 'New', tags: ['pets'] } } } }],
  ['an item of a list', { ...before, tags: ['pets', 'stores'] }],
  ['a member that came', { ...before, paths: { ...before.paths, '/new': { get: {} } } }],
  ['a member that went', { ...before, paths: { '/shop': before.paths['/shop'] } }],
])('that a text holds %s is told from the changed place alone, and never where it does not', (_, after) => {
  const changed = updateText(text, before, after)
  expect(holdsChange(changed, before, after)).toBe(true)
  expect(holdsChange(text, before, after)).toBe(false)
  // Swapped, the new text is asked for the old value.
  expect(holdsChange(changed, after, before)).toBe(false)
})
