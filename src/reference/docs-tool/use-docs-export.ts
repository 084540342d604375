import { create } from 'zustand'
import { errorText } from '../../base/error-text'
import { flushEdits } from '../../base/held-edits'
import { getActiveSpec } from '../../documents/active-document/active-spec'
import { useDocumentStore } from '../../documents/use-document-store'
import { i18n } from '../../locales/i18n'
import type { DocsFormat } from '../export/run-docs-export'
import { downloadDocs } from './download-docs'

interface DocsExport {
  /** Of the running export. */
  percent?: number
  error?: string
  cancel?(): void
}

/** By the id of the document: an export goes on while its user reads or writes elsewhere. */
const useExports = create<Record<string, DocsExport>>()(() => ({}))

async function download(id: string, format: DocsFormat): Promise<void> {
  if (useExports.getState()[id]?.cancel) return
  const run = new AbortController()
  const show = (state: DocsExport) => useExports.setState({ [id]: state })
  const showPercent = (percent: number) => show({ percent, cancel: () => run.abort() })
  showPercent(0)
  try {
    flushEdits()
    const document = useDocumentStore.getState().documents.find((document) => document.id === id)
    if (document) await downloadDocs(document, format, run.signal, showPercent)
    show({})
  } catch (reason) {
    show(run.signal.aborted ? {} : { error: failureText(id, errorText(reason)) })
  }
}

function failureText(id: string, message: string): string {
  if (message.startsWith('docs.')) return i18n.t(message)
  // The viewer still shows the last state that could be read.
  const { documentId, isBroken } = getActiveSpec()
  const cause = documentId === id && isBroken ? ` ${i18n.t('spec.cannotParse')}` : ''
  return i18n.t('docs.export.failed') + cause
}

/** Downloads the documentation of the active document, one at a time. */
export function useDocsExport() {
  const activeId = useDocumentStore((state) => state.activeId) ?? ''
  const { percent, error, cancel } = useExports((all) => all[activeId]) ?? {}
  return { percent, error, cancel, download: (format: DocsFormat) => download(activeId, format) }
}
