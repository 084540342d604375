import { type RefObject, useCallback, useLayoutEffect, useState } from 'react'

const rowsAbove = 8
const rowsBeyondView = 16

/** The range of rows worth building for what a scrolling box shows of them. */
export function useVirtualRows(box: RefObject<HTMLElement | null>, rowCount: number, rowHeight: number) {
  const [view, setView] = useState({ firstRow: 0, height: 400 })
  const measure = useCallback(() => {
    const { scrollTop, clientHeight } = box.current!
    const firstRow = Math.floor(scrollTop / rowHeight)
    const height = clientHeight || 400
    setView((now) => (now.firstRow === firstRow && now.height === height ? now : { firstRow, height }))
  }, [box, rowHeight])

  useLayoutEffect(() => {
    measure()
    const sizes = new ResizeObserver(measure)
    sizes.observe(box.current!)
    return () => sizes.disconnect()
  }, [box, measure])

  const rowsInView = Math.ceil(view.height / rowHeight)
  // After a longer list became short, the box still reports its old place until it has scrolled back.
  const start = Math.max(0, Math.min(view.firstRow, rowCount - rowsInView) - rowsAbove)
  return {
    start,
    end: Math.min(rowCount, start + rowsInView + rowsBeyondView),
    viewHeight: view.height,
    measure,
  }
}
