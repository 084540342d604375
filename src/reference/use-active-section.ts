import { useCallback, useEffect, useRef } from 'react'

/** A section counts as reached once its top is this near to the top of the view. */
const reach = 64
/** The longest time that a jump goes without any scrolling. */
const longestRest = 700

/** Tells which section the reader has reached. After `startJump`, the sections on the way don't count. */
export function useActiveSection(region: HTMLElement | null, onReach: (operationId: string) => void) {
  const latest = useRef(onReach)
  useEffect(() => {
    latest.current = onReach
  })
  const jump = useRef<ReturnType<typeof setTimeout>>(undefined)
  /** The end of scrolling ends a jump; where nothing had to scroll, time does. */
  const startJump = useCallback(() => {
    clearTimeout(jump.current)
    jump.current = setTimeout(() => {
      jump.current = undefined
    }, longestRest)
  }, [])

  useEffect(() => {
    if (!region) return
    let frame = 0
    const check = () => {
      frame = 0
      if (jump.current !== undefined) return
      const id = reachedSection(region)
      if (id !== undefined) latest.current(id)
    }
    const request = () => {
      if (jump.current !== undefined) startJump()
      frame ||= requestAnimationFrame(check)
    }
    const settle = () => {
      clearTimeout(jump.current)
      jump.current = undefined
      request()
    }
    region.addEventListener('scroll', request, { passive: true })
    region.addEventListener('scrollend', settle)
    const sizes = new ResizeObserver(request)
    sizes.observe(region)
    return () => {
      region.removeEventListener('scroll', request)
      region.removeEventListener('scrollend', settle)
      sizes.disconnect()
      cancelAnimationFrame(frame)
      clearTimeout(jump.current)
      jump.current = undefined
    }
  }, [region, startJump])

  return { startJump }
}

/** The last section that begins above the line, found by halving; else the first. */
function reachedSection(region: HTMLElement): string | undefined {
  const sections = region.querySelectorAll<HTMLElement>('[data-op-section]')
  const line = region.getBoundingClientRect().top + reach
  let [low, high] = [0, sections.length - 1]
  while (low < high) {
    const middle = Math.ceil((low + high) / 2)
    if (sections[middle]!.getBoundingClientRect().top <= line) low = middle
    else high = middle - 1
  }
  return sections[low]?.dataset.opSection
}
