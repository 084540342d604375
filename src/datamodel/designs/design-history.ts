import type { DatabaseDesign } from '../core/design/database-design'

/** The saved design of a document for one SQL dialect. */
export interface DesignRecord {
  plan: DatabaseDesign
  /** Of the document's text that the plan was made for. */
  sourceFingerprint: string
  updatedAt: string
  /** Oldest first. */
  history?: DesignRevision[]
  /** What later versions are compared with. */
  baseline: DatabaseDesign
  /** The user said that the baseline was executed. */
  baselineConfirmed: boolean
  baselineRevisionId?: string
  autoUpdate: boolean
}

export interface DesignRevision {
  id: string
  /** From 1, never used again. */
  number: number
  createdAt: string
  plan: DatabaseDesign
  sourceFingerprint: string
}

const mostRevisions = 25
/** The whole store is written at every change. */
const mostBytes = 524_288

/** Revisions never change. */
const sizes = new WeakMap<DesignRevision, number>()

function sizeOf(revision: DesignRevision): number {
  const size = sizes.get(revision) ?? 2 * JSON.stringify(revision).length
  sizes.set(revision, size)
  return size
}

/** The newest revision, and those before it for which there is room. */
export function trimDesignHistory(revisions: DesignRevision[]): DesignRevision[] {
  let first = revisions.length
  let bytes = 0
  while (first > 0 && revisions.length - first < mostRevisions) {
    bytes += sizeOf(revisions[first - 1]!)
    if (bytes > mostBytes && first < revisions.length) break
    first--
  }
  return revisions.slice(first)
}

/** The versions of a design. A record from before there were any has one. */
export const designRevisions = ({
  history,
  plan,
  updatedAt,
  sourceFingerprint,
}: DesignRecord): DesignRevision[] =>
  history?.length ? history : [{ id: 'legacy', number: 1, createdAt: updatedAt, plan, sourceFingerprint }]
