import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useDocumentStore } from '../../documents/use-document-store'
import { flushEdits } from '../../editor/pending-edits'
import { downloadText } from '../../platform/files/download'
import { type DocsFormat, runDocsExport } from '../export/run-docs-export'
import { docsExportLabels } from '../translated/docs-export-labels'

/** Downloads the documentation of the active document, one at a time. */
export function useDocsExport() {
  const { t, i18n } = useTranslation()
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
      // The worker takes a text over in no time; a parsed document of 13 MB would stop the page.
      flushEdits()
      const { documents, activeId } = useDocumentStore.getState()
      const text = documents.find(({ id }) => id === activeId)?.value ?? ''
      const labels = docsExportLabels(t, i18n.resolvedLanguage ?? i18n.language)
      const { filename, content, mimeType } = await runDocsExport(text, format, labels, signal, setPercent)
      downloadText(filename, content, mimeType)
    } catch (reason) {
      const { message = '' } = reason as Error
      if (!signal.aborted) setError(t(message.startsWith('docs.') ? message : 'docs.export.failed'))
    }
    running.current = null
    setPercent(undefined)
  }
  return { percent, error, download, cancel: () => running.current?.abort() }
}
