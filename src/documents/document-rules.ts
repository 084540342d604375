import type { DiskChange, WorkspaceDocument } from './workspace-document'

// What becomes of a document when something happens to it. Each rule answers the fields that change.

type Changes = Partial<WorkspaceDocument>

/** A state that is on the disk. */
export interface Baseline {
  value: string
  hash: string | null
}

/** Where the edits of a document begin, once it has any. */
export const baselineOf = ({ value, hash, dirty, loaded }: WorkspaceDocument): Baseline | undefined =>
  dirty || loaded === false ? undefined : { value, hash }

/** Typing back to what is on the disk makes a document clean again. */
export const typed = (document: WorkspaceDocument, value: string, baseline?: Baseline): Changes => ({
  value,
  dirty: baseline?.hash !== document.hash || baseline.value !== value,
  loaded: true,
  // What is typed into an empty placeholder is a text of its own, to be compared with the disk.
  ...(document.recoveryBodyMissing && { recoveryBodyMissing: undefined, error: undefined, hash: null }),
})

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
})

/**
 * What another program's change means: nobody has seen the text it replaces; the document takes it over; the user has to
 * choose; or the file is back at the state that the edits began with.
 */
export function judge(
  document: WorkspaceDocument,
  { value, hash, missing }: DiskChange,
): 'unseen' | 'taken' | 'conflict' | 'settled' {
  const { dirty, recoveryBodyMissing } = document
  if (recoveryBodyMissing) return 'conflict'
  if (document.loaded === false) return 'unseen'
  if (!missing && value !== null && (!dirty || value === document.value)) return 'taken'
  return missing || hash === null || hash !== document.hash ? 'conflict' : 'settled'
}

/** The user has chosen between the disk's text and the own one. */
export const resolved = (
  document: WorkspaceDocument,
  { value, hash }: DiskChange,
  takeDisk: boolean,
): Changes =>
  takeDisk && value !== null
    ? {
        ...{ value, hash, dirty: false, recoveryBodyMissing: undefined, error: undefined },
        revision: (document.revision ?? 0) + 1,
      }
    : { hash, dirty: true }
