/*
 * Checks the line found in YAML, JSON and an empty text; a missing key gives the line of the last
 * one found.
 */
import { expect, test } from 'vitest'
import { lineFinder } from './line-finder'

const yaml = '# top\npaths:\n  /a:\n    get:\n      tags:\n        - x\n        - y\n'

test.each([
  [yaml, ['paths', '/a', 'get'], 4],
  [yaml, ['paths', '/a', 'get', 'tags', '1'], 7],
  [yaml, ['paths', '/a', 'get', 'responses'], 4],
  ['{\n  "paths": {\n    "/a": { "get": {} }\n  }\n}', ['paths', '/a', 'get'], 3],
  ['', ['paths'], 1],
])('%j at %j', (text, keys, line) => {
  expect(lineFinder(text)(keys)).toBe(line)
})
