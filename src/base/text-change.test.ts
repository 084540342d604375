/*
 * Compares the shortcuts for a text under edit with plain slicing. The module keeps one base and
 * its latest states between calls, so the order of the calls decides which branch answers.
 */
import { expect, test } from 'vitest'
import { applyTextChange, changeBetween, editText, partOf, wholeChangeBetween } from './text-change'

test('what is known of a text under edit is what reading it would tell', () => {
  let seed = 11
  // A fixed seed repeats the same edits in each run; the product stays far below 2^53, so it is
  // exact.
  const random = (below: number) => {
    seed = (seed * 48_271) % 2_147_483_647
    return seed % below
  }
  const beginning = 'openapi: 3.2.0\npaths: {}\n'
  const texts = [beginning, 'another text']
  for (let round = 0; round < 1000; round++) {
    const start = random(beginning.length + 1)
    const end = start + random(beginning.length - start + 1)
    const inserted = 'abcabc'.slice(random(7))
    const spliced = beginning.slice(0, start) + inserted + beginning.slice(end)
    expect(editText(beginning, { start, end, inserted })).toBe(spliced)
    texts.push(spliced)

    // Reaches back to texts of earlier rounds, which may no longer be known as states, so that
    // reading without them is tried too.
    const [before, after] = [texts.at(-1 - random(12)) ?? beginning, texts.at(-1 - random(12)) ?? beginning]
    expect(applyTextChange(before, changeBetween(before, after))).toBe(after)
    expect(applyTextChange(beginning, changeBetween(beginning, after))).toBe(after)
    expect(applyTextChange(after, changeBetween(after, beginning))).toBe(beginning)
    const from = random(after.length + 1)
    const to = from + random(after.length - from + 1)
    expect(partOf(after, from, to)).toBe(after.slice(from, to))

    expect(applyTextChange(before, wholeChangeBetween(before, after))).toBe(after)
    const [there, back] = [changeBetween(before, after), changeBetween(after, before)]
    // Makes `before` the base and drops the states of any other, so it comes after the checks that
    // need them.
    expect(editText(before, there)).toBe(after)
    expect(editText(after, back)).toBe(before)
  }
})

test('of what was typed last a part can go, and all of it', () => {
  const before = 'a: 1'
  const typed = editText(before, { start: 4, end: 4, inserted: '23' })
  expect(typed).toBe('a: 123')
  // The end, 5, falls short of 4 + 2 = 6, so this is not taken for a step back to the base.
  expect(editText(typed, { start: 4, end: 5, inserted: '' })).toBe('a: 13')
  expect(editText(typed, { start: 4, end: 6, inserted: '' })).toBe(before)
})
