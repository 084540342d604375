import { isRecord, isText } from '../../base/record'
import { type AgentReportResult, isAssessment } from '../model/agent-report'
import { reviewsLike } from './review-key'
import { keepInMap, readStoredMap } from './stored-map'

const dispositions = ['confirmed', 'dismissed', 'pending'] as const

/** What the user thinks of a finding; without one it is open. */
export type Disposition = (typeof dispositions)[number]

/** What a user has decided in one review. */
export interface ReviewDecisions {
  /** Ids of the findings that go to an agent. */
  chosen: string[]
  /** By the id of the finding. */
  dispositions: Record<string, Disposition>
  /** What the agent has answered. */
  reports: AgentReportResult[]
}

const storageKey = 'korrindal.review.decisions.v1'

const isReport = (report: unknown): boolean =>
  isRecord(report) && isText(report.id) && isText(report.reason) && isAssessment(report.assessment)

const stored = readStoredMap<ReviewDecisions>(
  storageKey,
  (entry) =>
    Array.isArray(entry.chosen) &&
    entry.chosen.every(isText) &&
    isRecord(entry.dispositions) &&
    Object.values(entry.dispositions).every((one) => (dispositions as readonly unknown[]).includes(one)) &&
    Array.isArray(entry.reports) &&
    entry.reports.every(isReport),
)

/** Findings outlive the code around them, and what was decided of them with them. */
export function readDecisions(reviewKey: string): ReviewDecisions {
  const reviews = reviewsLike(stored, reviewKey).map(({ entry }) => entry)
  const { chosen, reports } = reviews[0] ?? { chosen: [], reports: [] }
  const dispositions = Object.assign({}, ...reviews.reverse().map((review) => review.dispositions))
  return { chosen, dispositions, reports }
}

/** What was chosen for an agent in an earlier state of the code. */
export const chosenAt = (reviewKey: string, revision: string): string[] =>
  reviewsLike(stored, reviewKey).find((review) => review.revision === revision)?.entry.chosen ?? []

export function storeDecisions(reviewKey: string, decisions: ReviewDecisions): void {
  const { chosen, dispositions, reports } = decisions
  const isEmpty = chosen.length + Object.keys(dispositions).length + reports.length === 0
  // Reviews that were only looked at must not push out others.
  if (!isEmpty || reviewsLike(stored, reviewKey).length > 0) {
    keepInMap(storageKey, stored, reviewKey, decisions)
  }
}
