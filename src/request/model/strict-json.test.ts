/*
 * Runs typed JSON through both readers: strictJson strips comments and trailing commas,
 * withoutComments strips comments alone, and each gives its input back when that would not yield
 * JSON.
 */
import { expect, test } from 'vitest'
import { strictJson, withoutComments } from './strict-json'

test.each([
  ['{"a": 1}', '{"a": 1}'],
  ['{"a": 1, // one\n "b": [1, 2,],}', '{"a": 1, \n "b": [1, 2]}'],
  ['/* all */ {"a": "// no, } comment", "n": {{n}},}', ' {"a": "// no, } comment", "n": {{n}}}'],
  ['{"big": 12345678901234567890,}', '{"big": 12345678901234567890}'],
  ['{"a": }', '{"a": }'],
  ['// nothing else', '// nothing else'],
])('%s is read as %s', (typed, sent) => {
  expect(strictJson(typed)).toBe(sent)
})

// Trailing commas survive here, because withoutComments drops them only to test the result.
test.each([
  ['{"a": 1, // one\n "b": [1, 2,],}', '{"a": 1, \n "b": [1, 2,],}'],
  ['{"a": "// no comment",}', '{"a": "// no comment",}'],
  ['{"a": /* nothing */ }', '{"a": /* nothing */ }'],
])('a server gets %s as %s', (typed, sent) => {
  expect(withoutComments(typed)).toBe(sent)
})
