// @vitest-environment jsdom
import { renderHook } from '@testing-library/react'
import { expect, onTestFinished, test, vi } from 'vitest'
import { useScrollReport } from './use-scroll-report'

test('a jump in a region that was hidden meanwhile ends nowhere', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const region = document.createElement('div')
  const onScroll = vi.fn()
  const { result } = renderHook(() => useScrollReport(region, onScroll))
  // The count runs over both rounds. At height 0 the jump's timer runs out within the 1000 ms but
  // reports nothing; at 800 the next jump brings the first and only call.
  for (const height of [0, 800]) {
    result.current.startJump()
    vi.spyOn(region, 'clientHeight', 'get').mockReturnValue(height)
    vi.advanceTimersByTime(1000)
    expect(onScroll).toHaveBeenCalledTimes(height ? 1 : 0)
  }
})
