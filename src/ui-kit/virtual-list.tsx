import { useVirtualizer } from '@tanstack/react-virtual'
import { type ReactNode, useRef } from 'react'
import { classNames } from './class-names'
import './virtual-list.css'

export interface VirtualListProps<Item> {
  items: readonly Item[]
  keyOf: (item: Item) => string
  children: (item: Item) => ReactNode
  /** In pixels; each row is measured once it is there. */
  rowHeight: number
  label: string
  className?: string
}

/** A list of any length that holds only the rows in view and a few around them. It scrolls by itself. */
export function VirtualList<Item>({
  items,
  keyOf,
  children,
  rowHeight,
  label,
  className,
}: VirtualListProps<Item>) {
  const frame = useRef<HTMLDivElement>(null)
  const virtualizer = useVirtualizer({
    count: items.length,
    getScrollElement: () => frame.current,
    getItemKey: (index) => keyOf(items[index]!),
    estimateSize: () => rowHeight,
    overscan: 12,
  })
  return (
    <div ref={frame} className={classNames('kr-virtual-list', className)}>
      <ul aria-label={label} style={{ height: virtualizer.getTotalSize() }}>
        {virtualizer.getVirtualItems().map(({ key, index, start }) => (
          <li
            key={key}
            ref={virtualizer.measureElement}
            data-index={index}
            aria-posinset={index + 1}
            aria-setsize={items.length}
            style={{ translate: `0 ${start}px` }}
          >
            {children(items[index]!)}
          </li>
        ))}
      </ul>
    </div>
  )
}
