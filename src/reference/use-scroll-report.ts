import { useCallback, useEffect, useRef } from 'react'

/** How long a jump may take to begin scrolling, and how long it rests before it counts as over. */
const toBegin = 700
const toEnd = 150

/** Tells once per frame that the reader has moved on. After `startJump`, only where the jump ends counts. */
export function useScrollReport(region: HTMLElement | null, onScroll: () => void) {
  const latest = useRef(onScroll)
  useEffect(() => {
    latest.current = () => {
      // Hidden meanwhile, its sections lie all at one place.
      if (region?.clientHeight) onScroll()
    }
  })
  const jump = useRef<ReturnType<typeof setTimeout>>(undefined)
  const waitForEnd = useCallback((ms: number) => {
    clearTimeout(jump.current)
    jump.current = setTimeout(() => {
      jump.current = undefined
      latest.current()
    }, ms)
  }, [])

  useEffect(() => {
    if (!region) return
    let frame = 0
    const report = () => {
      if (jump.current !== undefined) return waitForEnd(toEnd)
      frame ||= requestAnimationFrame(() => {
        frame = 0
        if (jump.current === undefined) latest.current()
      })
    }
    region.addEventListener('scroll', report, { passive: true })
    const sizes = new ResizeObserver(report)
    sizes.observe(region)
    return () => {
      region.removeEventListener('scroll', report)
      sizes.disconnect()
      cancelAnimationFrame(frame)
      clearTimeout(jump.current)
      jump.current = undefined
    }
  }, [region, waitForEnd])

  return { startJump: useCallback(() => waitForEnd(toBegin), [waitForEnd]) }
}
