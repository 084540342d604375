import { textFields } from './text-fields'

// A browser has one list of what was typed, for all fields of the page: in one where nobody has written since, its undo
// changes another, perhaps out of sight.

let writtenIn: HTMLElement | undefined
let writtenAt = 0
let pressed: KeyboardEvent | undefined

/** Whether the browser's undo is about this field. */
export const hasOwnUndo = (field: Element): boolean => field === writtenIn

/** A search changes nothing that somebody would take back from elsewhere, nor anything else from within. */
export const isSearch = (field: Element): boolean => field.matches('[type="search"]')

/**
 * Takes back what was written after that time in the field where somebody wrote last, and leads there. Answers whether
 * there was anything.
 */
export function undoWritten(event: KeyboardEvent, since: number): boolean {
  const field = writtenIn
  if (!field || writtenAt <= since || isSearch(field) || !field.checkVisibility()) return false
  field.focus()
  // An editor has keys of its own.
  if (!field.dispatchEvent(new KeyboardEvent('keydown', event))) return true
  const isTakenBack = document.execCommand('undo')
  if (!isTakenBack) writtenIn = undefined
  return isTakenBack
}

function note(event: Event) {
  const field = event.target as HTMLElement
  const { inputType = '' } = event as InputEvent
  if (!inputType.startsWith('history')) {
    writtenIn = field
    writtenAt = performance.now()
    return
  }
  const wanted = pressed?.target as HTMLElement | undefined
  if (!pressed || !wanted || field === wanted || !field.matches(textFields)) return
  // All that was typed in this one is taken back, and the list has gone on with another.
  event.stopImmediatePropagation()
  const again = new KeyboardEvent('keydown', pressed)
  pressed = undefined
  writtenIn = undefined
  document.execCommand(inputType === 'historyUndo' ? 'redo' : 'undo')
  wanted.focus()
  wanted.dispatchEvent(again)
}

// React would write each letter into the default text of a textarea, too, and with that a browser ends a step.
const area = globalThis.HTMLTextAreaElement?.prototype
if (area) {
  Object.defineProperty(area, 'defaultValue', {
    ...Object.getOwnPropertyDescriptor(area, 'defaultValue'),
    get(this: HTMLTextAreaElement) {
      return this.value
    },
  })
}

globalThis.window?.addEventListener('keydown', (event) => (pressed = event), true)
globalThis.window?.addEventListener('input', note, true)
