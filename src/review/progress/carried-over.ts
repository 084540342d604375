import type { ReviewFinding } from '../model/findings'
import { followLines } from '../model/follow-lines'
import { changedLines, isMarked, type LineMarks, markedLines, withMarks } from '../model/line-marks'
import type { FileChange, ReviewWorkspace, Side } from '../model/records'
import type { FileReviewState } from './file-review-state'

interface Line {
  side: Side
  line: number
}

type Files = Readonly<Record<string, FileReviewState>>

/** What is known of the lines of one change. */
export interface Judgement {
  judged: LineMarks
  findings: ReviewFinding[]
}

/**
 * What stays true of a review after somebody has gone on writing: lines that are as they were need not be judged again,
 * and what was found in them goes along to where they stand now.
 *
 * @param own of this very state of the code
 * @param reviews of this project, the best first: the others tell only what that does not know
 */
export function carriedOver(
  own: Files,
  reviews: readonly Files[],
  { changes, revision }: ReviewWorkspace,
): Record<string, FileReviewState> {
  return Object.fromEntries(
    changes.flatMap((change) => {
      const states = reviews.flatMap((files) => files[change.path] ?? [])
      const state = states.length > 0 && stateIn(change, revision, own[change.path], states)
      return state ? [[change.path, state]] : []
    }),
  )
}

function stateIn(
  change: FileChange,
  revision: string,
  own: FileReviewState | undefined,
  earlier: readonly FileReviewState[],
): FileReviewState | undefined {
  const lines = [...changedLines(change)]
  let found: Judgement = { judged: '', findings: [] }
  /** Lines of which a state has told. Others tell only what it does not know. */
  const settled = new Set<string>()
  const isSettled = ({ side, line }: Line) => settled.has(`${side} ${line}`)
  for (const state of own ? [own, ...earlier] : earlier) {
    if (lines.length > 0 && lines.every(isSettled)) break
    const ids = new Set(found.findings.map(({ id }) => id))
    const findings = state.findings.filter(({ id }) => !ids.has(id))
    const { knows, ...judgement } = judgementNow(change, revision, { ...state, findings })
    found = joined(change, found, judgement, isSettled)
    for (const { side, line } of lines) if (knows(side, line)) settled.add(`${side} ${line}`)
  }
  const isKnown = ({ side, line }: Line) => isMarked(found.judged, change, side, line)
  const isDone = lines.every(isKnown)
  // Why it failed is told until somebody tries again.
  if (own && (own.status === 'done' || !isDone)) return { ...own, ...found }
  if (!isDone && found.findings.length === 0 && !lines.some(isKnown)) return undefined
  const { completed } = earlier[0]!
  // How many batches are left, the next run will know.
  return {
    ...{ status: isDone ? 'done' : 'pending', completed, total: completed + (isDone ? 0 : 1) },
    ...found,
  }
}

/** What was said of an earlier state of a change, where it still holds. */
export function judgementNow(change: FileChange, revision: string, { judged, findings }: Judgement) {
  const { marks, knows, lineNow } = followLines(judged, change)
  return {
    knows,
    judged: marks,
    findings: findings.flatMap((finding) => {
      const line = lineNow(finding.side, finding.line)
      return line === undefined ? [] : [{ ...finding, revision, line }]
    }),
  }
}

/** Adds what another judgement of the same change says of lines that the first does not know. */
export function joined(
  change: FileChange,
  first: Judgement,
  other: Judgement,
  isKnown = ({ side, line }: Line) => isMarked(first.judged, change, side, line),
): Judgement {
  const ids = new Set(first.findings.map(({ id }) => id))
  const findings = other.findings
    .filter((finding) => !isKnown(finding))
    .map((finding) => {
      let { id } = finding
      // Another line stands now where one with the same fault stood then.
      for (let times = 2; ids.has(id); times++) id = `${finding.id}-${times}`
      ids.add(id)
      return { ...finding, id }
    })
  const marked = [...markedLines(other.judged, change)].filter((line) => !isKnown(line))
  const judged = withMarks(first.judged, change, marked)
  return { judged, findings: [...first.findings, ...findings].sort((a, b) => a.line - b.line) }
}
