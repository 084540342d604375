/*
 * Checks that an answer came within a number of milliseconds, the limit itself included. A limit
 * must be a positive finite number, though it may be written as a text such as "2000".
 */
import type { CheckKind } from './check-kind'
import { positiveNumberOf } from './read-operand'

export const responseTime: CheckKind<{ max: number }> = {
  read({ max: given }) {
    const max = positiveNumberOf(given)
    return max ? { max } : undefined
  },
  // An answer without a duration counts as 0 ms and so passes.
  compare: ({ max }, { durationMs = 0 }) => ({
    expected: `≤ ${max} ms`,
    actual: durationMs,
    passed: durationMs <= max,
    problem: `Expected at most ${max} ms, took ${durationMs} ms`,
  }),
  nameOf: ({ max }, t) => t('scenario.assertResponseTime', { max }),
  example: '{"assert":"responseTime","max":2000}: milliseconds',
  members: { max: { type: 'number', description: 'milliseconds.' } },
}
