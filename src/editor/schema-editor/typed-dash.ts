import { newItemIndent } from '../engine/yaml/new-item'
import { type editor, type IDisposable, Range } from '../monaco/monaco'

/** A dash typed where Enter has begun another member of an item begins the next item. An undo leaves it where it was. */
export function addTypedDash(instance: editor.IStandaloneCodeEditor): IDisposable {
  return instance.onDidChangeModelContent(({ changes: [change, another], isUndoing, isRedoing }) => {
    if (!change || another || change.text !== ' ' || change.rangeLength > 0 || isUndoing || isRedoing) return
    // The cursor has yet to follow what was typed.
    queueMicrotask(() => moveDash(instance))
  })
}

function moveDash(instance: editor.IStandaloneCodeEditor) {
  const model = instance.getModel()
  const position = instance.getPosition()
  if (!model || !position || instance.getSelections()?.length !== 1) return
  const { lineNumber, column } = position
  const content = model.getLineContent(lineNumber)
  if (content.trim() !== '-' || column !== content.length + 1) return
  const indent = newItemIndent(model, lineNumber)
  if (indent === undefined) return
  instance.pushUndoStop()
  const surplus = new Range(lineNumber, indent + 1, lineNumber, content.indexOf('-') + 1)
  instance.executeEdits('schema-editor-typed-dash', [{ range: surplus, text: '' }])
  instance.pushUndoStop()
}
