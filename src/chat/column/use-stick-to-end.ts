import { useCallback, useRef, useState } from 'react'

/** So near to its end a reader wants to see what comes next. */
const nearEnd = 80

/**
 * Keeps a list that grows at its end, however late its parts get their size, until the reader scrolls away. The list
 * stands alone in the element that scrolls.
 *
 * @param hasBegun one that has not is read from its start
 */
export function useStickToEnd(hasBegun: boolean) {
  const [isAway, setIsAway] = useState(false)
  const region = useRef<HTMLElement>(null)
  const isStuck = useRef(true)
  const lastBottom = useRef(0)

  const toEnd = useCallback(() => {
    isStuck.current = true
    setIsAway(false)
    if (region.current) region.current.scrollTop = region.current.scrollHeight
  }, [])
  const list = useCallback(
    (element: HTMLElement | null) => {
      region.current = element?.parentElement ?? null
      if (!element) return
      if (!hasBegun) region.current!.scrollTop = 0
      const sizes = new ResizeObserver(() => hasBegun && isStuck.current && toEnd())
      sizes.observe(element)
      sizes.observe(element.parentElement!)
      return () => sizes.disconnect()
    },
    [hasBegun, toEnd],
  )
  const onScroll = () => {
    const { scrollHeight, scrollTop, clientHeight } = region.current!
    const bottom = scrollTop + clientHeight
    const isAway = scrollHeight - bottom > nearEnd
    // The list may have grown since it was led to its end, and its region too: only who scrolls back wants to stay away.
    if (!isAway || bottom < lastBottom.current) isStuck.current = !isAway
    lastBottom.current = bottom
    setIsAway(!isStuck.current)
  }
  return { list, onScroll, isAway, toEnd }
}
