/*
 * Finds line and column by a binary search over the line starts collected once, and offsets by
 * direct lookup.
 */
import type { Position } from './text-range'

/** Turns offsets into lines and columns and back. */
export class TextLines {
  private readonly starts = [0]

  constructor(readonly text: string) {
    for (const { index, 0: lineBreak } of text.matchAll(/\r\n|\r|\n/g))
      this.starts.push(index + lineBreak.length)
  }

  positionAt(offset: number): Position {
    const place = Math.max(0, Math.min(offset, this.text.length))
    let low = 0
    let high = this.starts.length
    // `starts[low]` is at or before the place, and `high` is past the list or starts behind it.
    while (low + 1 < high) {
      const middle = (low + high) >> 1
      if (this.starts[middle]! <= place) low = middle
      else high = middle
    }
    return { line: low + 1, column: place - this.starts[low]! + 1 }
  }

  offsetAt({ line, column }: Position): number {
    // A line past the end counts as the last one; a column too large runs on into later lines.
    const start = this.starts[Math.min(line, this.starts.length) - 1]!
    return Math.min(start + column - 1, this.text.length)
  }
}

/** The offset at which the line of `offset` starts. */
export const lineStartAt = (text: string, offset: number): number =>
  offset === 0 ? 0 : Math.max(text.lastIndexOf('\n', offset - 1), text.lastIndexOf('\r', offset - 1)) + 1
