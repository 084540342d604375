import { type RefObject, useLayoutEffect, useRef, useState } from 'react'
import type { SchemaTreeNode } from '../model/flatten-schema-tree'

interface BuiltRows {
  start: number
  measure: () => void
  rowHeight: number
}

/** Leads the focus to rows, also to those that are still to come or out of sight. */
export function useRowFocus(
  nodes: readonly SchemaTreeNode[],
  list: RefObject<HTMLElement | null>,
  { start, measure, rowHeight }: BuiltRows,
) {
  const [wanted, setWanted] = useState<{ id: string; cell?: string }>()
  useLayoutEffect(() => {
    const at = wanted ? nodes.findIndex(({ id }) => id === wanted.id) : -1
    if (!wanted || at < 0) return
    const row = list.current!.querySelector(`[data-row="${at}"]`)
    if (!row) {
      // Too far away to be built: this runs again when it is.
      list.current!.scrollTop = at * rowHeight
      return measure()
    }
    const controls = [...row.querySelectorAll<HTMLElement>('[data-cell]:not(:disabled)')]
    const control = controls.find(({ dataset }) => dataset.cell === wanted.cell) ?? controls[0]
    control?.focus()
    if (control instanceof HTMLInputElement) control.select()
    setWanted(undefined)
  }, [wanted, nodes, start, measure, list, rowHeight])

  // The control with the focus may go with its row: the list keeps the focus for it.
  const hasFocus = useRef(false)
  useLayoutEffect(() => {
    if (hasFocus.current && !list.current!.contains(document.activeElement)) list.current!.focus()
  })

  return {
    focusRow: (id: string | undefined, cell?: string) =>
      setWanted(id === undefined ? undefined : { id, cell }),
    /** For the list. */
    handlers: {
      onFocus() {
        hasFocus.current = true
      },
      onBlur() {
        hasFocus.current = false
      },
    },
  }
}
