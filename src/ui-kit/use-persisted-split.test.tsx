// @vitest-environment jsdom
import { act, cleanup, renderHook } from '@testing-library/react'
import { afterEach, expect, test } from 'vitest'
import { usePersistedSplit } from './use-persisted-split'

afterEach(() => {
  cleanup()
  localStorage.clear()
})

// Each breaks one check: a sum of 101, a single size, sizes outside 0 to 100 though they add up to
// 100, strings for numbers, and a text JSON.parse throws on.
test.each(['[60, 41]', '[50]', '[-10, 110]', '["40", "60"]', 'half'])('stored %s is ignored', (stored) => {
  localStorage.setItem('split', stored)
  expect(renderHook(() => usePersistedSplit('split', [30, 70])).result.current.sizes).toEqual([30, 70])
})

test('a drag shows at once, is remembered at its end and forgotten by a reset', () => {
  const { result, rerender } = renderHook(({ initial }) => usePersistedSplit('split', initial), {
    initialProps: { initial: [30, 70] as [number, number] },
  })
  act(() => result.current.handleResize({ size: [40, 60] }))
  expect(result.current.sizes).toEqual([40, 60])
  expect(localStorage.getItem('split')).toBeNull()
  act(() => result.current.handleResizeEnd({ size: [45, 55] }))
  expect(localStorage.getItem('split')).toBe('[45,55]')

  // The key is the same, so the new initial sizes are not taken up, and the reset leads to those
  // the key began with.
  rerender({ initial: [10, 90] })
  act(() => void window.dispatchEvent(new Event('korrindal:reset-layout')))
  expect(result.current.sizes).toEqual([30, 70])
  expect(localStorage.getItem('split')).toBeNull()
})

test('each key has sizes of its own', () => {
  localStorage.setItem('text', '[20,80]')
  const { result, rerender } = renderHook(({ key }) => usePersistedSplit(key, [30, 70]), {
    initialProps: { key: 'drawing' },
  })
  act(() => result.current.handleResizeEnd({ size: [45, 55] }))
  rerender({ key: 'text' })
  expect(result.current.sizes).toEqual([20, 80])
  // The state held the sizes of 'text' in between, so 45 and 55 can only come back from storage.
  rerender({ key: 'drawing' })
  expect(result.current.sizes).toEqual([45, 55])
})
