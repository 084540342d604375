import { partOf } from '../base/text-change'
import type { DiskChange, WorkspaceDocument as HostDocument } from '../bridge/services/workspace'

export type { DiskChange }

/** A state that is on the disk. */
export interface Baseline {
  value: string
  hash: string | null
}

/** A change that the user has to decide about. */
export interface Conflict extends DiskChange {
  /** What came of both texts: they differ only where both have changed the same. */
  merged?: { from: string; own: string; disk: string }
}

export interface WorkspaceDocument extends HostDocument {
  /** The text differs from what is on disk, or the document was never saved. */
  dirty: boolean
  /** What the edits of a dirty text began with, or was saved of them since: the last text that both sides know. */
  begun?: Baseline
  /** Closed on the screen, kept in the list. */
  closed: boolean
  pinned?: boolean
  /** Rises when the user takes the disk's text; views that must start anew then key themselves on it. */
  revision?: number
  /** The stored draft has lost its text: the record holds an empty placeholder that must never be saved. */
  recoveryBodyMissing?: boolean
  /** A restored draft that the host doesn't know yet. */
  recoveryPending?: boolean
}

export const byteOrderMark = '\ufeff'

/** What stands in a file of the document. */
export const fileTextOf = ({ value, hasMark }: Pick<HostDocument, 'value' | 'hasMark'>): string =>
  hasMark ? byteOrderMark + value : value

/** A host's record meets the one in the store: unsaved edits are never replaced. */
export function mergeDocumentRecord(
  incoming: HostDocument,
  existing?: WorkspaceDocument,
  reopen = false,
): WorkspaceDocument {
  if (!existing) return { closed: false, ...incoming, dirty: false }
  const kept = existing.dirty ? existing : { dirty: false }
  return {
    ...incoming,
    ...kept,
    // Its folder may have got another name.
    path: incoming.path,
    // An edited text is here, whether the host sent the disk's or not.
    loaded: existing.dirty || incoming.loaded !== false,
    error: existing.dirty ? existing.error : incoming.error,
    name: existing.name,
    pinned: existing.pinned,
    revision: existing.revision,
    closed: reopen ? false : existing.closed,
  }
}

export function mergeOpenedDocuments(
  current: WorkspaceDocument[],
  opened: HostDocument[],
): WorkspaceDocument[] {
  const merged = [...current]
  for (const record of opened) {
    const index = merged.findIndex(({ id }) => id === record.id)
    if (index < 0) merged.push(mergeDocumentRecord(record, undefined, true))
    else merged[index] = mergeDocumentRecord(record, merged[index], true)
  }
  return merged
}

/** The one that the user works on. */
export const activeDocument = (state: {
  documents: WorkspaceDocument[]
  activeId: string | null
}): WorkspaceDocument | undefined => state.documents.find(({ id }) => id === state.activeId)

export const firstOpen = (documents: WorkspaceDocument[]): string | null =>
  documents.find(({ closed }) => !closed)?.id ?? null

/** One that was closed before it had a file is on its way out. */
export const isListed = ({ closed, path }: WorkspaceDocument): boolean => !closed || Boolean(path)

/** Its beginning nearly always tells. Whoever looks into the whole waits until a long text is put together. */
export const isBlank = (text: string): boolean => !/\S/.test(partOf(text, 0, 1000)) && !/\S/.test(text)
