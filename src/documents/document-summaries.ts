import type { DocumentStore } from './document-state'
import type { WorkspaceDocument } from './workspace-document'

export type DocumentSummary = Pick<WorkspaceDocument, 'id' | 'name' | 'path' | 'closed'>

let cached: DocumentSummary[] = []

/** All documents without their texts: the same list as long as it would say the same. */
export function selectDocumentSummaries({ documents }: Pick<DocumentStore, 'documents'>): DocumentSummary[] {
  const isSame =
    documents.length === cached.length &&
    documents.every(({ id, name, path, closed }, index) => {
      const known = cached[index]!
      return id === known.id && name === known.name && path === known.path && closed === known.closed
    })
  if (!isSame) cached = documents.map(({ id, name, path, closed }) => ({ id, name, path, closed }))
  return cached
}
