/*
 * Makes 2000 random edits both in an EditedText and by plain slicing, and compares the two after
 * each one.
 */
import { expect, test } from 'vitest'
import { applyEdits } from '../engine/apply-edits'
import { EditedText } from './edited-text'

test('edits anywhere, in any order, give the text that splicing gives', () => {
  let seed = 7
  // The seed is fixed, so a failure comes again in the next run. Gives 0 to below - 1.
  const random = (below: number) => {
    seed = (seed * 48_271) % 2_147_483_647
    return seed % below
  }
  // Long enough for edits that lie far apart.
  let spliced = 'openapi: 3.2.0\npaths: {}\n'.repeat(2000)
  let whole = spliced
  const edited = new EditedText(spliced)
  for (let round = 0; round < 2000; round++) {
    const rangeOffset = random(spliced.length + 1)
    const rangeLength = random(Math.min(4, spliced.length - rangeOffset + 1))
    const text = 'abc\n'.slice(0, random(5))
    edited.change({ rangeOffset, rangeLength, text })
    spliced = spliced.slice(0, rangeOffset) + text + spliced.slice(rangeOffset + rangeLength)
    const { text: before, ...since } = edited.sinceThen()
    expect(before).toBe(whole)
    expect(applyEdits(before, [since])).toBe(spliced)
    // About one round in three puts the text together, after which an edit far away may begin a
    // new stretch.
    if (random(3) > 0) continue
    whole = edited.toString()
    expect(whole).toBe(spliced)
  }
  expect(edited.toString()).toBe(spliced)
})
