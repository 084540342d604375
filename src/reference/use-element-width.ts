import { type RefObject, useLayoutEffect, useState } from 'react'

/** The viewer may stand in a narrow pane of a wide window, so its own width decides its layout. */
export function useElementWidth(element: RefObject<HTMLElement | null>): number {
  const [width, setWidth] = useState(0)
  useLayoutEffect(() => {
    // A hidden viewer has no width; it keeps its layout, and with that what the reader has opened and searched.
    const measure = () => setWidth((width) => element.current!.clientWidth || width)
    measure()
    const sizes = new ResizeObserver(measure)
    sizes.observe(element.current!)
    return () => sizes.disconnect()
  }, [element])
  return width
}
