import { type DragEvent, useEffect, useRef, useState } from 'react'
import type { SchemaTreeNode } from '../model/flatten-schema-tree'
import { pathEquals } from '../model/paths'
import { rowAt } from './row-at'

/** Dragging a field among its siblings. `line` is the row above which the drop line shows. */
export function useFieldDrag(
  nodes: SchemaTreeNode[],
  editable: boolean,
  onDrop: (dragged: SchemaTreeNode, target: SchemaTreeNode) => void,
) {
  const dragged = useRef<SchemaTreeNode>(undefined)
  const [line, setLine] = useState<number>()

  function end() {
    dragged.current = undefined
    setLine(undefined)
  }
  // The end of a drag is never told when its row was scrolled out of the page.
  useEffect(() => {
    const events = ['dragend', 'blur', 'visibilitychange', 'pointermove']
    for (const name of events) window.addEventListener(name, end)
    return () => {
      for (const name of events) window.removeEventListener(name, end)
    }
  }, [])

  /** The sibling under the pointer. */
  function targetOf(event: DragEvent): number | undefined {
    const from = dragged.current
    const at = rowAt(event.target)?.index
    const target = nodes[at ?? -1]
    return from && target?.sortable && pathEquals(from.parentPath, target.parentPath) ? at : undefined
  }

  function showLine(event: DragEvent) {
    const target = targetOf(event)
    if (target === undefined) return setLine(undefined)
    event.preventDefault()
    event.dataTransfer.dropEffect = 'move'
    // Rows may have come or gone since.
    const from = nodes.findIndex(({ id }) => id === dragged.current?.id)
    if (target === from) setLine(undefined)
    else setLine(target < from ? target : endOfBranch(nodes, target))
  }

  const handlers = {
    onDragStart(event: DragEvent) {
      const row = rowAt(event.target)
      const node = nodes[row?.index ?? -1]
      if (!editable || !row || !node?.sortable) return event.preventDefault()
      event.dataTransfer.effectAllowed = 'move'
      event.dataTransfer.setData('text/plain', node.key)
      dragged.current = node
    },
    // Both: a quick drop may come before the first "over" of its row.
    onDragEnter: showLine,
    onDragOver: showLine,
    onDragLeave(event: DragEvent<HTMLElement>) {
      if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setLine(undefined)
    },
    onDrop(event: DragEvent) {
      const from = dragged.current
      const target = nodes[targetOf(event) ?? -1]
      end()
      if (!from || !target) return
      event.preventDefault()
      onDrop(from, target)
    },
  }
  return { line, handlers }
}

/** The row after all that is unfolded below this one. */
export function endOfBranch(nodes: SchemaTreeNode[], at: number): number {
  const { depth } = nodes[at]!
  const next = nodes.findIndex((node, index) => index > at && node.depth <= depth)
  return next < 0 ? nodes.length : next
}
