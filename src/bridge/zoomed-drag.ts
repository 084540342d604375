import { zoomSinceStart as zoom } from './own-zoom'

// While the window is zoomed without its browser's knowledge, that tells of a drag as if it were not: at other places.

const isZoomed = () => Math.abs(zoom() - 1) > 0.04

/** Where the mouse is, and above what. */
export function placeOfDrag({ target, clientX, clientY }: DragEvent) {
  if (!isZoomed()) return { target, clientX, clientY }
  const [x, y] = [clientX / zoom(), clientY / zoom()]
  return { target: document.elementFromPoint(x, y) as EventTarget | null, clientX: x, clientY: y }
}

/** The same event once more, for another place or with other things in it. */
export function sameDrag(event: DragEvent, type: string, changes: DragEventInit): DragEvent {
  const { dataTransfer, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey } = event
  return new DragEvent(type, {
    bubbles: true,
    cancelable: true,
    composed: true,
    ctrlKey,
    shiftKey,
    altKey,
    metaKey,
    dataTransfer,
    screenX,
    screenY,
    ...changes,
  })
}

/** Tells every element of a drag that is really above it. */
export function correctDrags(): void {
  let above: EventTarget | null = null

  function tell(type: string, event: DragEvent, to: EventTarget | null, relatedTarget?: EventTarget | null) {
    const { clientX, clientY } = placeOfDrag(event)
    const told = sameDrag(event, type, { clientX, clientY, relatedTarget })
    if (to && !to.dispatchEvent(told)) event.preventDefault()
  }

  function correct(event: DragEvent) {
    if (!event.isTrusted || !isZoomed()) return
    event.stopImmediatePropagation()
    const { target } = placeOfDrag(event)
    const hasCome = event.type === 'dragenter' && !event.relatedTarget
    if (hasCome) above = null
    // The browser's own target may change while ours stays.
    const hasLeft = event.type === 'dragleave' && !event.relatedTarget
    const next = hasLeft ? null : target
    if (next !== above) {
      const before = above
      above = next
      tell('dragenter', event, next, before)
      tell('dragleave', event, before, next)
    }
    if (event.type === 'dragover' || event.type === 'drop') tell(event.type, event, target)
    if (event.type === 'drop') above = null
  }

  for (const type of ['dragenter', 'dragover', 'dragleave', 'drop'] as const)
    window.addEventListener(type, correct, { capture: true })
}
