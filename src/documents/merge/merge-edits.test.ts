/*
 * Checks `mergeEdits` by applying its edits to the own text and comparing the outcome with a text
 * built by hand. The cases go from changes in different places, through a clash on one line, to
 * texts that are already equal.
 */
import { expect, test } from 'vitest'
import { applyEdits } from '../../editor/engine/apply-edits'
import { mergeEdits } from './merge-edits'

const base = 'openapi: 3.1.0\ninfo: {title: Pets}\npaths:\n  /a: {get: {}}\n  /b: {get: {}}\n'

test('what others have changed comes in by short edits, in its place whatever was typed before it', () => {
  // The own text gains characters and a line ahead of the disk's change, so offsets counted in
  // `base` would land too early.
  const own = base.replace('Pets', 'Pets & dogs').replace('3.1.0\n', '3.1.0 # ours\n# a line more\n')
  const disk = base.replace('/b: {get: {}}', '/b: {post: {}}').concat('  /c: {}\n')
  const { edits, withDisk } = mergeEdits({ base, own, disk })
  expect(withDisk).toBe(undefined)
  expect(applyEdits(own, edits)).toBe(own.replace('/b: {get: {}}', '/b: {post: {}}').concat('  /c: {}\n'))
  for (const { offset } of edits) expect(offset).toBeGreaterThanOrEqual(own.indexOf('  /b'))
})

test('where both have changed the same, there is a text with the words of each, and all else of both', () => {
  // Only the title clashes: `edits` keeps "Ours", `withDisk` puts in "Theirs", and both take the
  // disk's new `/b`.
  const own = `# ours\n${base.replace('Pets', 'Ours')}`
  const disk = base.replace('Pets', 'Theirs').replace('/b: {get: {}}', '/b: {post: {}}')
  const { edits, withDisk } = mergeEdits({ base, own, disk })
  const both = own.replace('/b: {get: {}}', '/b: {post: {}}')
  expect(applyEdits(own, edits)).toBe(both)
  expect(applyEdits(own, withDisk!)).toBe(both.replace('Ours', 'Theirs'))
})

test('a text that is the same on both sides needs no edit', () => {
  expect(mergeEdits({ base, own: `${base}# new\n`, disk: `${base}# new\n` })).toEqual({ edits: [] })
})
