import type { PreviewRow } from '../../../request/model/preview/preview-tree'
import { copyText } from '../../../ui-kit/copy-text'

/** Which characters of a cell are marked. */
function markedIn(cell: Element, range: Range): { from: number; to: number; length: number } {
  const before = document.createRange()
  before.selectNodeContents(cell)
  const length = before.toString().length
  const placeOf = (node: Node, offset: number) => {
    const side = before.comparePoint(node, offset)
    if (side !== 0) return side < 0 ? 0 : length
    const until = document.createRange()
    until.selectNodeContents(cell)
    until.setEnd(node, offset)
    return until.toString().length
  }
  return {
    from: placeOf(range.startContainer, range.startOffset),
    to: placeOf(range.endContainer, range.endOffset),
    length,
  }
}

/**
 * Copies what is marked in the table as it was received. What stands there is only a part of a long value, and the
 * browser would join its lines.
 *
 * @param rowOf finds the row that an element shows
 */
export async function copyMarked(
  table: HTMLTableElement,
  range: Range,
  rowOf: (element: HTMLTableRowElement) => PreviewRow | undefined,
  valuesOf: (ids: readonly string[]) => Promise<readonly string[]>,
): Promise<boolean> {
  const shown = [...table.tBodies[0]!.rows].flatMap((element) => {
    const row = range.intersectsNode(element) && rowOf(element)
    return row ? [{ row, cells: [...element.cells].map((cell) => ({ cell, ...markedIn(cell, range) })) }] : []
  })
  const values = await valuesOf(shown.map(({ row }) => row.id))
  // Half of it would be taken for all.
  if (values.length < shown.length) return false
  const lines = shown.map(({ row, cells }, place) =>
    cells
      .map(({ cell, from, to, length }, column) => {
        if (column !== 1) return (cell.textContent ?? '').slice(from, to)
        if (from === to) return ''
        const start = from === 0 ? 0 : row.start + from
        return values[place]!.slice(start, to === length ? undefined : row.start + to)
      })
      .filter(Boolean)
      .join('\t'),
  )
  return copyText(lines.filter(Boolean).join('\n'))
}
