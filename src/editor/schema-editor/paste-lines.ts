import { indentPasted, withoutTabs } from '../engine/yaml/pasted-lines'
import { isInBlockText } from '../engine/yaml/smart-enter'
import type { editor, IDisposable } from '../monaco/monaco'

/** Longer texts were hardly copied from another place of a document. */
const longest = 100_000

/** Lines pasted behind an indentation move there as a block. An undo brings them back as they were copied. */
export const addPastedLines = (instance: editor.IStandaloneCodeEditor): IDisposable =>
  instance.onDidPaste(({ range }) => {
    const model = instance.getModel()
    const { startLineNumber, endLineNumber } = range
    const column = range.startColumn - 1
    if (!model || model.getValueLengthInRange(range) > longest) return
    if (model.getLineContent(startLineNumber).slice(0, column).trim() !== '') return
    const pasted = model.getValueInRange(range).replaceAll('\r\n', '\n')
    // In a text that goes over several lines, a tab is a sign like others.
    const lines = isInBlockText(model, startLineNumber, column) ? pasted : withoutTabs(pasted)
    const text = column > 0 && endLineNumber > startLineNumber ? indentPasted(lines, column) : lines
    if (text === pasted) return
    instance.pushUndoStop()
    instance.executeEdits('schema-editor-paste', [{ range, text }])
    instance.pushUndoStop()
  })
