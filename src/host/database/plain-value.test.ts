/*
 * Checks that long values are shortened visibly and that everything else becomes something JSON
 * can hold.
 */
import { expect, test } from 'vitest'
import { longestValue } from './drivers/driver'
import { plainValue } from './plain-value'

test('of a long value an agent and a page get the beginning, and see that there is more', () => {
  for (const value of [Buffer.alloc(longestValue * 2), 'x'.repeat(longestValue * 2)]) {
    const shown = String(plainValue(value))
    expect(shown.length).toBeLessThan(longestValue + 10)
    expect(shown).toMatch(/…$/)
  }
  // JSON has no NaN, bigint or bytes, so these are expected as text.
  const values = [null, undefined, true, 7, Number.NaN, 7n, Buffer.of(0, 255), { a: 1 }]
  expect(values.map(plainValue)).toEqual([null, null, true, 7, 'NaN', '7', '0x00ff', '{"a":1}'])
})
