import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { errorText } from '../../../base/error-text'
import { flushEdits } from '../../../base/held-edits'
import type { HostedDocumentLink } from '../../../bridge/cloud/hosted-document-link'
import type { CloudHostingRequest } from '../../../bridge/services/cloud-hosting'
import { getActiveSpec } from '../../../documents/active-document/active-spec'
import { textWithFiles } from '../../../documents/read-document'
import { useDocumentStore } from '../../../documents/use-document-store'
import { activeDocument } from '../../../documents/workspace-document'
import { publishedText } from '../../export/run-docs-export'
import { setHostedLink, useHostedLinks } from './hosted-links'
import { requestCloudHosting, takeBackDocument } from './request-cloud-hosting'

export interface Hosting {
  /** Where the active document is published, if it is. */
  link?: HostedDocumentLink
  isWaiting: boolean
  /** What was last done, and what went wrong; both speak of the active document. */
  status: string
  error: string
  setStatus(status: string): void
  hostDocumentation(action?: CloudHostingRequest['action']): Promise<void>
  cancel(): void
}

/** Publishes the active document and takes it back, one at a time. */
export function useHosting(): Hosting {
  const { t } = useTranslation()
  const activeId = useDocumentStore((state) => state.activeId)
  const link = useHostedLinks((links) => (activeId ? links[activeId] : undefined))
  const [isWaiting, setIsWaiting] = useState(false)
  const [status, setStatus] = useState('')
  const [error, setError] = useState('')
  const run = useRef<AbortController>(null)
  const cancel = () => run.current?.abort(new DOMException('Canceled', 'AbortError'))

  useEffect(() => cancel, [])

  const [toldOf, setToldOf] = useState(activeId)
  if (toldOf !== activeId) {
    setToldOf(activeId)
    setStatus('')
    setError('')
  }

  async function hostDocumentation(action: CloudHostingRequest['action'] = 'publish') {
    flushEdits()
    const document = activeDocument(useDocumentStore.getState())
    if (!document || run.current) return
    const { id, value } = document
    const name = document.name || 'API'
    const started = new AbortController()
    const prepare = async () => ({
      name,
      text: await publishedText(await textWithFiles(id, value), started.signal),
      existing: useHostedLinks.getState()[id],
      action: 'publish' as const,
    })
    run.current = started
    setIsWaiting(true)
    setStatus('')
    setError('')
    try {
      if (action === 'unpublish') await takeBackDocument(id, name, started.signal)
      else {
        // A text that can't be read fails here, before a window opens in vain.
        if (getActiveSpec().isBroken) await prepare()
        const link = await requestCloudHosting(prepare, started.signal)
        if (!useDocumentStore.getState().documents.some((document) => document.id === id)) return
        setHostedLink(id, link)
      }
      if (useDocumentStore.getState().activeId === id) {
        setStatus(t(action === 'publish' ? 'docs.hosting.success' : 'docs.hosting.unpublished'))
      }
    } catch (reason) {
      const message = errorText(reason)
      setError(message.startsWith('docs.') ? t(message) : message)
    } finally {
      run.current = null
      setIsWaiting(false)
    }
  }
  return {
    link,
    isWaiting,
    status,
    error,
    setStatus,
    hostDocumentation,
    cancel,
  }
}
