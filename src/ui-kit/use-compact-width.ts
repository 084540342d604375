import { type RefObject, useLayoutEffect, useRef, useState } from 'react'

/** Whether an element is too narrow for things side by side. */
export function useCompactWidth(threshold = 640): {
  ref: RefObject<HTMLDivElement | null>
  compact: boolean
} {
  const ref = useRef<HTMLDivElement>(null)
  const [compact, setCompact] = useState(false)
  useLayoutEffect(() => {
    const element = ref.current!
    const measure = () => {
      const { clientWidth } = element
      // A hidden element has none, and will be as wide as before.
      if (clientWidth > 0) setCompact(clientWidth < threshold)
    }
    measure()
    const size = new ResizeObserver(measure)
    size.observe(element)
    return () => size.disconnect()
  }, [threshold])
  return { ref, compact }
}
