import type { StoreApi } from 'zustand'
import type { DocumentMove, OpenFailure } from '../bridge/services/workspace'
import type { Conflict, DiskChange, WorkspaceDocument } from './workspace-document'

export interface DocumentStore {
  /** In display order, closed ones included. */
  documents: WorkspaceDocument[]
  activeId: string | null
  /** True once `initialize` has ended, well or not. */
  ready: boolean
  error: string | null
  errorCode: 'save_failed' | null
  /** The document that can't be shown since its file is gone, as long as that is what `error` says. */
  lostId: string | null
  /** Documents that are on their way to the disk. */
  saving: readonly string[]
  /** What the user has to settle: at most one change per document. */
  conflicts: Conflict[]

  initialize: () => Promise<void>
  create: (title?: string) => Promise<void>
  /** Shows the system's dialog; true when at least one document was opened. */
  open: () => Promise<boolean>
  openPaths: (paths: string[]) => Promise<{ failures: OpenFailure[] }>
  importText: (name: string, text: string) => Promise<ImportOutcome>
  /** Keeps a saved document in the list; an unsaved one goes for good. */
  close: (id: string) => void
  remove: (id: string) => Promise<boolean>
  select: (id: string) => Promise<void>
  update: (id: string, text: string) => void
  rename: (id: string, name: string) => void
  togglePin: (id: string) => void
  save: (id: string) => Promise<boolean>
  /** Asks the user where the file of a document is now. */
  relocate: (id: string) => Promise<void>
  /** Its file has got another name, or a folder above it. */
  moved: (move: DocumentMove) => void
  /** Answers a promise while the change of a long text is brought together with the edits. */
  diskChanged: (change: DiskChange) => void | Promise<void>
  resolve: (id: string, takeDisk: boolean) => void
}

export type ImportOutcome = { ok: true; documentId: string } | { ok: false; code?: string; error: string }

export type DocumentState = ReturnType<typeof stateOf>

/** What every action of the document store does with its records. */
export function stateOf({
  getState: get,
  setState: set,
}: Pick<StoreApi<DocumentStore>, 'getState' | 'setState'>) {
  const find = (id: string | null) => get().documents.find((document) => document.id === id)
  const patch = (id: string, change: Partial<WorkspaceDocument>) =>
    set(({ documents }) => ({
      documents: documents.map((document) => (document.id === id ? { ...document, ...change } : document)),
    }))
  const say = (error: string | null, errorCode: DocumentStore['errorCode'] = null) =>
    set({ error, errorCode, lostId: null })
  const otherConflicts = (id: string) => get().conflicts.filter((conflict) => conflict.id !== id)
  const dropConflict = (id: string) => {
    const conflicts = otherConflicts(id)
    if (conflicts.length < get().conflicts.length) set({ conflicts })
  }
  return { get, set, find, patch, say, otherConflicts, dropConflict }
}
