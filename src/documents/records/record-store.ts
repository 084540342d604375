/** Values by key; `undefined` removes one. */
export type RecordChanges = ReadonlyMap<string, unknown>

/** What the user has made: a record for each thing, so that a change writes nothing else. */
export interface RecordStore {
  /** Those of these kinds, of one document or of all. Rejects rather than answer less than there is. */
  read(kinds: readonly RecordKind[], documentId?: string): Promise<Map<string, unknown>>
  /** Settles once they are on the disk. They take their places in their order, removals last; a failure changes nothing. */
  write(changes: RecordChanges): Promise<void>
  /** Writes for a page that is going, which nobody waits for. */
  leave(changes: RecordChanges): void
  /** Writes what an earlier version, or a page that is gone, has kept elsewhere; never over what is newer. */
  bring(changes: RecordChanges): Promise<void>
  /** Deletes everything of a document that was removed. */
  forget(documentId: string): Promise<void>
}

/**
 * "aside" is what came too late for its place, as a `LateRecord`. "reviewed", "found", "read" and "decided" belong to the
 * review of a project, which stands there in place of a document.
 */
export type RecordKind =
  | 'list'
  | 'draft'
  | 'text'
  | 'quick'
  | 'request'
  | 'edited'
  | 'auth'
  | 'design'
  | 'conversations'
  | 'conversation'
  | 'composed'
  | 'published'
  | 'named'
  | 'form'
  | 'homes'
  | 'reviewed'
  | 'found'
  | 'read'
  | 'decided'
  | 'operations'
  | 'aside'

/** Somebody has gone on with what stands under this key. */
export interface LateRecord {
  key: string
  value: unknown
}

/** "<document>/<kind>", or "<document>/<kind>/<which>" where there are several. */
export const recordKey = (documentId: string, kind: RecordKind, which?: string): string =>
  [documentId, kind, ...(which === undefined ? [] : [which])].join('/')

export function partsOfKey(key: string): { documentId: string; kind: RecordKind; which: string } {
  const [documentId = '', kind = '', ...which] = key.split('/')
  return { documentId, kind: kind as RecordKind, which: which.join('/') }
}

export function isAmong(key: string, kinds: readonly RecordKind[], documentId?: string): boolean {
  const parts = partsOfKey(key)
  return kinds.includes(parts.kind) && (documentId === undefined || parts.documentId === documentId)
}
