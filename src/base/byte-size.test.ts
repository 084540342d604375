/*
 * Pins `formatBytes` where rounding tips the decimals or the unit: 102,348 / 1024 is 99.949, just
 * below the 99.95 that drops the decimal.
 */
import { expect, test } from 'vitest'
import { formatBytes } from './byte-size'

test.each([
  [Number.NaN, '0 B'],
  [0, '0 B'],
  [1023, '1023 B'],
  [1536, '1.5 KB'],
  [102_348, '99.9 KB'],
  [102_399, '100 KB'],
  [1_048_063, '1023 KB'],
  [1_048_575, '1.0 MB'],
  [157_286_400, '150 MB'],
  [5 * 1024 ** 5, '5120 TB'],
])('%d bytes are %s', (bytes, text) => {
  expect(formatBytes(bytes)).toBe(text)
})
