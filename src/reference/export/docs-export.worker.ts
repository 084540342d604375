import { errorText } from '../../base/error-text'
import type { OpenApiDocument } from '../../openapi/document'
import { parseSpec } from '../../openapi/parse-spec'
import { buildDocsMarkdown, type DocsExportLabels } from '../model/markdown/document-markdown'
import { normalizeSpecForPreview } from '../model/normalize-for-preview'
import { publishedDocument } from '../model/published-document'
import { type DocsFragment, renderSections } from './render-sections'

export interface DocsExportRequest {
  /** The document, or its text. */
  input: unknown
  format: 'markdown' | 'html'
  strings: DocsExportLabels
}

export type DocsExportAnswer =
  | { type: 'progress'; percent: number }
  | {
      type: 'result'
      built: { title: string; markdown: string; operationCount: number }
      fragments: DocsFragment[]
    }
  | { type: 'error'; error: string }

const post = (answer: DocsExportAnswer) => postMessage(answer)

addEventListener('message', async ({ data }: MessageEvent<DocsExportRequest>) => {
  const { input, format, strings } = data
  const isHtml = format === 'html'
  const text = typeof input === 'string' ? input : undefined
  try {
    const document = text === undefined ? input : parseSpec(text).document
    const shown = normalizeSpecForPreview(document as OpenApiDocument)
    const options = { isLinked: isHtml, text }
    const { sections, ...built } = await buildDocsMarkdown(publishedDocument(shown), strings, options)
    post({ type: 'progress', percent: 50 })
    post({ type: 'result', built, fragments: isHtml ? renderSections(sections) : [] })
  } catch (error) {
    post({ type: 'error', error: errorText(error) })
  }
})
