import { useDocumentStore } from './use-document-store'

/** Tells of each document that leaves the list for good, so that nothing about it stays behind. Answers how to stop. */
export const onDocumentGone = (forget: (documentId: string) => void): (() => void) =>
  useDocumentStore.subscribe(({ documents }, before) => {
    if (documents === before.documents) return
    // Only what has just gone: while the documents are still being read, all of them seem to be missing.
    for (const { id } of before.documents) if (!documents.some((document) => document.id === id)) forget(id)
  })
