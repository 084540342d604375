import type { TextRange } from './text-range'

/** What took the place of which lines, as the code editor tells it. */
interface LineChange {
  range: { startLineNumber: number; endLineNumber: number; startColumn: number; endColumn: number }
  text: string
}

/** Ranges that go where their words go; the very same list when no line has moved. */
export function movedRanges<Range extends TextRange>(
  ranges: Range[],
  changes: readonly LineChange[],
): Range[] {
  let moved = ranges
  // The last one comes first, so that none moves the next.
  for (const { range, text } of changes) {
    const { endLineNumber, endColumn } = range
    const lines = text.split(/\r\n|\r|\n/).length - 1 - (endLineNumber - range.startLineNumber)
    if (lines === 0) continue
    const isBelow = ({ line, column }: TextRange) =>
      line > endLineNumber || (line === endLineNumber && column >= endColumn)
    moved = moved.map((each) =>
      isBelow(each) ? { ...each, line: each.line + lines, endLine: each.endLine + lines } : each,
    )
  }
  return moved
}
