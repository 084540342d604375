import type { ReviewFinding } from '../model/findings'
import { followLines, followStates, type Line } from '../model/follow-lines'
import {
  changedLines,
  isMarked,
  isOfFileNow,
  type LineMarks,
  markedLines,
  withMarks,
} from '../model/line-marks'
import type { FileChange } from '../model/records'
import type { Disposition } from './decisions'
import type { FileReviewState } from './file-review-state'

/** What is known of the lines of one change. */
export interface Judgement {
  judged: LineMarks
  findings: ReviewFinding[]
}

/**
 * What stays true of a review after somebody has gone on writing: lines that are as they were need not be judged again,
 * and what was found in them goes along to where they stand now.
 *
 * @param states of the file, the newest first
 * @param dispositionOf what the user has decided of is kept, whatever becomes of its line
 */
export function carriedOver(
  change: FileChange,
  states: readonly FileReviewState[],
  dispositionOf: (id: string) => Disposition,
): FileReviewState | undefined {
  const last = states[0]
  if (!last) return undefined
  const isDecided = (id: string) => dispositionOf(id) !== 'pending'
  const { marks: judged, followed } = followStates(states, (state) => state.judged, change)
  let found: ReviewFinding[] = []
  for (const { state, tells, lineNow } of followed) {
    const ids = new Set(found.map(({ id }) => id))
    const findings = [...state.findings, ...(state.closed ?? [])].filter(({ id }) => !ids.has(id))
    const own = findingsNow(change, findings, lineNow, isDecided)
    found = withOthers(
      found,
      own.filter((finding) => isDecided(finding.id) || tells(finding)),
    )
  }
  const isClosed = ({ id, hasChanged, isClosed }: ReviewFinding) =>
    hasChanged && (isClosed || dispositionOf(id) === 'dismissed')
  const findings = found.filter((finding) => !isClosed(finding))
  const closed = found.filter(isClosed)
  const known = { judged, findings, ...(closed.length > 0 && { closed }) }
  const lines = [...changedLines(change)]
  const isKnown = ({ side, line }: Line) => isMarked(judged, change, side, line)
  const { completed } = last
  // A new name or mode has no lines.
  const isDone = lines.every(isKnown) && (lines.length > 0 || isOfFileNow(last.judged, change))
  if (isDone) return { status: 'done', completed, total: completed, ...known }
  // Why it failed is told until somebody tries again.
  const { status, error, errorStatus } = last
  const failure = status === 'failed' && { status, error, errorStatus }
  if (!failure && found.length === 0 && !lines.some(isKnown)) return undefined
  // How many batches are left, the next run will know.
  return { status: 'pending', ...failure, completed, total: completed + 1, ...known }
}

type LineFinder = ReturnType<typeof followLines>['lineNow']

/** Where the findings stand now. One whose line was edited or is gone stays only if the user has decided of it. */
function findingsNow(
  { path }: FileChange,
  findings: readonly ReviewFinding[],
  lineNow: LineFinder,
  isDecided: (id: string) => boolean,
): ReviewFinding[] {
  return findings.flatMap((finding) => {
    const { line, is } = lineNow(finding.side, finding.line)
    if (is === 'there') return [{ ...finding, path, line }]
    if (!isDecided(finding.id)) return []
    // A removal that was settled is none any more.
    return [
      { ...finding, path, line, ...((is === 'gone' || finding.side === 'old') && { hasChanged: true }) },
    ]
  })
}

/** What was said of an earlier state of a change, where it still holds. */
export function judgementNow(change: FileChange, { judged, findings }: Judgement): Judgement {
  const { marks, lineNow } = followLines(judged, change)
  return { judged: marks, findings: findingsNow(change, findings, lineNow, () => false) }
}

/** Adds what another judgement of the same change says of lines that the first does not know. */
export function joined(change: FileChange, first: Judgement, other: Judgement): Judgement {
  const isNew = ({ side, line }: Line) => !isMarked(first.judged, change, side, line)
  return {
    judged: withMarks(first.judged, change, markedLines(other.judged, change)),
    findings: withOthers(first.findings, other.findings.filter(isNew)),
  }
}

/** In the order of their lines. Another line may stand now where one with the same fault stood then. */
function withOthers(first: readonly ReviewFinding[], others: readonly ReviewFinding[]): ReviewFinding[] {
  const ids = new Set(first.map(({ id }) => id))
  const added = others.map((finding) => {
    let { id } = finding
    for (let times = 2; ids.has(id); times++) id = `${finding.id}-${times}`
    ids.add(id)
    return { ...finding, id }
  })
  return [...first, ...added].sort((a, b) => a.line - b.line)
}
