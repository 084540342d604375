/*
 * Follows a native drag from row to row and hands the result of the drop to `onDrop`. The start of
 * the drag stores the dragged id, dragover and dragleave keep the place under the pointer, and the
 * drop reads both. What may move, and where to, is asked of the drop rules.
 */
import { type DragEvent, useState } from 'react'
import type { TreeMetadata } from '../../base/tree'
import {
  canDragNode,
  canDropNode,
  type DropPosition,
  type DropResult,
  type DropRules,
  dropNode,
  dropPositionAt,
} from './drop-rules'
import { rowAt } from './row-element'

/**
 * dragOverId and dragOverPosition are set and cleared together.
 */
interface DragState {
  draggedId: string | null
  dragOverId: string | null
  dragOverPosition: DropPosition | null
}

/**
 * One shared object, so that ending a drag that is already over gives React the same state and no
 * new render.
 */
const idle: DragState = { draggedId: null, dragOverId: null, dragOverPosition: null }

/** Dragging among the rows of one tree; the handlers belong on the element around the rows. */
export function useRowDrag<M extends TreeMetadata>(
  rules: DropRules<M>,
  onDrop: (result: DropResult<M>) => void,
) {
  const [drag, setDrag] = useState(idle)
  const endDrag = () => setDrag(idle)

  // Dragover keeps firing while the pointer rests; handing back the same state spares a render
  // each time.
  const dragOver = (dragOverId: string | null, dragOverPosition: DropPosition | null) =>
    setDrag((now) =>
      now.dragOverId === dragOverId && now.dragOverPosition === dragOverPosition
        ? now
        : { ...now, dragOverId, dragOverPosition },
    )

  const handlers = {
    onDragStart(event: DragEvent) {
      const row = rowAt(event)
      const node = row && rules.index.get(row.id)?.node
      if (!node || !canDragNode(rules, node)) return event.preventDefault()
      event.dataTransfer.effectAllowed = 'move'
      event.dataTransfer.setData('text/plain', node.id)
      const box = row.element.getBoundingClientRect()
      event.dataTransfer.setDragImage?.(row.element, event.clientX - box.left, event.clientY - box.top)
      setDrag({ ...idle, draggedId: node.id })
    },
    onDragOver(event: DragEvent) {
      const row = rowAt(event)
      if (!row || drag.draggedId === null || row.id === drag.draggedId) return
      const box = row.element.getBoundingClientRect()
      // 0 at the upper edge, 1 at the lower: 7 pixels into a row of 28 is 0.25.
      const ratio = (event.clientY - box.top) / box.height
      const position = dropPositionAt(rules, drag.draggedId, row.id, ratio)
      event.dataTransfer.dropEffect = position ? 'move' : 'none'
      // The browser permits a drop only where dragover was cancelled.
      if (position) event.preventDefault()
      dragOver(position && row.id, position)
    },
    onDragLeave(event: DragEvent) {
      const row = rowAt(event)
      // Passing onto an element inside the row fires dragleave as well; the mark stays then.
      if (row && row.id === drag.dragOverId && !row.element.contains(event.relatedTarget as Node | null)) {
        dragOver(null, null)
      }
    },
    onDrop(event: DragEvent) {
      const row = rowAt(event)
      const { draggedId, dragOverId, dragOverPosition } = drag
      // Before the checks, so that a refused drop clears the marks too.
      endDrag()
      if (!row || draggedId === null || !dragOverPosition || row.id !== dragOverId) return
      event.preventDefault()
      // Asked again, because `nodes` may have changed since the last dragover.
      if (!canDropNode(rules, draggedId, row.id, dragOverPosition)) return
      const result = dropNode(rules, draggedId, row.id, dragOverPosition)
      if (result) onDrop(result)
    },
    onDragEnd: endDrag,
    // The end of a drag is never told when its row was scrolled out of the page; a moving pointer tells it.
    onPointerMove: drag.draggedId === null ? undefined : endDrag,
  }
  return { drag, handlers }
}
