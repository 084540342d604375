import { useEffect, useState } from 'react'
import { isRecord } from '../../../base/record'
import { tryJson } from '../../../base/try-json'
import { type HostedDocumentLink, parseHostedDocumentLink } from '../../../bridge/cloud/hosted-document-link'
import { onDocumentGone } from '../../../documents/on-document-gone'
import { forgivingStorage } from '../../../ui-kit/forgiving-storage'

/** By the id of the document. */
type HostedLinks = Record<string, HostedDocumentLink>

const storageKey = 'korrindal.cloud.documents'

/** Where the user's documents are published: remembered for as long as the documents are there. */
export function useHostedLinks() {
  const [links, setLinks] = useState(load)
  const setLink = (id: string, link?: HostedDocumentLink) => setLinks((links) => withLink(links, id, link))

  useEffect(() => forgivingStorage.setItem(storageKey, JSON.stringify(withoutTokens(links))), [links])
  useEffect(() => onDocumentGone((id) => setLinks((links) => withLink(links, id))), [])
  return [links, setLink] as const
}

function withLink(links: HostedLinks, id: string, link?: HostedDocumentLink): HostedLinks {
  if (links[id] === link) return links
  const { [id]: _, ...others } = links
  return link ? { ...others, [id]: link } : others
}

function load(): HostedLinks {
  const stored = tryJson(forgivingStorage.getItem(storageKey) ?? '')
  return isRecord(stored) ? withoutTokens(stored) : {}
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
