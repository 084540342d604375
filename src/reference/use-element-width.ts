import { type RefObject, useLayoutEffect, useState } from 'react'

/** The viewer may stand in a narrow pane of a wide window, so its own width decides its layout. */
export function useElementWidth(element: RefObject<HTMLElement | null>): number {
  const [width, setWidth] = useState(0)
  useLayoutEffect(() => {
    const measure = () => setWidth(element.current!.clientWidth)
    measure()
    const sizes = new ResizeObserver(measure)
    sizes.observe(element.current!)
    return () => sizes.disconnect()
  }, [element])
  return width
}
