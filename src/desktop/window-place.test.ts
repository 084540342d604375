/*
 * Checks how the bounds of a window become the place that is kept, and that a place written to
 * window.json is read back the same.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { hostForTests } from '../host/test/host-for-tests'
import { keepPlace, placeAfter, readPlace } from './window-place'

test('a maximised window comes back maximised, and returns to where it was before', () => {
  const moved = placeAfter(undefined, { left: 10, top: 20, width: 800, height: 600, windowState: 'normal' })
  // With a place known before, only `isMaximized` is taken over; 1920 by 1080 is dropped.
  const full = placeAfter(moved, { left: 0, top: 0, width: 1920, height: 1080, windowState: 'maximized' })
  expect(full).toEqual({ left: 10, top: 20, width: 800, height: 600, isMaximized: true })
  // Minimised bounds are ignored and the same object comes back, hence `toBe`.
  expect(placeAfter(full, { left: -32000, top: -32000, windowState: 'minimized' })).toBe(full)
})

test('a place is known at the next start, and a damaged one keeps nobody out', async () => {
  const { folder } = hostForTests()
  expect(await readPlace(folder)).toBeUndefined()
  const place = { left: -5, top: 20, width: 800, height: 600, isMaximized: true, zoom: 1.2 }
  await keepPlace(folder, place)
  expect(await readPlace(folder)).toEqual(place)
  // The first text fails in `JSON.parse`; the second parses, but its `left` is no integer.
  for (const text of ['{"left":', '{"left": "x", "top": 0, "width": 1, "height": 1}']) {
    writeFileSync(join(folder, 'window.json'), text)
    expect(await readPlace(folder)).toBeUndefined()
  }
  // Passes unless the promise rejects.
  await keepPlace(join(folder, 'nowhere'), place)
})
