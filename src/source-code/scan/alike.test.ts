/*
 * Checks when equal answers lower the confidence of operations, by their number and by their kind.
 */
import { expect, test } from 'vitest'
import type { ScanOperation } from '../../codescan/model/records'
import { doubtAlike } from './alike'

/**
 * Every third one reads: 30 operations are 10 GET and 20 POST, each a handler of its own by its
 * line.
 */
const operation = (at: number, type: string): ScanOperation => ({
  method: at % 3 === 0 ? 'GET' : 'POST',
  path: `/things/${at}`,
  parameters: [],
  responses: [
    { statusCode: '200', description: '', content: [{ mediaType: 'text/html', schema: { type } }] },
  ],
  gaps: [],
  confidence: 'high',
  origin: { file: 'things.py', line: at },
})

test('handlers that all seem to say the same are doubtful, but pages are alike everywhere', () => {
  const opened = (type: string, count: number) => {
    const all = Array.from({ length: count }, (_, at) => operation(at, type))
    doubtAlike(all)
    return all.filter(({ confidence }) => confidence !== 'high').length
  }
  // 12 handlers are below the least number of 25; a string counts as a page.
  expect(opened('object', 30)).toBe(30)
  expect(opened('object', 12)).toBe(0)
  expect(opened('string', 30)).toBe(0)
})
