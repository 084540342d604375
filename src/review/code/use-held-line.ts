import type { Virtualizer } from '@tanstack/react-virtual'
import { useLayoutEffect, useRef } from 'react'
import { differences, lineNumbering } from '../../base/differences'
import type { CodeRow } from './code-rows'

/** While somebody writes above, what is being read stays where it is. */
export function useHeldLine(rows: readonly CodeRow[], virtualizer: Virtualizer<HTMLDivElement, Element>) {
  const held = useRef({ rows, row: 0, within: 0 })
  useLayoutEffect(() => {
    const last = held.current
    if (last.rows !== rows) {
      const row = placeNow(last.rows, rows, last.row)
      const [start = 0] = virtualizer.getOffsetForIndex(row, 'start') ?? []
      if (row !== last.row) virtualizer.scrollToOffset(start + last.within)
      held.current = { ...last, rows, row }
      return
    }
    const offset = virtualizer.scrollOffset ?? 0
    const top = virtualizer.getVirtualItemForOffset(offset)
    held.current = { rows, row: top?.index ?? 0, within: offset - (top?.start ?? 0) }
  })
}

/** Where a row stands among others that were made of the same file later. */
export function placeNow(before: readonly CodeRow[], now: readonly CodeRow[], row: number): number {
  const numbering = lineNumbering()
  const numbered = (rows: readonly CodeRow[]) => numbering(rows.map(({ text }) => text))
  let place = row
  for (const { old, now: current } of differences(numbered(before), numbered(now))) {
    if (old[0] > row) break
    // A line that is gone itself leaves its place to what came for it.
    place = old[1] <= row ? row + current[1] - old[1] : current[0]
  }
  return Math.max(0, Math.min(place, now.length - 1))
}
