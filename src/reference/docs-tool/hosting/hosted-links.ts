import { useEffect, useState } from 'react'
import { isRecord } from '../../../base/record'
import { tryJson } from '../../../base/try-json'
import { type HostedDocumentLink, parseHostedDocumentLink } from '../../../bridge/cloud/hosted-document-link'
import { useDocumentStore } from '../../../documents/use-document-store'
import { forgivingStorage } from '../../../ui-kit/forgiving-storage'

/** By the id of the document. */
type HostedLinks = Record<string, HostedDocumentLink>

const storageKey = 'korrindal.cloud.documents'

/** Where the user's documents are published: remembered for as long as the documents are there. */
export function useHostedLinks() {
  const [links, setLinks] = useState(load)
  const setLink = (id: string, link?: HostedDocumentLink) => setLinks((links) => withLink(links, id, link))

  useEffect(() => forgivingStorage.setItem(storageKey, JSON.stringify(withoutTokens(links))), [links])
  useEffect(
    () =>
      useDocumentStore.subscribe(({ documents }, before) => {
        if (documents === before.documents) return
        // Only what has just gone: while the documents are still being read, all of them seem to be missing.
        const gone = before.documents.filter(({ id }) => !documents.some((document) => document.id === id))
        for (const { id } of gone) setLinks((links) => withLink(links, id))
      }),
    [],
  )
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
