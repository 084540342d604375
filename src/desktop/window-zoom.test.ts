/*
 * Checks the steps through the fixed list of zoom factors, and that both ends hold still.
 */
import { expect, test } from 'vitest'
import { zoomAfter } from './window-zoom'

test('steps between half and double size, and back to the first', () => {
  expect([zoomAfter(1, 1), zoomAfter(1.75, 1), zoomAfter(2, 1)]).toEqual([1.1, 2, 2])
  expect([zoomAfter(1, -1), zoomAfter(0.5, -1)]).toEqual([0.9, 0.5])
  expect(zoomAfter(1.75, 0)).toBe(1)
})
