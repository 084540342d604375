import type { Baseline, Conflict, DiskChange, WorkspaceDocument } from './workspace-document'

// What becomes of a document when something happens to it. Each rule answers the fields that change.

type Changes = Partial<WorkspaceDocument>

/** The last text of its file that a document has known. */
export function baselineOf({ value, hash, dirty, loaded, begun }: WorkspaceDocument): Baseline | undefined {
  if (loaded === false) return undefined
  return dirty ? begun : { value, hash }
}

/** Typing back to what is on the disk makes a document clean again. */
export const typed = (document: WorkspaceDocument, value: string): Changes => ({
  ...editedFrom(baselineOf(document), value, document.hash),
  loaded: true,
  // What is typed into an empty placeholder is a text of its own, to be compared with the disk.
  ...(document.recoveryBodyMissing && { recoveryBodyMissing: undefined, error: undefined, hash: null }),
})

const editedFrom = (begun: Baseline | undefined, value: string, hash: string | null) => {
  const dirty = begun?.hash !== hash || begun.value !== value
  return { value, dirty, begun: dirty ? begun : undefined }
}

/** `sent` is what the document was when the saving began: it may have been edited and renamed since. */
export const saved = (
  document: WorkspaceDocument,
  sent: WorkspaceDocument,
  file: { path: string; hash: string; name: string },
  isDoubtful: boolean,
): Changes => ({
  path: file.path,
  hash: file.hash,
  name: sent.path || document.name !== sent.name ? document.name : file.name,
  dirty: isDoubtful || document.value !== sent.value,
  begun: { value: sent.value, hash: file.hash },
})

/**
 * What another program's change means: nobody has seen the text it replaces; the document has that text already; it waits
 * for its file, as a branch may not have it; the change comes in, beside the edits; the user has to choose between two
 * texts; or the file is back at the state that the edits began with.
 */
export function judge(
  document: WorkspaceDocument,
  { value, hash, missing }: DiskChange,
): 'unseen' | 'same' | 'away' | 'changed' | 'conflict' | 'settled' {
  const { dirty, recoveryBodyMissing } = document
  if (recoveryBodyMissing) return 'conflict'
  if (document.loaded === false) return 'unseen'
  if (missing || value === null) return dirty ? 'conflict' : 'away'
  if (value === document.value) return 'same'
  if (dirty && hash !== null && hash === document.hash) return 'settled'
  return baselineOf(document) ? 'changed' : 'conflict'
}

/** The text has the changes of both. */
export const joined = (text: string, { value, hash }: DiskChange): Changes => ({
  ...editedFrom({ value: value!, hash }, text, hash),
  hash,
  error: undefined,
})

/** The user has chosen between the disk's text and the own one. */
export function resolved(document: WorkspaceDocument, conflict: Conflict, takeDisk: boolean): Changes {
  const { value, hash, merged } = conflict
  if (!takeDisk || value === null)
    return value === null
      ? { hash, dirty: true }
      : { value: merged?.own ?? document.value, hash, dirty: true, begun: { value, hash } }
  return {
    ...joined(merged?.disk ?? value, conflict),
    recoveryBodyMissing: undefined,
    revision: (document.revision ?? 0) + 1,
  }
}
