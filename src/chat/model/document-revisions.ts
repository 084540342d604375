import type { PatchOp } from './cards'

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
export interface AppliedDiff {
  base: string
  result: string
  ops: PatchOp[]
  summary: string
}

/** Nothing when the card's change was taken back, or when the text before it is no longer known. */
export function findAppliedDiff(revisions: DocumentRevision[], cardId: string): AppliedDiff | undefined {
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
