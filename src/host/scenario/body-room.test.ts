/*
 * Fills one `BodyRoom` step by step to see when it begins to cut answers.
 */
import { expect, test } from 'vitest'
import { BodyRoom } from './body-room'

test('a report takes whole answers until it has no more room, and small ones for ever', () => {
  const room = new BodyRoom()
  const lengthAfter = (length: number) => {
    const response = { status: 200, text: 'x'.repeat(length), body: {} }
    return room.fit({ index: 0, ref: '', name: '', status: 'passed', response }).response!.text!.length
  }
  const large = 20_000_000
  expect([lengthAfter(large), lengthAfter(large)]).toEqual([large, large])
  // Of 50,331,648 characters 10,331,648 are left. A cut answer takes nothing from them, so the
  // million that follows still fits.
  expect(lengthAfter(large)).toBeLessThan(5000)
  expect([lengthAfter(1_000_000), lengthAfter(3000)]).toEqual([1_000_000, 3000])
})
