import { type editor, type IDisposable, Range } from '../monaco/monaco'

/**
 * Between two brackets, Enter puts the closing one on a line of its own. Whoever types it all the same, a few lines
 * later, means that one.
 */
export const addClosingBrackets = (instance: editor.IStandaloneCodeEditor): IDisposable =>
  instance.onDidChangeModelContent(({ changes, isFlush, isUndoing, isRedoing }) => {
    if (isFlush || isUndoing || isRedoing || !/^\s*[}\]]$/.test(changes[0]?.text ?? '')) return
    // The change has to end before the next can begin.
    queueMicrotask(() => dropSurplus(instance))
  })

function dropSurplus(instance: editor.IStandaloneCodeEditor) {
  const model = instance.getModel()
  const cursor = instance.getPosition()
  if (!model || !cursor || cursor.lineNumber === model.getLineCount()) return
  const { lineNumber, column } = cursor
  const line = model.getLineContent(lineNumber)
  // Two of them in one column can't both close something.
  if (!/^\s*[}\]]$/.test(line) || !model.getLineContent(lineNumber + 1).startsWith(line)) return
  const range = new Range(lineNumber, column, lineNumber + 1, column)
  instance.executeEdits('schema-editor-closing-bracket', [{ range, text: '' }])
}
