/*
 * Checks the small helpers for text and markup on single inputs, away from any tree. The cases are
 * mostly edges: values without a JSON form, references that are refused or left alone, and markup
 * that only resembles a format.
 */
import { expect, test } from 'vitest'
import { formatStarts, jsonKind, previewText } from './preview-text'
import { decodeXmlEntities, readXmlName } from './xml-text'

test.each([
  ['\uFEFF{"a":1}', '{"a":1}'],
  [5, '5'],
  [undefined, ''],
  [{ a: [1] }, '{\n  "a": [\n    1\n  ]\n}'],
])('the text of %j', (value, expected) => expect(previewText(value)).toBe(expected))

// Stringify throws on a circle, so the text falls back to what String makes of the object.
test('a value that holds itself is still a text', () => {
  const circle: Record<string, unknown> = {}
  circle.self = circle
  expect(previewText(circle)).toBe('[object Object]')
  expect(jsonKind(Number.POSITIVE_INFINITY)).toBe('string')
})

// Three outcomes are kept apart: a reference is decoded, left as it stands, or refused with an
// error. A capital X does not start a hexadecimal reference, and 55296 is half of a surrogate pair
// and no character.
test.each([
  ['&lt;a&gt; &#65;&#x1F600;', '<a> A😀'],
  ['a & b; &#X41;', 'a & b; &#X41;'],
  ['&nbsp;', 'Unknown XML entity: &nbsp;'],
  ['&#55296;', 'Invalid XML character reference'],
  ['&#xyz;', '&#xyz;'],
])('%s is read as %s', (text, expected) => {
  // The result or the message of the error lands in one variable, so one table can hold both kinds
  // of case.
  let read: string
  try {
    read = decodeXmlEntities(text)
  } catch (error) {
    read = (error as Error).message
  }
  expect(read).toBe(expected)
})

test('names and starts of markup', () => {
  // The end is the place just behind the name: eight characters from place 1 lead to 9.
  expect(readXmlName('<ns:pet-1 a="b">', 1)).toEqual({ name: 'ns:pet-1', end: 9 })
  expect(() => readXmlName('<1>', 1)).toThrow('Malformed XML: invalid name')
  expect(formatStarts.html.test('\n<!DOCTYPE html>')).toBe(true)
  // After "head" the pattern wants white space or ">", so a longer name does not pass.
  expect(formatStarts.html.test('<header>')).toBe(false)
  expect(formatStarts.xmlElement.test(' <pets count="2">')).toBe(true)
  expect(formatStarts.xmlElement.test('a < b')).toBe(false)
})
