import { expect, test } from 'vitest'
import { formatBytes } from '../../base/byte-size'
import { formatRemainingTime } from './amounts'

test.each([
  [Number.NaN, '0 B'],
  [0, '0 B'],
  [1023, '1023 B'],
  [1536, '1.5 KB'],
  [157_286_400, '150 MB'],
  [5 * 1024 ** 5, '5120 TB'],
])('%d bytes are %s', (bytes, text) => {
  expect(formatBytes(bytes)).toBe(text)
})

test.each([
  [undefined, ''],
  [Number.POSITIVE_INFINITY, ''],
  [0.4, '0 s'],
  [45, '45 s'],
  [61, '1 min 1 s'],
  [120, '2 min'],
  [3661, '1 h 1 min'],
  [7205, '2 h'],
])('%d seconds are "%s"', (seconds, text) => {
  expect(formatRemainingTime(seconds)).toBe(text)
})
