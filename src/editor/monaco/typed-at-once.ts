import type { editor } from './monaco'

/** What no feature of the editor answers with more than itself. */
const plain = /^[\p{L}\p{N} .,;:!?_/-]$/u

/** Chromium alone tells it. */
const isMoreComing = () =>
  (navigator as { scheduling?: { isInputPending(): boolean } }).scheduling?.isInputPending() ?? false

/**
 * A program that types for its user sends thousands of keys at once. The letters that wait are typed together: each by
 * itself would cost a change, a look at the cursor and a turn of all who listen, and nothing be shown before the last.
 */
export function typeTogether(instance: editor.IStandaloneCodeEditor): void {
  let held = ''
  const type = (text: string) => instance.trigger('keyboard', 'type', { text })
  const release = () => {
    const text = held
    held = ''
    if (text) type(text)
  }
  const node = instance.getDomNode()!
  node.addEventListener(
    'beforeinput',
    (event) => {
      const { inputType, data, isComposing } = event
      if (inputType !== 'insertText' || isComposing || !data || instance.getRawOptions().readOnly)
        return release()
      const isPlain = plain.test(data)
      if (!held && !(isPlain && isMoreComing())) return
      event.preventDefault()
      if (isPlain) {
        // Input comes before timers: this one waits until there is none.
        if (!held) setTimeout(release)
        held += data
      } else {
        release()
        type(data)
      }
    },
    true,
  )
  // Other keys, and clicks, mean the text as it was typed.
  const isLetter = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent) =>
    plain.test(key) && !ctrlKey && !metaKey && !altKey
  node.addEventListener('keydown', (event) => isLetter(event) || release(), true)
  node.addEventListener('pointerdown', release, true)
  instance.onDidBlurEditorText(release)
}
