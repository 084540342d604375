/*
 * Holds a table's column widths in state and keeps them fitted to the space the table has left
 * beside the selection column. A layout effect fits them before the browser paints, and a
 * ResizeObserver fits them again when the table changes size. Border handles write to the same
 * state: a drag works from a snapshot taken at pointer down, a key press from the widths of the
 * current render.
 */
import { type ComponentProps, type RefObject, useLayoutEffect, useRef, useState } from 'react'
import { readingDirection, readingKey } from '../../ui-kit/reading-direction'
import { type ColumnId, type ColumnWidths, fitColumns, moveBorder } from '../model/column-widths'

export interface ColumnSizing {
  widths: ColumnWidths
  /** For the handle between two neighbours. */
  handleBetween: (left: ColumnId, right: ColumnId) => ComponentProps<'hr'>
}

/** Column widths that always fill the table, with borders that can be moved. */
export function useColumnWidths(
  table: RefObject<HTMLElement | null>,
  visible: readonly ColumnId[],
  /** What stands before them. */
  selectionWidth: number,
): ColumnSizing {
  const [widths, setWidths] = useState<ColumnWidths>({})
  // A string compares by content, so a new array with the same ids doesn't restart the effect
  // below.
  const shown = visible.join()

  useLayoutEffect(() => {
    const ids = shown.split(',') as ColumnId[]
    const element = table.current!
    let filled = 0
    const fit = () => {
      const room = element.clientWidth - selectionWidth
      // A table that isn't laid out has a `clientWidth` of 0, and fitting to that would spoil the
      // widths. With 900 pixels and a selection column of 40, the columns share 860.
      if (room <= 0 || room === filled) return
      filled = room
      setWidths((now) => fitColumns(now, ids, room))
    }
    fit()
    const size = new ResizeObserver(fit)
    size.observe(element)
    return () => size.disconnect()
  }, [table, shown, selectionWidth])

  const drag = useRef<{ x: number; widths: ColumnWidths }>(undefined)
  const handleBetween: ColumnSizing['handleBetween'] = (left, right) => ({
    onPointerDown(event) {
      if (event.button !== 0) return
      event.preventDefault()
      event.currentTarget.setPointerCapture(event.pointerId)
      // Moves are measured from here, so a border pushed past its limit comes back with the
      // pointer.
      drag.current = { x: event.clientX, widths }
    },
    onPointerMove({ clientX, currentTarget }) {
      if (!drag.current) return
      const way = (clientX - drag.current.x) * readingDirection(currentTarget)
      setWidths(moveBorder(drag.current.widths, left, right, way))
    },
    onLostPointerCapture() {
      drag.current = undefined
    },
    onKeyDown(event) {
      const direction = { ArrowLeft: -1, ArrowRight: 1 }[readingKey(event)]
      if (!direction) return
      event.preventDefault()
      // Shift with ArrowLeft gives -1 * 32, a move of -32; without Shift it is -8.
      setWidths(moveBorder(widths, left, right, direction * (event.shiftKey ? 32 : 8)))
    },
  })
  return { widths, handleBetween }
}
