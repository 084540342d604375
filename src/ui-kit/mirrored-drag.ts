import type { PointerEvent as ReactPointerEvent } from 'react'
import { readingDirection } from './reading-direction'

/**
 * The splitter's machine knows only pages that read to the right; on the others its handle would run away from the
 * pointer. There it hears of every move to the sides the other way round, until the drag ends.
 */
export function mirrorDrag({ button, clientX: start, currentTarget: handle }: ReactPointerEvent) {
  if (button !== 0 || readingDirection(handle) > 0) return
  const end = new AbortController()
  const whileDragged = { capture: true, signal: end.signal }
  const mirror = (event: PointerEvent) => {
    if (!event.isTrusted) return
    event.stopImmediatePropagation()
    const { clientX, clientY, pointerType, buttons } = event
    const move = { clientX: 2 * start - clientX, clientY, pointerType, buttons, bubbles: true }
    handle.dispatchEvent(new PointerEvent('pointermove', move))
  }
  window.addEventListener('pointermove', mirror, whileDragged)
  for (const type of ['pointerup', 'pointercancel'])
    window.addEventListener(type, () => end.abort(), whileDragged)
}
