import { type FocusEvent, type RefObject, useLayoutEffect, useRef, useState } from 'react'
import { rowAt } from './row-element'

interface ShownRows {
  rowIndex: ReadonlyMap<string, number>
  rowHeight: number
  /** The first row that is built. */
  start: number
  measure(): void
  /** Whether the rows are those that the search asks for now. */
  isCurrent: boolean
}

/** Brings rows into view and keeps the focus in the tree, also where its row is not built. */
export function useRowFocus(
  container: RefObject<HTMLDivElement | null>,
  { rowIndex, rowHeight, start, measure, isCurrent }: ShownRows,
) {
  const [focusedId, setFocusedId] = useState<string | null>(null)
  const [reveal, setReveal] = useState<{ id: string; focus: boolean } | null>(null)
  // A row that is not built yet is scrolled to first; this runs again once `start` has followed.
  useLayoutEffect(() => {
    if (!reveal || !isCurrent) return
    const at = rowIndex.get(reveal.id)
    if (at !== undefined) {
      const row = rowElement(container.current!, reveal.id)
      if (!row) {
        container.current!.scrollTop = at * rowHeight
        return measure()
      }
      if (reveal.focus) row.focus({ preventScroll: true })
      row.scrollIntoView({ block: 'nearest' })
    }
    setReveal(null)
  }, [reveal, isCurrent, rowIndex, rowHeight, start, measure])

  // The row with the focus may leave the page, scrolled away or deleted: the tree keeps the focus for it.
  const hasFocus = useRef(false)
  useLayoutEffect(() => {
    if (hasFocus.current && !container.current!.contains(document.activeElement)) {
      container.current!.focus({ preventScroll: true })
    }
  })

  return {
    focusedId,
    showRow: (id: string) => setReveal({ id, focus: false }),
    focusRow(id: string) {
      setFocusedId(id)
      setReveal({ id, focus: true })
    },
    focusHandlers: {
      onFocus(event: FocusEvent) {
        hasFocus.current = true
        const row = rowAt(event)
        if (row) setFocusedId(row.id)
      },
      onBlur() {
        hasFocus.current = false
      },
    },
  }
}

const rowElement = (container: HTMLElement, id: string) =>
  container.querySelector<HTMLElement>(`[role="treeitem"][data-node-id="${CSS.escape(id)}"]`)
