import { textFields } from '../ui-kit/text-fields'

/** Outside a field, the browser's own undo would change the one that was typed in last, and go there. */
export function keepUndoInField() {
  const stay = (event: InputEvent) => {
    const isUndo = event.inputType.startsWith('history')
    if (isUndo && !document.activeElement?.matches(textFields)) event.preventDefault()
  }
  window.addEventListener('beforeinput', stay, { capture: true })
}
