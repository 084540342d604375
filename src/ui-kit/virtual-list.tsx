import { useVirtualizer } from '@tanstack/react-virtual'
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import { classNames } from './class-names'
import './virtual-list.css'

export interface VirtualListProps<Item> {
  items: readonly Item[]
  keyOf: (item: Item, index: number) => string
  children: (item: Item) => ReactNode
  /** In pixels; each row is measured once it is there. */
  rowHeight: number
  label: string
  className?: string
  /** The element that scrolls, where the list stands among other things in it; else the list scrolls by itself. */
  region?: HTMLElement | null
}

/** A list of any length that holds only the rows in view and a few around them. */
export function VirtualList<Item>({
  items,
  keyOf,
  children,
  rowHeight,
  label,
  className,
  region,
}: VirtualListProps<Item>) {
  const frame = useRef<HTMLDivElement>(null)
  const [top, setTop] = useState(0)
  const virtualizer = useVirtualizer({
    count: items.length,
    getScrollElement: () => (region === undefined ? frame.current : region),
    getItemKey: (index) => keyOf(items[index]!, index),
    estimateSize: () => rowHeight,
    overscan: 12,
    scrollMargin: top,
  })
  // What stands above may have grown.
  useLayoutEffect(() => {
    if (!region) return
    const above = frame.current!.getBoundingClientRect().top - region.getBoundingClientRect().top
    setTop(Math.round(above + region.scrollTop))
  })
  return (
    <div
      ref={frame}
      className={classNames('kr-virtual-list', className)}
      data-within={region !== undefined || undefined}
    >
      <ul aria-label={label} style={{ height: virtualizer.getTotalSize() }}>
        {virtualizer.getVirtualItems().map(({ key, index, start }) => (
          <li
            key={key}
            ref={virtualizer.measureElement}
            data-index={index}
            aria-posinset={index + 1}
            aria-setsize={items.length}
            style={{ translate: `0 ${start - top}px` }}
          >
            {children(items[index]!)}
          </li>
        ))}
      </ul>
    </div>
  )
}
