import { typeTogether } from '../../ui-kit/typed-at-once'
import type { editor } from './monaco'

/** What no feature of the editor answers with more than itself, wherever it stands. */
const plain = /^[\p{L}\p{N} .,;:!?_/-]$/u

/** Looking at a longer line would hold up the typing. */
const longestLine = 20_000

/** Lets letters that wait for an editor come together. */
export function takeLettersTogether(instance: editor.IStandaloneCodeEditor): void {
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

  const node = instance.getDomNode()!
  typeTogether(node, {
    canWait(letter) {
      // The editor's own fields, such as that of its search, lie in it, too.
      if (!instance.hasTextFocus() || instance.getRawOptions().readOnly) return false
      if (plain.test(letter)) return true
      // As the first sign of a line, and in front of others, quotes and brackets mean more than themselves.
      const at = isAtEnd ? place() : undefined
      const first = at?.model.getLineFirstNonWhitespaceColumn(at.lineNumber)
      return Boolean(first) && first! < at!.column
    },
    type: (text) => instance.trigger('keyboard', 'type', { text }),
  })
  const leave = () => {
    isAtEnd = false
  }
  node.addEventListener(
    'keydown',
    ({ key, ctrlKey, metaKey, altKey }) => {
      if (key === 'Shift') return
      if (key.length > 1 || ctrlKey || metaKey || altKey) leave()
      else isAtEnd ||= comesToEnd()
    },
    true,
  )
  node.addEventListener('pointerdown', leave, true)
  instance.onDidBlurEditorText(leave)
}
