import { expect, test } from 'vitest'
import { wholeOfText } from './reading/whole-document'

test.each([
  ['openapi: 3.1.0\ninfo:\n  version: 1.10\n', '1.10'],
  ['{"openapi": "3.1.0", "info": {"x-version": 2.0, "version": 2.00}}', '2.00'],
  ['info: {version: 3}', '3'],
])('the version of %j is %s', (text, version) => {
  expect(wholeOfText({ text }).info?.version).toBe(version)
})
