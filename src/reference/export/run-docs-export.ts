import { sanitizeFileName } from '../../platform/files/file-name'
import { safeHtml } from '../../ui-kit/markdown/safe-html'
import type { DocsExportLabels } from '../model/markdown/document-markdown'
import type { DocsExportAnswer, DocsExportRequest } from './docs-export.worker'
import { renderDocsHtmlPage } from './docs-page'
import type { DocsFragment } from './render-sections'

export type DocsFormat = DocsExportRequest['format']

export interface DocsExportFile {
  filename: string
  mimeType: string
  content: string
  title: string
  operationCount: number
}

type Built = Extract<DocsExportAnswer, { type: 'result' }>

const mostMs = 120_000
/** How long the page may stand still. */
const sliceMs = 8

/**
 * The whole documentation of a document, or of its text, as one file.
 *
 * @param onProgress hears of whole percents
 * @throws an error named "AbortError" when `signal` gives it up; a message that begins with "docs." is a text's key
 */
export async function runDocsExport(
  input: unknown,
  format: DocsFormat,
  labels: DocsExportLabels,
  signal: AbortSignal,
  onProgress: (percent: number) => void,
): Promise<DocsExportFile> {
  const { built, fragments } = await buildInWorker({ input, format, strings: labels }, signal, onProgress)
  const { title, markdown, operationCount } = built
  const isHtml = format === 'html'
  const content = isHtml
    ? renderDocsHtmlPage(await cleanFragments(fragments, signal, onProgress), title, labels)
    : markdown
  onProgress(100)
  return {
    filename: `${sanitizeFileName(title)}.${isHtml ? 'html' : 'md'}`,
    mimeType: `text/${format};charset=utf-8`,
    content,
    title,
    operationCount,
  }
}

const canceled = () => new DOMException('Canceled', 'AbortError')

async function buildInWorker(
  request: DocsExportRequest,
  signal: AbortSignal,
  onProgress: (percent: number) => void,
): Promise<Built> {
  if (signal.aborted) throw canceled()
  const worker = new Worker(new URL('./docs-export.worker.ts', import.meta.url), {
    type: 'module',
    name: 'docs-export',
  })
  let timer: ReturnType<typeof setTimeout> | undefined
  let cancel = () => {}
  try {
    return await new Promise<Built>((resolve, reject) => {
      cancel = () => reject(canceled())
      signal.addEventListener('abort', cancel)
      timer = setTimeout(() => reject(new Error('Documentation export timed out')), mostMs)
      worker.onerror = () => reject(new Error('Documentation export worker failed'))
      worker.onmessage = ({ data }: MessageEvent<DocsExportAnswer>) => {
        if (data.type === 'progress') onProgress(data.percent)
        else if (data.type === 'error') reject(new Error(data.error))
        else resolve(data)
      }
      worker.postMessage(request)
    })
  } finally {
    clearTimeout(timer)
    signal.removeEventListener('abort', cancel)
    worker.terminate()
  }
}

/** Needs the page, since only a page can take HTML apart as a browser does. */
async function cleanFragments(
  fragments: DocsFragment[],
  signal: AbortSignal,
  onProgress: (percent: number) => void,
): Promise<string> {
  const clean: string[] = []
  let resumed = performance.now()
  for (const [at, { html, id, isForeign }] of fragments.entries()) {
    if (performance.now() - resumed > sliceMs) {
      onProgress(50 + Math.round((at / fragments.length) * 49))
      await new Promise((resume) => setTimeout(resume))
      resumed = performance.now()
    }
    if (signal.aborted) throw canceled()
    const safe = isForeign ? safeHtml(html, []) : html
    clean.push(id ? safe.replace(/^<h\d/, `$& id="${id}"`) : safe)
  }
  return clean.join('')
}
