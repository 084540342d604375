import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { errorText } from '../../base/error-text'
import { flushEdits } from '../../base/held-edits'
import { getActiveSpec } from '../../documents/active-document/active-spec'
import { useDocumentStore } from '../../documents/use-document-store'
import { activeDocument } from '../../documents/workspace-document'
import type { DocsFormat } from '../export/run-docs-export'
import { downloadDocs } from './download-docs'

/** Downloads the documentation of the active document, one at a time. */
export function useDocsExport() {
  const { t } = useTranslation()
  /** Of the running export. */
  const [percent, setPercent] = useState<number>()
  const [error, setError] = useState('')
  const running = useRef<AbortController>(null)
  useEffect(() => () => running.current?.abort(), [])

  async function download(format: DocsFormat) {
    if (running.current) return
    running.current = new AbortController()
    const { signal } = running.current
    setError('')
    setPercent(0)
    try {
      flushEdits()
      const document = activeDocument(useDocumentStore.getState())
      if (document) await downloadDocs(document, format, signal, setPercent)
    } catch (reason) {
      if (!signal.aborted) setError(failureText(errorText(reason)))
    }
    running.current = null
    setPercent(undefined)
  }

  function failureText(message: string): string {
    if (message.startsWith('docs.')) return t(message)
    // The viewer still shows the last state that could be read.
    const cause = getActiveSpec().isBroken ? ` ${t('spec.cannotParse')}` : ''
    return t('docs.export.failed') + cause
  }
  return { percent, error, download, cancel: () => running.current?.abort() }
}
