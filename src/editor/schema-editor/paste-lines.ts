/*
 * Re-indents text after it has been pasted into an editor. Copy and cut listeners note the
 * selected text and its smallest indentation in `copied`, which all editors of this module share,
 * so a block can move from one editor to another. The paste handler runs once the text is in the
 * model, works out how it should read there, and replaces the pasted range if that differs.
 */
import { indentationOf } from '../engine/yaml/line-rules'
import { indentPasted, indentText, withoutIndent, withoutTabs } from '../engine/yaml/pasted-lines'
import { isInBlockText } from '../engine/yaml/smart-enter'
import type { editor, IDisposable, IRange } from '../monaco/monaco'

/** Longer texts were hardly copied from another place of a document. */
const longest = 100_000

/** What was copied last in an editor, and the indentation that its lines have there. */
let copied = { text: '', indent: 0 }

/** Lines pasted behind an indentation move there as a block. An undo brings them back as they were copied. */
export function addPastedLines(instance: editor.IStandaloneCodeEditor): IDisposable {
  const node = instance.getDomNode()!
  const note = () => {
    // A selection that can't be noted leaves the earlier note in place; the comparison with the
    // pasted text decides later whether the note applies.
    copied = copiedFrom(instance) ?? copied
  }
  // Listening in the capture phase notes the selection before the editor's own handlers inside the
  // node act, so a cut still finds its text.
  for (const name of copies) node.addEventListener(name, note, true)
  const pastes = instance.onDidPaste(({ range }) => {
    const model = instance.getModel()
    const { startLineNumber, endLineNumber, endColumn } = range
    const column = range.startColumn - 1
    if (!model || model.getValueLengthInRange(range) > longest) return
    const before = model.getLineContent(startLineNumber).slice(0, column)
    // At column 0 nothing stands in front of the paste, so the text behind it tells the
    // indentation.
    const indent = column > 0 ? indentationOf(before) : indentBelow(model, range)
    const pasted = model.getValueInRange(range).replaceAll('\r\n', '\n')
    let text = pasted
    if (isInBlockText(model, startLineNumber, indent)) {
      text = indentText(pasted === copied.text ? withoutIndent(pasted, copied.indent) : pasted, indent)
      if (column === 0) text = ' '.repeat(indent) + text
      else if (
        text.endsWith('\n') &&
        model
          .getLineContent(endLineNumber)
          .slice(endColumn - 1)
          .trim()
      )
        text += ' '.repeat(indent)
    } else {
      // Something other than blanks stands in front: after `key: ` the column is 5 and the
      // indentation 0, and the paste stays as it is.
      if (column > indentationOf(before)) return
      text = withoutTabs(pasted)
      if (column > 0 && endLineNumber > startLineNumber) text = indentPasted(text, column)
    }
    if (text === pasted) return
    // The first stop closes the paste's own undo step, the second keeps later typing out of this
    // one.
    instance.pushUndoStop()
    instance.executeEdits('schema-editor-paste', [{ range, text }])
    instance.pushUndoStop()
  })
  return {
    dispose() {
      pastes.dispose()
      for (const name of copies) node.removeEventListener(name, note, true)
    },
  }
}

/** That of the text which goes on there, if anything does. */
function indentBelow(model: editor.ITextModel, { endLineNumber, endColumn }: IRange): number {
  const last = Math.min(model.getLineCount(), endLineNumber + farthestBelow)
  let line = model.getLineContent(endLineNumber).slice(endColumn - 1)
  for (let below = endLineNumber + 1; !line.trim() && below <= last; below++)
    line = model.getLineContent(below)
  return line.trim() ? indentationOf(line) : 0
}

const farthestBelow = 100

const copies = ['copy', 'cut'] as const

function copiedFrom(instance: editor.IStandaloneCodeEditor): typeof copied | undefined {
  const [model, selection] = [instance.getModel(), instance.getSelection()]
  if (!model || !selection || model.getValueLengthInRange(selection) > longest) return undefined
  const { startLineNumber, endLineNumber } = selection
  // Lines are read whole, even if the selection starts in the middle of one. Blank lines would
  // pull the minimum down: indentations 4, blank and 6 give 4.
  const lines = Array.from({ length: endLineNumber - startLineNumber + 1 }, (_, at) =>
    model.getLineContent(startLineNumber + at),
  ).filter((line) => line.trim())
  return {
    text: model.getValueInRange(selection).replaceAll('\r\n', '\n'),
    indent: lines.length > 0 ? Math.min(...lines.map(indentationOf)) : 0,
  }
}
