import { expect, test } from 'vitest'
import { EditedText } from './edited-text'

test('edits anywhere, in any order, give the text that splicing gives', () => {
  let seed = 7
  const random = (below: number) => {
    seed = (seed * 48_271) % 2_147_483_647
    return seed % below
  }
  let spliced = 'openapi: 3.2.0\npaths: {}\n'
  const edited = new EditedText(spliced)
  for (let round = 0; round < 2000; round++) {
    const rangeOffset = random(spliced.length + 1)
    const rangeLength = random(Math.min(4, spliced.length - rangeOffset + 1))
    const text = 'abc\n'.slice(0, random(5))
    edited.change({ rangeOffset, rangeLength, text })
    spliced = spliced.slice(0, rangeOffset) + text + spliced.slice(rangeOffset + rangeLength)
    if (random(10) === 0) expect(edited.toString()).toBe(spliced)
  }
  expect(edited.toString()).toBe(spliced)
})
