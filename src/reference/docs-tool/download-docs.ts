/*
 * Reads a document together with its files, exports it in the chosen format with labels in the
 * user's language, and passes the result on through `handOver`.
 */
import { textWithFiles } from '../../documents/read-document'
import { i18n } from '../../locales/i18n'
import { handOver } from '../../platform/files/hand-over'
import { type DocsFormat, runDocsExport } from '../export/run-docs-export'
import { docsExportLabels } from '../translated/docs-export-labels'

/** Hands out the documentation of a document as a file: see `runDocsExport`. */
export function downloadDocs(
  { id, value }: { id: string; value: string },
  format: DocsFormat,
  signal: AbortSignal = new AbortController().signal,
  onProgress: (percent: number) => void = () => {},
): Promise<void> {
  // Where i18next has not settled on a language yet, the requested one is used.
  const labels = docsExportLabels(i18n.t, i18n.resolvedLanguage ?? i18n.language)
  return handOver(async () =>
    runDocsExport(await textWithFiles(id, value), format, labels, signal, onProgress),
  )
}
