import { type JudgedLines, nameOfTarget, pieceAt, targetsOf } from '../model/judged-lines'
import type { FileChange, ReviewWorkspace } from '../model/records'
import type { FileReviewState } from './file-review-state'

/**
 * What stays true of a review after somebody has gone on writing: changed lines that are as they were need not be judged
 * again, and what was found in them goes along to where they stand now.
 */
export function carriedOver(
  files: Readonly<Record<string, FileReviewState>>,
  { changes, revision }: ReviewWorkspace,
): Record<string, FileReviewState> {
  return Object.fromEntries(
    changes.flatMap((change) => {
      const state = files[change.path] && stateIn(change, files[change.path]!, revision)
      return state ? [[change.path, state]] : []
    }),
  )
}

function stateIn(change: FileChange, last: FileReviewState, revision: string): FileReviewState | undefined {
  const names = Array.from(
    targetsOf(change),
    (target) => [nameOfTarget(change, target), target.from] as const,
  )
  const judged: JudgedLines = Object.fromEntries(names.filter(([name]) => name in last.judged))
  const isDone = names.every(([name]) => name in judged)
  if (!isDone && Object.keys(judged).length === 0) return undefined
  const findings = last.findings.flatMap((finding) => {
    const piece = pieceAt(last.judged, finding.side, finding.line) ?? ''
    const from = judged[piece]
    if (from === undefined) return []
    return [{ ...finding, revision, line: finding.line - last.judged[piece]! + from }]
  })
  const { completed } = last
  // How many batches are left, the next run will know.
  return {
    status: isDone ? 'done' : 'pending',
    completed,
    total: completed + (isDone ? 0 : 1),
    judged,
    findings,
  }
}
