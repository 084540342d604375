import { create } from 'zustand'
import { isRecord } from '../../../base/record'
import { tryJson } from '../../../base/try-json'
import { type HostedDocumentLink, parseHostedDocumentLink } from '../../../bridge/cloud/hosted-document-link'
import { forgivingStorage } from '../../../ui-kit/forgiving-storage'

/** By the id of the document. */
type HostedLinks = Record<string, HostedDocumentLink>

const storageKey = 'korrindal.cloud.documents'

/** Where the user's documents are published. */
export const useHostedLinks = create<HostedLinks>()(load)

/** Without a link the document is not published any more. */
export function setHostedLink(documentId: string, link?: HostedDocumentLink): void {
  const { [documentId]: _, ...others } = useHostedLinks.getState()
  const links = link ? { ...others, [documentId]: link } : others
  useHostedLinks.setState(links, true)
  store(links)
}

function load(): HostedLinks {
  const stored = tryJson(forgivingStorage.getItem(storageKey) ?? '')
  const links = isRecord(stored) ? withoutTokens(stored) : {}
  store(links)
  return links
}

function store(links: HostedLinks): void {
  forgivingStorage.setItem(storageKey, JSON.stringify(withoutTokens(links)))
}

/** Whoever has its token reads the document: none is stored. */
function withoutTokens(links: Record<string, unknown>): HostedLinks {
  const open: HostedLinks = {}
  for (const [id, value] of Object.entries(links)) {
    const link = parseHostedDocumentLink(value)
    if (link) open[id] = { ...link, publicToken: undefined }
  }
  return open
}
