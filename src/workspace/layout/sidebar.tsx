/*
 * Wraps the file list and tells it to become a rail, either because the caller has collapsed the
 * sidebar or because its measured width is under 140 pixels.
 */
import { useLayoutEffect, useRef, useState } from 'react'
import { FileList, type FileListProps } from '../document-list/file-list'

/** In pixels: names have no room below it, so the list becomes a rail of icons. */
const railBelow = 140

interface SidebarProps extends Omit<FileListProps, 'collapsed'> {
  isCollapsed: boolean
}

export function Sidebar({ isCollapsed, ...list }: SidebarProps) {
  const column = useRef<HTMLDivElement>(null)
  const [isNarrow, setIsNarrow] = useState(false)
  // A layout effect measures before the browser paints, so a narrow column doesn't flash the full
  // list first.
  useLayoutEffect(() => {
    const measure = () => setIsNarrow(column.current!.clientWidth < railBelow)
    measure()
    const sizes = new ResizeObserver(measure)
    sizes.observe(column.current!)
    return () => sizes.disconnect()
  }, [])

  const isRail = isCollapsed || isNarrow
  return (
    <div ref={column} className="kr-sidebar" data-rail={isRail}>
      <FileList {...list} collapsed={isRail} />
    </div>
  )
}
