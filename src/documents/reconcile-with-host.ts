/*
 * Rebuilds the list of documents at the start from the drafts the page kept and the files the host
 * lists. Listed files are merged with their drafts first; then drafts the host does not list are
 * registered again, and the whole is put back into the stored order. Last, it loads the disk's
 * state for edited files that differ, and picks the active document. Failures to register a draft
 * are returned as `error` and do not stop the rest.
 */
import { granted } from '../bridge/answers'
import type { WorkspaceDocument as HostDocument } from '../bridge/services/workspace'
import type { OpenDocuments } from './document-drafts'
import { type DiskChange, mergeDocumentRecord, type WorkspaceDocument } from './workspace-document'
import { answered, type WorkspaceHost } from './workspace-host'

export const bodyMissing = 'Document recovery body is missing.'

export interface Reconciled extends OpenDocuments {
  error: string | null
  /** What happened to files while nobody watched, under edits that were never saved. */
  changes: DiskChange[]
}

/** Joins what the page has kept with the files that the host has open. */
export async function reconcileWithHost(host: WorkspaceHost, stored: OpenDocuments): Promise<Reconciled> {
  const edited = stored.documents.filter(({ dirty }) => dirty).map(({ id }) => id)
  const listed = granted(await host.listDocuments(edited))
  const draftOf = (id: string) => stored.documents.find((document) => document.id === id)
  const documents = listed.documents.map((record) => mergeDocumentRecord(record, draftOf(record.id)))
  let error: string | null = null

  for (const draft of stored.documents) {
    const isListed = listed.documents.some(({ id }) => id === draft.id)
    // A clean draft with a path has nothing that its file lacks, so it may go. One with edits or
    // without a path exists only here and must be kept.
    if (isListed || (draft.path && !draft.dirty)) continue
    const { document, trouble } = await register(host, draft)
    documents.push(document)
    error = trouble ?? error
  }

  // The host knows those with a file only; the list stays as the user left it.
  const placeOf = ({ id }: WorkspaceDocument) => {
    // Documents without a draft go last: with three drafts they all get place 3, and the stable
    // sort keeps the host's order among them.
    const place = stored.documents.findIndex((draft) => draft.id === id)
    return place < 0 ? stored.documents.length : place
  }
  documents.sort((a, b) => placeOf(a) - placeOf(b))

  const changes: DiskChange[] = []
  for (const record of listed.documents) {
    const draft = draftOf(record.id)
    // Another hash means that the file changed under the edits. Where the draft's text is lost,
    // the disk's text is needed even if the hash is the same.
    if (draft?.dirty && (draft.hash !== record.hash || draft.recoveryBodyMissing)) {
      changes.push(await changeUnder(host, record))
    }
  }

  const unsaved = documents.find(({ id, path }) => id === stored.activeId && !path)
  // An unsaved document that was active comes before the host's choice, since the host would name
  // one of its files instead.
  const wanted = [unsaved?.id, listed.activeId, stored.activeId]
  const activeId = wanted.find((wish) => documents.some(({ id }) => id === wish)) ?? null
  return { documents, activeId, error, changes }
}

/** Makes a draft known to the host again, under its old id. */
async function register(
  host: WorkspaceHost,
  draft: WorkspaceDocument,
): Promise<{ document: WorkspaceDocument; trouble?: string }> {
  // Without its text the draft is not registered, as an empty document would then pass for the
  // user's edits.
  if (draft.recoveryBodyMissing) return { document: draft, trouble: draft.error ?? bodyMissing }
  // The old path and hash are dropped, so a draft whose file is no longer listed comes back as an
  // unsaved document.
  const document = { ...draft, path: null, hash: null, loaded: true, closed: false, dirty: true }
  const answer = await answered(host.createDocument({ id: draft.id }))
  if (answer.success) {
    const { path, hash } = answer.document
    return { document: { ...document, path, hash, recoveryPending: undefined } }
  }
  return {
    document: { ...document, recoveryPending: true },
    trouble: answer.error || 'Draft recovery could not be registered. Your edits have been preserved.',
  }
}

async function changeUnder(host: WorkspaceHost, { id, path }: HostDocument): Promise<DiskChange> {
  const { document, code } = await answered(host.loadDocument(id))
  const { value = null, hash = null } = document ?? {}
  // A file that is there but can't be read also has a null value; only the code tells it from a
  // missing one.
  return { id, path: path ?? '', value, hash, missing: code === 'missing' }
}
