/*
 * Turns drag and key events, caught on the list, into `onMove(from, to)` calls, and tells each
 * item how to mark itself meanwhile. The hook never reorders anything itself; the owner does that.
 * A drag is kept as its starting place and the gap it hovers over, and becomes a move only on
 * drop.
 */
import { type DragEvent, type KeyboardEvent, useState } from 'react'
import { changeAndFocus } from '../ui-kit/change-and-focus'
import { readingDirection, readingKey } from '../ui-kit/reading-direction'
import './drag-handle.css'

export type ReorderMark = 'dragged' | 'before' | 'after'

export interface ReorderOptions {
  count: number
  onMove: (from: number, to: number) => void
  disabled?: boolean
  /** The items stand side by side. */
  horizontal?: boolean
}

/**
 * Items of a list change places by their handles: dragged, or with the arrow keys.
 * The handlers belong on the list; items carry `data-item` with their place, handles `draggable`.
 */
export function useReorder({ count, onMove, disabled = false, horizontal = false }: ReorderOptions) {
  /** `gap` is the place before which the dragged item would come. */
  const [drag, setDrag] = useState<{ from: number; gap?: number }>()

  const itemAt = (event: DragEvent | KeyboardEvent) => {
    // Events start at the handle or deeper, so the item is looked up among the ancestors.
    const element = (event.target as Element).closest<HTMLElement>('[data-item]')
    return element && { element, place: Number(element.dataset.item) }
  }
  // Taking the item out shifts all behind it by one: from 1 to gap 3 ends at place 2. Gaps 1 and 2
  // would leave it where it is, so no move is reported.
  const move = (from: number, gap: number) => {
    const to = gap > from ? gap - 1 : gap
    if (to !== from) onMove(from, to)
  }

  const handlers = {
    onDragStart(event: DragEvent) {
      const item = itemAt(event)
      if (!item || disabled || !(event.target as HTMLElement).draggable) return
      event.dataTransfer.effectAllowed = 'move'
      event.dataTransfer.setData('text/plain', '')
      event.dataTransfer.setDragImage?.(item.element, 0, 0)
      setDrag({ from: item.place })
    },
    onDragOver(event: DragEvent) {
      const item = itemAt(event)
      if (!drag || !item) return
      // Without this the browser refuses the drop.
      event.preventDefault()
      const { left, top, width, height } = item.element.getBoundingClientRect()
      const isPastMiddle = horizontal
        ? (event.clientX - left - width / 2) * readingDirection(item.element) > 0
        : event.clientY > top + height / 2
      const gap = item.place + Number(isPastMiddle)
      // This event repeats even while the pointer rests, so state is set only when the gap
      // changes.
      if (gap !== drag.gap) setDrag({ from: drag.from, gap })
    },
    onDrop(event: DragEvent) {
      if (!drag) return
      event.preventDefault()
      setDrag(undefined)
      if (drag.gap !== undefined) move(drag.from, drag.gap)
    },
    onDragEnd: () => setDrag(undefined),
    onKeyDown(event: KeyboardEvent) {
      const handle = event.target as HTMLElement
      const item = handle.draggable && !disabled && itemAt(event)
      const step = {
        [horizontal ? 'ArrowLeft' : 'ArrowUp']: -1,
        [horizontal ? 'ArrowRight' : 'ArrowDown']: 1,
      }[readingKey(event)]
      if (!item || !step) return
      // Comes before the range check, so at either end the arrow key does not scroll the page
      // instead.
      event.preventDefault()
      const to = item.place + step
      if (to < 0 || to >= count) return
      changeAndFocus(
        () => onMove(item.place, to),
        () => handle,
      )
    },
  }

  function markOf(place: number): ReorderMark | undefined {
    if (!drag) return undefined
    if (drag.from === place) return 'dragged'
    // Both gaps next to the dragged item mean no move, so nothing is marked.
    if (drag.gap === undefined || drag.gap === drag.from || drag.gap === drag.from + 1) return undefined
    if (drag.gap === place) return 'before'
    // Behind the last item there is none to mark `before`: with four items, gap 4 marks place 3 as
    // `after`.
    return drag.gap === count && place === count - 1 ? 'after' : undefined
  }
  return { handlers, markOf }
}
