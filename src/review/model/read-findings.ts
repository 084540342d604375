import { extractModelJson } from '../../ai/model/model-json'
import { isRecord, isText } from '../../base/record'
import { type Priority, priorities, type ReviewFinding } from './findings'
import { lineInHunk } from './lines'
import type { ReviewWorkspace } from './records'
import { changeOf, type ReviewBatch } from './review-context'

const mostFindings = 100

/** A reply that can't be taken: nothing of it is, for who is wrong about one line may be about the others. */
export class InvalidReview extends Error {
  override name = 'InvalidReview'

  /** @param hint tells the model what to do better; empty where nothing more can be said */
  constructor(readonly hint = '') {
    super('The model returned an invalid review.')
  }
}

/** A finding as it was written, before it has an id. */
export type ReadFinding = Omit<ReviewFinding, 'id' | 'revision'>

/** The findings of a reply, each at a changed line that the model was asked about. */
export function readFindings(reply: string, workspace: ReviewWorkspace, batch: ReviewBatch): ReadFinding[] {
  const { findings } = recordIn(reply)
  if (!Array.isArray(findings) || findings.length > mostFindings) throw new InvalidReview()
  return findings.map((finding) => {
    if (!isRecord(finding)) throw new InvalidReview()
    if (!isSupported(finding, workspace, batch)) throw new InvalidReview(misplaced(finding, batch))
    return finding
  })
}

function recordIn(reply: string): Record<string, unknown> {
  try {
    const answer = extractModelJson(reply)
    return isRecord(answer) ? answer : {}
  } catch {
    throw new InvalidReview('The response was not valid JSON. Return only the JSON object.')
  }
}

function isSupported(
  finding: object,
  workspace: ReviewWorkspace,
  batch: ReviewBatch,
): finding is ReadFinding {
  const { path, side, line, priority, ...rest } = finding as ReadFinding
  const change = isText(path) ? changeOf(workspace, path) : undefined
  return (
    change !== undefined &&
    (side === 'old' || side === 'new') &&
    Number.isInteger(line) &&
    lineInHunk(change, side, line) &&
    priorities.includes(priority as Priority) &&
    [rest.title, rest.evidence, rest.recommendation, rest.category, rest.confidence].every(isText) &&
    batch.some(
      (target) => target.path === path && target.side === side && target.from <= line && line <= target.to,
    )
  )
}

const misplaced = ({ path, side, line }: Record<string, unknown>, batch: ReviewBatch): string =>
  `Rejected finding anchor ${JSON.stringify({ path, side, line })}. Allowed targets: ${JSON.stringify(batch)}. Drop findings on unchanged or context-only lines. Do not move an unsupported claim to another line. Re-read the numbered before and after excerpts and return only supported regressions.`
