/*
 * Takes a line's place, the chain of lines that hold it, from one text and looks it up in another
 * with plain line arrays as models.
 */
import { expect, test } from 'vitest'
import { lineOfPlace, placeOfLine } from './same-place'

const linesOf = (text: string) => {
  const lines = text.split('\n')
  return { getLineCount: () => lines.length, getLineContent: (line: number) => lines[line - 1]! }
}

const shop = linesOf(`info:
  title: Shop
paths:
  /pets:
    get:
      tags: ['a']
      summary: All
  /shops:
    get:
      summary: All

      deprecated: true`)

test('a line is found again among others that read alike, however it is written now', () => {
  const formatted = linesOf(`# ours
info:
    title: "Shop"
paths:
    /pets:
        get:
            tags: [ "a" ]
            summary: "All"
    /shops:
        get:
            summary: "All"
            deprecated: true`)
  const found = (line: number) => lineOfPlace(formatted, placeOfLine(shop, line))
  expect([2, 5, 7, 10, 12].map(found)).toEqual([3, 6, 8, 11, 12])
})

test('where a line has gone, what held it is found', () => {
  expect(lineOfPlace(linesOf('paths:\n  /shops:\n    post: {}'), placeOfLine(shop, 12))).toBe(2)
  expect(lineOfPlace(linesOf('{}'), placeOfLine(shop, 12))).toBeUndefined()
})
