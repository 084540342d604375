import { alignHunkRows, type DiffRow } from '../model/aligned-rows'
import type { ReviewFinding } from '../model/findings'
import { splitLines } from '../model/lines'
import type { FileChange, Side } from '../model/records'
import { isLineRead, type ReadMarks } from '../progress/read-marks'
import type { CodeView, DiffLayout } from '../workbench/review-view'

export interface CodeRow extends DiffRow {
  /** The two versions of the line, where they stand side by side. */
  left?: DiffRow
  right?: DiffRow
}

/**
 * The lines that a file shows. One that has not changed has nothing but its text.
 *
 * @param noted findings that are shown beside the changes, too
 */
export function codeRows(
  change: FileChange | undefined,
  text: string,
  view: CodeView,
  layout: DiffLayout,
  noted: readonly Pick<ReviewFinding, 'side' | 'line'>[] = [],
): CodeRow[] {
  if (!change || view === 'source') {
    return splitLines(text).map((line, index) => ({ current: index + 1, text: line, kind: 'same' }))
  }
  const aligned = alignHunkRows(change)
  const isShown = (row: DiffRow) =>
    view !== 'changes' || row.kind !== 'same' || noted.some(({ side, line }) => showsLine(row, side, line))
  const rows = aligned.filter(isShown)
  return layout === 'split' ? sideBySide(rows) : rows
}

function sideBySide(rows: readonly DiffRow[]): CodeRow[] {
  const result: CodeRow[] = []
  for (let start = 0; start < rows.length; ) {
    const first = rows[start]!
    if (first.kind === 'same') {
      result.push({ ...first, left: first, right: first })
      start++
      continue
    }
    let end = start
    while (rows[end] && rows[end]!.kind !== 'same' && rows[end]!.block === first.block) end++
    const run = rows.slice(start, end)
    const [deleted, added] = [
      run.filter(({ kind }) => kind === 'delete'),
      run.filter(({ kind }) => kind === 'add'),
    ]
    for (let k = 0; k < Math.max(deleted.length, added.length); k++) {
      const [left, right] = [deleted[k], added[k]]
      result.push({ ...(right ?? left!), old: left?.old, current: right?.current, left, right })
    }
    start = end
  }
  return result
}

/** Where each hunk begins. */
export const blockStarts = (rows: readonly CodeRow[]): number[] =>
  rows.flatMap(({ block }, index) => (block !== undefined && block !== rows[index - 1]?.block ? [index] : []))

/** The rows that hold a text, in whichever case it is written. */
export function matchingRows(rows: readonly CodeRow[], wanted: string): number[] {
  const query = wanted.toLowerCase()
  if (!query) return []
  const holds = (text: string | undefined) => text?.toLowerCase().includes(query)
  return rows.flatMap(({ text, left }, index) => (holds(text) || holds(left?.text) ? [index] : []))
}

/** Whether a row shows a line of one version, and not only its neighbour. */
export const showsLine = (row: CodeRow, side: Side, line: number): boolean =>
  line === (side === 'old' ? (row.left ?? row).old : (row.right ?? row).current)

/** Whether all that has changed in a row was read. */
export const isRowRead = (marks: ReadMarks['marks'], change: FileChange, row: CodeRow): boolean =>
  [row.left ?? row, row.right ?? row].every(({ kind, old, current }) => {
    if (kind === 'same') return true
    return kind === 'delete'
      ? isLineRead(marks, change, 'old', old!)
      : isLineRead(marks, change, 'new', current!)
  })
