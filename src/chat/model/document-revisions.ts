import type { PatchOp, Proposal } from './cards'

/** One step of a document that the assistant had a part in, oldest first in every list. */
export interface DocumentRevision {
  revisionId: string
  parentId?: string | null
  timestamp: number
  /** Of the document after the step. */
  version: number
  kind: 'apply' | 'revert' | 'reject'
  taskId?: string
  /** The card whose change it was. */
  cardId?: string
  summary?: string
  ops?: PatchOp[]
  /** The document's text after the step, and before it. */
  snapshot?: string
  beforeSnapshot?: string
}

/** What a card has changed in the document. */
export interface AppliedDiff extends Proposal {
  base: string
  result: string
  summary: string
  /** The proposals that no longer fitted then, by card. */
  superseded?: ReadonlyMap<string, Proposal>
}

/** Nothing when the card's change was taken back, or when the text before it is no longer known. */
export function findAppliedDiff(
  revisions: readonly DocumentRevision[],
  cardId: string,
): AppliedDiff | undefined {
  const index = revisions.findLastIndex((revision) => revision.cardId === cardId)
  const { kind, snapshot, beforeSnapshot, ops = [], summary = 'Applied change' } = revisions[index] ?? {}
  if (kind !== 'apply' || snapshot === undefined) return undefined
  const base =
    beforeSnapshot ??
    revisions.slice(0, index).findLast((earlier) => earlier.snapshot !== undefined)?.snapshot
  return base === undefined ? undefined : { base, result: snapshot, ops, summary }
}

/** The changes that can still be shown, by card. */
export function appliedDiffs(revisions: DocumentRevision[]): Map<string, AppliedDiff> {
  const found = new Map<string, AppliedDiff>()
  for (const { kind, cardId } of revisions) {
    const diff = kind === 'apply' && cardId ? findAppliedDiff(revisions, cardId) : undefined
    if (cardId && diff) found.set(cardId, diff)
  }
  return found
}

export const mostRevisions = 25
const largestHistory = 1_500_000

export const newRevisionId = (time = Date.now()): string =>
  `rev_${time.toString(36)}_${Math.random().toString(36).slice(2, 10).padEnd(8, '0')}`

/** In characters; the texts of the document are most of it. */
export const revisionSize = (revisions: readonly DocumentRevision[]): number =>
  revisions.reduce(
    (size, { snapshot = '', beforeSnapshot = '', summary = '', ops }) =>
      size +
      snapshot.length +
      beforeSnapshot.length +
      summary.length +
      (ops ? JSON.stringify(ops).length : 0),
    0,
  )

export type NewRevision = Omit<DocumentRevision, 'revisionId' | 'parentId' | 'timestamp'> & {
  timestamp?: number
}

/** The history with one more step; the oldest go when it becomes too long or too large. */
export function recordRevision(
  revisions: readonly DocumentRevision[],
  { taskId, cardId, summary, ops, snapshot, beforeSnapshot, ...step }: NewRevision,
  { now, idFactory = newRevisionId }: { now?: number; idFactory?: (time: number) => string } = {},
): DocumentRevision[] {
  const timestamp = step.timestamp ?? now ?? Date.now()
  const added: DocumentRevision = {
    ...step,
    revisionId: idFactory(timestamp),
    parentId: revisions.at(-1)?.revisionId ?? null,
    timestamp,
    ...(taskId && { taskId }),
    ...(cardId && { cardId }),
    ...(summary && { summary }),
    ...(ops?.length && { ops }),
    ...(snapshot !== undefined && { snapshot }),
    ...(beforeSnapshot !== undefined && { beforeSnapshot }),
  }
  const kept = [...revisions, added].slice(-mostRevisions)
  while (kept.length > 1 && revisionSize(kept) > largestHistory) kept.shift()
  return [{ ...kept[0]!, parentId: null }, ...kept.slice(1)]
}
