import { editor, Range } from './monaco'

const pairs = ['""', "''", '[]', '{}', '()', '<>']
const { NeverGrowsWhenTypingAtEdges } = editor.TrackedRangeStickiness

/**
 * A quote or bracket typed over a selection surrounds it. Whoever goes on with a new value and its last sign meant to
 * replace it: that sign is there already.
 */
export function replaceSurrounded(instance: editor.IStandaloneCodeEditor): void {
  const closing = instance.createDecorationsCollection()
  instance.onDidChangeModelContent(({ changes, isUndoing, isRedoing }) => {
    const model = instance.getModel()
    // The later place comes first.
    const [last, first] = changes
    if (!model || !last || isUndoing || isRedoing) return
    if (changes.length === 2 && pairs.includes(first!.text + last.text)) {
      const { lineNumber, column } = model.getPositionAt(last.rangeOffset + 1)
      const range = new Range(lineNumber, column, lineNumber, column + 1)
      closing.set([{ range, options: { stickiness: NeverGrowsWhenTypingAtEdges } }])
      return
    }
    const range = closing.getRange(0)
    if (!range || last.text !== model.getValueInRange(range)) return
    if (model.getOffsetAt(range.getStartPosition()) !== last.rangeOffset + 1) return
    closing.clear()
    // The change has to end before the next can begin.
    queueMicrotask(() => instance.executeEdits('surrounding-pair', [{ range, text: '' }]))
  })
}
