import { readView, storeView } from '../../documents/remembered-views'

/** Folders that got another name or went leave their ids behind: the oldest go first. */
const mostFolders = 1000

/** The branches that were open when the document was last shown; undefined when it never was. */
export function readOpenFolders(documentId: string): string[] | undefined {
  const stored = readView('open-folders', documentId)
  return Array.isArray(stored) ? stored.filter((id) => typeof id === 'string') : undefined
}

export const storeOpenFolders = (documentId: string, ids: string[]): void =>
  storeView('open-folders', documentId, ids.slice(-mostFolders))
