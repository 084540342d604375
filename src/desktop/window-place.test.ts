import { expect, test } from 'vitest'
import { placeAfter } from './window-place'

test('a maximised window comes back maximised, and returns to where it was before', () => {
  const moved = placeAfter(undefined, { left: 10, top: 20, width: 800, height: 600, windowState: 'normal' })
  const full = placeAfter(moved, { left: 0, top: 0, width: 1920, height: 1080, windowState: 'maximized' })
  expect(full).toEqual({ left: 10, top: 20, width: 800, height: 600, isMaximized: true })
  expect(placeAfter(full, { left: -32000, top: -32000, windowState: 'minimized' })).toBe(full)
})
