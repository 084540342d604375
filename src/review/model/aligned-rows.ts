import { splitLines } from './lines'
import type { FileChange } from './records'
import { type CharacterRange, wordDiff } from './word-diff'

export interface DiffRow {
  /** The line's number before the change, where it was there. */
  old?: number
  /** Its number now, where it is still there. */
  current?: number
  text: string
  kind: 'same' | 'delete' | 'add'
  /** Place of the hunk in the change. */
  block?: number
  /** What changed within the line, where it has a counterpart. */
  emphasis?: CharacterRange[]
  /** How the line ends, where nothing else tells it from its other version. */
  lineEnd?: 'CRLF' | 'LF' | 'none'
}

/** The whole new text with what it replaced, each edited line beside its old version. */
export function alignHunkRows({ before, after, hunks }: FileChange): DiffRow[] {
  const [old, current] = [splitLines(before), splitLines(after)]
  const rows: DiffRow[] = []
  let [i, j] = [0, 0]
  const same = () => rows.push({ old: ++i, current: ++j, text: current[j - 1]!, kind: 'same' })
  for (const [block, { oldStart, oldCount, newCount }] of hunks.entries()) {
    const start = oldCount > 0 ? oldStart - 1 : oldStart
    while (i < start && i < old.length && j < current.length) same()
    const deleted = old
      .slice(i, i + oldCount)
      .map((text): DiffRow => ({ old: ++i, text, kind: 'delete', block }))
    const added = current
      .slice(j, j + newCount)
      .map((text): DiffRow => ({ current: ++j, text, kind: 'add', block }))
    tellEnds(
      deleted,
      i === old.length && !before.endsWith('\n'),
      added,
      j === current.length && !after.endsWith('\n'),
    )
    for (const row of pairHunkRows(deleted, added)) rows.push(row)
  }
  while (j < current.length) same()
  return rows
}

/** Lines that look alike say why they are two. */
function tellEnds(deleted: DiffRow[], isOldOpen: boolean, added: DiffRow[], isNewOpen: boolean): void {
  const endsOf = (rows: DiffRow[], isOpen: boolean) =>
    rows.map((row, index) => {
      const end = row.text.endsWith('\r') ? 'CRLF' : 'LF'
      return {
        row,
        line: row.text.replace(/\r$/, ''),
        end: isOpen && index === rows.length - 1 ? 'none' : end,
      } as const
    })
  const [old, now] = [endsOf(deleted, isOldOpen), endsOf(added, isNewOpen)]
  const byLine = new Map(old.map((one) => [one.line, one]))
  for (const { row, line, end } of now) {
    const other = byLine.get(line)
    if (!other || other.end === end) continue
    row.lineEnd = end
    other.row.lineEnd = other.end
  }
}

const mostPairs = 10_000

/** Orders the rows of one hunk so that an edited line follows its old version. */
export function pairHunkRows(deleted: readonly DiffRow[], added: readonly DiffRow[]): DiffRow[] {
  if (deleted.length * added.length > mostPairs) return [...deleted, ...added]
  const [ours, theirs] = [deleted.map(profileOf), added.map(profileOf)]
  const width = added.length + 1
  const scores = new Float32Array(deleted.length * width)
  /** The highest sum of scores that the rests can have. */
  const best = new Float32Array((deleted.length + 1) * width)
  for (let i = deleted.length - 1; i >= 0; i--) {
    for (let j = added.length - 1; j >= 0; j--) {
      const at = i * width + j
      const score = likeness(ours[i]!, theirs[j]!)
      scores[at] = score
      best[at] = Math.max(best[at + width]!, best[at + 1]!, score > 0 ? score + best[at + width + 1]! : 0)
    }
  }
  const rows: DiffRow[] = []
  let [i, j] = [0, 0]
  while (i < deleted.length || j < added.length) {
    const at = i * width + j
    const [old, now] = [deleted[i], added[j]]
    if (old && now && scores[at]! > 0 && Math.abs(best[at]! - scores[at]! - best[at + width + 1]!) < 0.0001) {
      const words = wordDiff(old.text, now.text)
      rows.push({ ...old, emphasis: words.old }, { ...now, emphasis: words.current })
      i++
      j++
    } else if (now && (!old || best[at + 1]! > best[at + width]!)) {
      rows.push(now)
      j++
    } else {
      rows.push(old!)
      i++
    }
  }
  return rows
}

interface LineProfile {
  words: Set<string>
  declares: string | undefined
}

const profileOf = ({ text }: DiffRow): LineProfile => ({
  words: new Set(text.match(/[\p{L}\p{N}_$]+/gu)),
  declares: /^\s*(?:(?:const|let|var)\s+)?([A-Za-z_$][\w$]*)\s*(?::|=(?!=))/.exec(text)?.[1],
})

function likeness(a: LineProfile, b: LineProfile): number {
  let shared = 0
  for (const word of a.words) if (b.words.has(word)) shared++
  const dice = (2 * shared) / Math.max(1, a.words.size + b.words.size)
  if (a.declares && a.declares === b.declares) return Math.max(dice, 0.7)
  return shared >= 2 && dice >= 0.55 ? dice : 0
}
