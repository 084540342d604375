import { create } from 'zustand'
import { type HostedDocumentLink, parseHostedDocumentLink } from '../../../bridge/cloud/hosted-document-link'
import { documentRecords } from '../../../documents/records/document-records'
import { recordKey } from '../../../documents/records/record-store'

/** By the id of the document. */
type HostedLinks = Record<string, HostedDocumentLink>

/** Where the user's documents are published. */
export const useHostedLinks = create<HostedLinks>()(() => ({}))

function showLink(documentId: string, link: HostedDocumentLink | undefined): void {
  const { [documentId]: _, ...others } = useHostedLinks.getState()
  useHostedLinks.setState(link ? { ...others, [documentId]: link } : others, true)
}

/** Without a link the document is not published any more. */
export function setHostedLink(documentId: string, link?: HostedDocumentLink): void {
  showLink(documentId, link)
  // Whoever has its token reads the document: none is stored.
  documentRecords.keep(recordKey(documentId, 'published'), link && { ...link, publicToken: undefined })
}

documentRecords.follow('published', (documentId, records) => {
  const [stored] = records.values()
  const link = parseHostedDocumentLink(stored)
  showLink(documentId, link && { ...link, publicToken: undefined })
})
