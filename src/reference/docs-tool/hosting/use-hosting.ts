/*
 * Binds the publishing state and the link, both looked up by the active document's id, to actions
 * on that same document. The state lives outside the hook, in `publishing` and `hosted-links`; the
 * hook reads it for rendering and passes each action on with the id it belongs to.
 */
import { useEffect } from 'react'
import type { HostedDocumentLink } from '../../../bridge/cloud/hosted-document-link'
import { useDocumentStore } from '../../../documents/use-document-store'
import { activeDocument } from '../../../documents/workspace-document'
import { useHostedLinks } from './hosted-links'
import {
  cancelPublishing,
  type Publishing,
  publishDocument,
  takeBackDocument,
  tellPublishing,
  usePublishing,
} from './publishing'

export interface Hosting extends Publishing {
  /** Where the active document is published, if it is. */
  link?: HostedDocumentLink
  setStatus(status: string): void
  publish(): void
  takeBack(): void
  cancel(): void
}

/** Publishes the active document and takes it back. */
export function useHosting(): Hosting {
  const activeId = useDocumentStore((state) => state.activeId)
  const link = useHostedLinks((links) => (activeId ? links[activeId] : undefined))
  const publishing = usePublishing(activeId)

  // Whoever comes back has read it.
  useEffect(() => {
    // The cleanup holds the id it was made with, so on a switch it empties the messages of the
    // document being left, not of the new one.
    if (activeId) return () => tellPublishing(activeId, { status: '', error: '' })
  }, [activeId])

  // Looks the document up when the action runs, not when it was rendered; without an active one
  // nothing happens.
  const withActive = (act: (id: string, name: string) => unknown) => () => {
    const document = activeDocument(useDocumentStore.getState())
    if (document) void act(document.id, document.name || 'API')
  }
  return {
    ...publishing,
    link,
    setStatus: (status) => withActive((id) => tellPublishing(id, { status }))(),
    publish: withActive(publishDocument),
    takeBack: withActive(takeBackDocument),
    cancel: withActive(cancelPublishing),
  }
}
