/*
 * Compares a reader over pieces with the plain string, place by place, and then checks that
 * forgotten pieces are no longer used.
 */
import { expect, test } from 'vitest'
import { forgetPieces, joinText, readerOf } from './joined-text'
import { atOnce } from './steps'

test('a text in pieces reads like the text itself', () => {
  const text = 'a text, put together of pieces'
  // The limit of 0 forces the way that keeps the pieces; under the default limit so short a text
  // would be joined at once and `readerOf` would return the string itself.
  const joined = atOnce(joinText(['a text', '', ', put toge', 't', 'her of pieces'], 0))
  expect(joined).toBe(text)
  const reader = readerOf(joined)
  expect(reader).not.toBe(joined)
  // To and fro, and beyond both ends.
  for (const at of [0, 29, 5, 6, 16, 15, 17, 30, 7]) {
    expect(reader.charCodeAt(at)).toBe(text.charCodeAt(at))
    expect(reader.indexOf('t', at)).toBe(text.indexOf('t', at))
    expect(reader.slice(0, at)).toBe(text.slice(0, at))
    expect(reader.slice(at)).toBe(text.slice(at))
  }
  forgetPieces((text) => text === joined)
  expect(readerOf(joined)).toBe(joined)
})
