import { wholeChangeBetween } from '../../base/text-change'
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
  /** What it did to the text. */
  step?: TextStep
}

/** A state of a document's text. */
export interface MarkedText {
  text: string
  fingerprint: string
}

/** A change of a text, with some lines around it: enough to show it, and to take it back from the text after it. */
export interface TextStep {
  start: number
  before: string
  after: string
  /** The fingerprints of the whole text before and after it. */
  from: string
  to: string
}

const linesAround = 3
/** A text may be one line. */
const longestAround = 2000

export function stepBetween(before: MarkedText, after: MarkedText): TextStep {
  const { text } = before
  const { start, end, inserted } = wholeChangeBetween(text, after.text)
  let first = start
  let last = end - 1
  for (let line = 0; line <= linesAround; line++) {
    first = text.lastIndexOf('\n', first - 1)
    last = text.indexOf('\n', last + 1)
    if (first < 0) first = 0
    if (last < 0) last = text.length
  }
  if (text[first] === '\n' && first < start) first++
  first = Math.max(first, start - longestAround)
  last = Math.min(last, end + longestAround)
  return {
    start: first,
    before: text.slice(first, last),
    after: text.slice(first, start) + inserted + text.slice(end, last),
    from: before.fingerprint,
    to: after.fingerprint,
  }
}

const textBefore = (text: string, { start, before, after }: TextStep): string =>
  text.slice(0, start) + before + text.slice(start + after.length)

const textAfter = (text: string, { start, before, after }: TextStep): string =>
  text.slice(0, start) + after + text.slice(start + before.length)

/** What a card has changed in the document. */
export interface AppliedDiff extends Proposal {
  base: string
  result: string
  summary: string
  /** The proposals that no longer fitted then, by card. */
  superseded?: ReadonlyMap<string, Proposal>
}

/**
 * The changes that stand, by card: with the whole texts as far as these lead back from the text as it is now, else with
 * the changed lines.
 */
export function appliedDiffs(
  revisions: readonly DocumentRevision[],
  current: MarkedText,
): Map<string, AppliedDiff> {
  const found = new Map<string, AppliedDiff>()
  const decided = new Set<string>()
  let { text, fingerprint } = current
  for (const { kind, cardId, step, ops = [], summary = 'Applied change' } of revisions.toReversed()) {
    let [base, result] = [step?.before, step?.after]
    if (step?.to === fingerprint) {
      result = text
      base = text = textBefore(text, step)
      fingerprint = step.from
      // Somebody has undone it since.
    } else if (step?.from === fingerprint) {
      base = text
      result = textAfter(text, step)
    }
    if (!cardId || decided.has(cardId)) continue
    decided.add(cardId)
    if (kind === 'apply' && base !== undefined && result !== undefined) {
      found.set(cardId, { base, result, ops, summary })
    }
  }
  return found
}

export const mostRevisions = 25
const largestHistory = 1_500_000

export const newRevisionId = (time = Date.now()): string =>
  `rev_${time.toString(36)}_${Math.random().toString(36).slice(2, 10).padEnd(8, '0')}`

/** In characters. */
export const revisionSize = (revisions: readonly DocumentRevision[]): number =>
  revisions.reduce(
    (size, { step, summary = '', ops }) =>
      size +
      (step ? step.before.length + step.after.length : 0) +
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
  { taskId, cardId, summary, ops, step, ...entry }: NewRevision,
  { now, idFactory = newRevisionId }: { now?: number; idFactory?: (time: number) => string } = {},
): DocumentRevision[] {
  const timestamp = entry.timestamp ?? now ?? Date.now()
  const added: DocumentRevision = {
    ...entry,
    revisionId: idFactory(timestamp),
    parentId: revisions.at(-1)?.revisionId ?? null,
    timestamp,
    ...(taskId && { taskId }),
    ...(cardId && { cardId }),
    ...(summary && { summary }),
    ...(ops?.length && { ops }),
    ...(step && { step }),
  }
  const kept = [...revisions, added].slice(-mostRevisions)
  while (kept.length > 1 && revisionSize(kept) > largestHistory) kept.shift()
  return [{ ...kept[0]!, parentId: null }, ...kept.slice(1)]
}
