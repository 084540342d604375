import { indentPasted } from '../engine/yaml/pasted-lines'
import type { editor, IDisposable } from '../monaco/monaco'

/** Longer texts were hardly copied from another place of a document. */
const longest = 100_000

/** Lines pasted behind an indentation move there as a block. An undo brings them back as they were copied. */
export const addPastedLines = (instance: editor.IStandaloneCodeEditor): IDisposable =>
  instance.onDidPaste(({ range }) => {
    const model = instance.getModel()
    const column = range.startColumn - 1
    if (!model || column === 0 || range.startLineNumber === range.endLineNumber) return
    if (model.getValueLengthInRange(range) > longest) return
    if (model.getLineContent(range.startLineNumber).slice(0, column).trim() !== '') return
    const pasted = model.getValueInRange(range).replaceAll('\r\n', '\n')
    const text = indentPasted(pasted, column)
    if (text === pasted) return
    instance.pushUndoStop()
    instance.executeEdits('schema-editor-paste', [{ range, text }])
    instance.pushUndoStop()
  })
