/*
 * Checks how formatRemainingTime rounds, keeps two parts at most and answers nothing for unknown
 * or infinite durations.
 */
import { expect, test } from 'vitest'
import { formatRemainingTime } from './amounts'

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
