import { type RefObject, useLayoutEffect, useRef, useState } from 'react'

/** Whether an element is too narrow for things side by side, and too low for one above the other. */
export function useCompactWidth(
  threshold = 640,
  lowest = 0,
): {
  ref: RefObject<HTMLDivElement | null>
  compact: boolean
  low: boolean
} {
  const ref = useRef<HTMLDivElement>(null)
  const [compact, setCompact] = useState(false)
  const [low, setLow] = useState(false)
  useLayoutEffect(() => {
    const element = ref.current!
    const measure = () => {
      const { clientWidth, clientHeight } = element
      // A hidden element has none, and will be as large as before.
      if (clientWidth === 0) return
      setCompact(clientWidth < threshold)
      setLow(clientHeight < lowest)
    }
    measure()
    const size = new ResizeObserver(measure)
    size.observe(element)
    return () => size.disconnect()
  }, [threshold, lowest])
  return { ref, compact, low }
}
