import type { TextEdit } from '../engine/text-range'
import type { editor } from './monaco'

type Lines = Pick<editor.ITextModel, 'getLineContent' | 'getLineCount'>

/** What a line says, however a formatter spaces and quotes it. */
const words = (line: string): string => line.replace(/["'\s]/g, '')
const indentOf = (line: string): number => line.search(/\S/)

/** A line with those that hold it, the outermost first. */
export function placeOfLine(model: Lines, line: number): string[] {
  const own = model.getLineContent(line)
  const place = [words(own)]
  let indent = indentOf(own)
  for (let above = line - 1; above > 0 && indent > 0; above--) {
    const text = model.getLineContent(above)
    const its = indentOf(text)
    if (its < 0 || its >= indent) continue
    place.unshift(words(text))
    indent = its
  }
  return place
}

/** Where such a place is now, or as much of it as there is. */
export function lineOfPlace(model: Lines, place: readonly string[]): number | undefined {
  let found: number | undefined
  let outer = -1
  let inner: number | undefined
  let depth = 0
  for (let line = 1; line <= model.getLineCount() && depth < place.length; line++) {
    const text = model.getLineContent(line)
    const indent = indentOf(text)
    if (indent < 0) continue
    // The end of what holds it.
    if (indent <= outer) break
    inner ??= indent
    if (indent !== inner || words(text) !== place[depth]) continue
    found = line
    outer = indent
    inner = undefined
    depth++
  }
  return found
}

/** Whoever works in lines that a formatter writes anew stays in theirs. */
export function keepPlace(
  instance: editor.IStandaloneCodeEditor,
  edits: readonly TextEdit[],
  change: () => void,
): void {
  const model = instance.getModel()!
  const { lineNumber, column } = instance.getPosition()!
  const at = model.getOffsetAt({ lineNumber, column })
  const around = edits.find(({ offset, length }) => offset <= at && at <= offset + length)
  const lineOf = (offset: number) => model.getPositionAt(offset).lineNumber
  const isAnew = around && lineOf(around.offset + around.length) - lineOf(around.offset) > 1
  const place = isAnew ? placeOfLine(model, lineNumber) : []
  const fromEnd = model.getLineMaxColumn(lineNumber) - column
  const fromTop = instance.getTopForLineNumber(lineNumber) - instance.getScrollTop()
  change()
  const line = lineOfPlace(model, place)
  if (line === undefined) return
  instance.setPosition({ lineNumber: line, column: Math.max(1, model.getLineMaxColumn(line) - fromEnd) })
  instance.setScrollTop(instance.getTopForLineNumber(line) - fromTop)
}
