import type { DocumentText } from '../../openapi/reading/whole-document'
import { sanitizeFileName } from '../../platform/files/file-name'
import { postText } from '../../platform/post-text'
import { secretsOfPage } from '../../platform/secrets-of-page'
import { safeHtml } from '../../ui-kit/markdown/safe-html'
import type { DocsExportLabels } from '../model/markdown/document-markdown'
import type { DocsExportAnswer, DocsExportRequest, DocsExportWish, ForeignHtml } from './docs-export.worker'
import { picturesAsLinks } from './pictures-as-links'

export type DocsFormat = 'markdown' | 'html'

type Built = Extract<DocsExportAnswer, { type: 'result' }>

const mostMs = 120_000

/**
 * The whole documentation of a document as one file.
 *
 * @param onProgress hears of whole percents
 * @throws an error named "AbortError" when `signal` gives it up; a message that begins with "docs." is a text's key
 */
export async function runDocsExport(
  document: DocumentText,
  format: DocsFormat,
  labels: DocsExportLabels,
  signal: AbortSignal,
  onProgress: (percent: number) => void,
): Promise<File> {
  const { title, content } = await buildInWorker(document, { format, labels }, signal, onProgress)
  onProgress(100)
  const name = `${sanitizeFileName(title)}.${format === 'html' ? 'html' : 'md'}`
  return new File([content], name, { type: `text/${format};charset=utf-8` })
}

/**
 * The document as YAML for everybody's eyes, as a blob of that text's JSON: so it can travel without the page.
 *
 * @throws what the parser says
 */
export const publishedText = async (document: DocumentText, signal: AbortSignal): Promise<Blob> =>
  (await buildInWorker(document, { format: 'published' }, signal, () => {})).content

const canceled = () => new DOMException('Canceled', 'AbortError')

async function buildInWorker(
  { text, files }: DocumentText,
  wanted: DocsExportWish,
  signal: AbortSignal,
  onProgress: (percent: number) => void,
): Promise<Built> {
  const request: DocsExportRequest = { ...wanted, files, secrets: [...(await secretsOfPage())] }
  if (signal.aborted) throw canceled()
  const worker = new Worker(new URL('./docs-export.worker.ts', import.meta.url), {
    type: 'module',
    name: 'docs-export',
  })
  const ended = new AbortController()
  try {
    return await new Promise<Built>((resolve, reject) => {
      signal.addEventListener('abort', () => reject(canceled()), { signal: ended.signal })
      const timer = setTimeout(() => reject(new Error('Documentation export timed out')), mostMs)
      ended.signal.addEventListener('abort', () => clearTimeout(timer))
      worker.onerror = () => reject(new Error('Documentation export worker failed'))
      worker.onmessage = ({ data }: MessageEvent<DocsExportAnswer>) => {
        if (data.type === 'progress') onProgress(data.percent)
        else if (data.type === 'error') reject(new Error(data.error))
        else if (data.type === 'result') resolve(data)
        else {
          const foreign = data.foreign.map((html) => picturesAsLinks(safeHtml(html, [])))
          worker.postMessage({ foreign } satisfies ForeignHtml)
        }
      }
      postText(worker, text, ended.signal).then(() => worker.postMessage(request), reject)
    })
  } finally {
    ended.abort()
    worker.terminate()
  }
}
