import { expect, test } from 'vitest'
import { strictJson } from './strict-json'

test.each([
  ['{"a": 1}', '{"a": 1}'],
  ['{"a": 1, // one\n "b": [1, 2,],}', '{"a": 1, \n "b": [1, 2]}'],
  ['/* all */ {"a": "// no, } comment", "n": {{n}},}', ' {"a": "// no, } comment", "n": {{n}}}'],
  ['{"big": 12345678901234567890,}', '{"big": 12345678901234567890}'],
  ['{"a": }', '{"a": }'],
  ['// nothing else', '// nothing else'],
])('%s goes out as %s', (typed, sent) => {
  expect(strictJson(typed)).toBe(sent)
})
