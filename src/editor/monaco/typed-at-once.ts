import type { editor } from './monaco'

/** What no feature of the editor answers with more than itself, wherever it stands. */
const plain = /^[\p{L}\p{N} .,;:!?_/-]$/u

/** Looking at a longer line would hold up the typing. */
const longestLine = 20_000

/** Chromium alone tells it. */
const isMoreComing = () =>
  (navigator as { scheduling?: { isInputPending(): boolean } }).scheduling?.isInputPending() ?? false

/**
 * A program that types for its user sends thousands of keys at once. The letters that wait are typed together: each by
 * itself would cost a change, a look at the cursor and a turn of all who listen, and nothing be shown before the last.
 */
export function typeTogether(instance: editor.IStandaloneCodeEditor): void {
  let held = ''
  const release = () => {
    const text = held
    held = ''
    if (text) instance.trigger('keyboard', 'type', { text })
  }

  /** On this line stands nothing behind the cursor but the quotes and brackets that the editor itself has closed. */
  let isAtEnd = false
  const place = () => {
    const [selection, another] = instance.getSelections() ?? []
    const model = instance.getModel()
    if (!model || !selection?.isEmpty() || another) return undefined
    const { lineNumber, column } = selection.getPosition()
    return model.getLineLength(lineNumber) > longestLine ? undefined : { model, lineNumber, column }
  }
  const comesToEnd = () => {
    const at = place()
    return at !== undefined && at.model.getLineLastNonWhitespaceColumn(at.lineNumber) <= at.column
  }
  /** As the first sign of a line, and in front of others, quotes and brackets mean more than themselves. */
  const canWait = (letter: string) => {
    if (plain.test(letter)) return true
    const at = isAtEnd ? place() : undefined
    const first = at?.model.getLineFirstNonWhitespaceColumn(at.lineNumber)
    return Boolean(first) && first! < at!.column
  }

  const node = instance.getDomNode()!
  node.addEventListener(
    'beforeinput',
    (event) => {
      const { inputType, data, isComposing } = event
      if (inputType !== 'insertText' || isComposing || !data || instance.getRawOptions().readOnly)
        return release()
      if (!held && !(isMoreComing() && canWait(data))) return
      event.preventDefault()
      // Input comes before timers: this one waits until there is none.
      if (!held) setTimeout(release)
      held += data
    },
    true,
  )
  // Other keys, and clicks, mean the text as it was typed.
  const leave = () => {
    release()
    isAtEnd = false
  }
  node.addEventListener(
    'keydown',
    ({ key, ctrlKey, metaKey, altKey }) => {
      if (key === 'Shift') return
      if (key.length > 1 || ctrlKey || metaKey || altKey) return leave()
      if (held && !canWait(key)) release()
      isAtEnd ||= comesToEnd()
    },
    true,
  )
  node.addEventListener('pointerdown', leave, true)
  instance.onDidBlurEditorText(leave)
}
