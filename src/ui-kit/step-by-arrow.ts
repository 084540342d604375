import type { KeyboardEvent } from 'react'
import { readingKey } from './reading-direction'

const layer = 'dialog, [role="dialog"], [role="menu"]'

/** Those that can be used, without the ones of what has opened from there. */
export const controlsIn = (group: HTMLElement): HTMLElement[] =>
  [...group.querySelectorAll<HTMLElement>('button, input, select, [role="textbox"]')].filter(
    (control) => !control.matches(':disabled, [hidden]') && control.closest(layer) === group.closest(layer),
  )

/**
 * From one control of a group to its neighbour. A text keeps the keys until its caret stands at the edge, so this has
 * to hear of them before the text does.
 */
export function stepByArrow(event: KeyboardEvent<HTMLElement>): void {
  if (event.ctrlKey || event.metaKey || event.altKey || event.shiftKey || event.nativeEvent.isComposing)
    return
  const by = { ArrowLeft: -1, ArrowRight: 1 }[readingKey(event)]
  const controls = controlsIn(event.currentTarget)
  const at = controls.indexOf(event.target as HTMLElement)
  const next = by && at >= 0 ? controls[at + by] : undefined
  if (!next || !isAtEdge(controls[at]!, by === 1)) return
  event.preventDefault()
  event.stopPropagation()
  next.focus()
}

/** Whether no text is left beside the caret. */
function isAtEdge(control: HTMLElement, atEnd: boolean): boolean {
  if (control instanceof HTMLInputElement && control.selectionStart !== null) {
    const { selectionStart, selectionEnd, value } = control
    return selectionStart === selectionEnd && selectionStart === (atEnd ? value.length : 0)
  }
  if (!control.isContentEditable) return true
  const selection = getSelection()!
  if (!selection.isCollapsed || !selection.anchorNode) return false
  const rest = document.createRange()
  rest.selectNodeContents(control)
  if (atEnd) rest.setStart(selection.anchorNode, selection.anchorOffset)
  else rest.setEnd(selection.anchorNode, selection.anchorOffset)
  const found = rest.cloneContents()
  // What stands there while nothing is written.
  for (const hint of found.querySelectorAll('[aria-hidden="true"]')) hint.remove()
  return found.textContent === '' && found.childElementCount < 2
}
