import { textWithFiles } from '../../documents/read-document'
import { i18n } from '../../locales/i18n'
import { downloadFile } from '../../platform/files/download'
import { type DocsFormat, runDocsExport } from '../export/run-docs-export'
import { docsExportLabels } from '../translated/docs-export-labels'

/** Hands out the documentation of a document as a file: see `runDocsExport`. */
export async function downloadDocs(
  { id, value }: { id: string; value: string },
  format: DocsFormat,
  signal: AbortSignal = new AbortController().signal,
  onProgress: (percent: number) => void = () => {},
): Promise<void> {
  const labels = docsExportLabels(i18n.t, i18n.resolvedLanguage ?? i18n.language)
  const file = await runDocsExport(await textWithFiles(id, value), format, labels, signal, onProgress)
  downloadFile(file.name, [file], file.type)
}
