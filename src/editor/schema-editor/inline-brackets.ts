import { type editor, type IDisposable, Range, Selection } from '../monaco/monaco'

/** The state of a text in which a suggestion has just begun a block that nobody has written into. */
const newBlocks = new WeakMap<editor.ITextModel, number>()

export function noteNewBlock(instance: editor.ICodeEditor): void {
  const model = instance.getModel()
  if (model) newBlocks.set(model, model.getVersionId())
}

/** Behind a key that a suggestion wrote, a bracket means `tags: [` or `responses: {`, not a line of its own. */
export const addInlineBrackets = (instance: editor.IStandaloneCodeEditor): IDisposable =>
  instance.onKeyDown((event) => {
    const bracket = event.browserEvent.key
    const model = instance.getModel()
    const cursor = instance.getPosition()
    if (!/^[[{]$/.test(bracket) || !model || !cursor || newBlocks.get(model) !== model.getVersionId()) return
    const { lineNumber } = cursor
    if (lineNumber === 1 || !/^\s*(?:-\s*)?$/.test(model.getLineContent(lineNumber))) return
    const end = model.getLineMaxColumn(lineNumber - 1)
    if (!model.getLineContent(lineNumber - 1).endsWith(':')) return
    const block = new Range(lineNumber - 1, end, lineNumber, model.getLineMaxColumn(lineNumber))
    const place = new Selection(lineNumber - 1, end + 1, lineNumber - 1, end + 1)
    instance.executeEdits('schema-editor-inline-bracket', [{ range: block, text: ' ' }], [place])
    // The bracket itself comes as it is typed, and brings the other one.
  })
