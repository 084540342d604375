import { Lexer, Marked } from 'marked'
import { errorText } from '../../base/error-text'
import type { OpenApiDocument } from '../../openapi/document'
import { parseSpec } from '../../openapi/parse-spec'
import { blockRenderer } from '../../ui-kit/markdown/block-renderer'
import {
  buildDocsMarkdown,
  type DocsExportLabels,
  type DocsSection,
} from '../model/markdown/document-markdown'
import { normalizeSpecForPreview } from '../model/normalize-for-preview'
import { publishedDocument } from '../model/published-document'

export interface DocsExportRequest {
  /** The document, or its text. */
  input: unknown
  format: 'markdown' | 'html'
  strings: DocsExportLabels
}

/** HTML that still has to be cleaned. */
export interface DocsFragment {
  html: string
  /** Of the section that begins here. */
  id?: string
}

export type DocsExportAnswer =
  | { type: 'progress'; percent: number }
  | {
      type: 'result'
      built: { title: string; markdown: string; operationCount: number }
      fragments: DocsFragment[]
    }
  | { type: 'error'; error: string }

const longestSource = 262_144
const longestHtml = 524_288

const marked = new Marked({ gfm: true, renderer: blockRenderer })

/** Each section by itself: what one of them leaves open ends with it. Links may be defined in an earlier one. */
function renderSections(sections: DocsSection[]): DocsFragment[] {
  const links = {}
  return sections.flatMap(({ id, markdown }) => {
    const lexer = new Lexer(marked.defaults)
    lexer.tokens.links = links
    return lexer.lex(markdown).map((block, at) => {
      const html = block.raw.length > longestSource ? undefined : marked.parser([block])
      if (html === undefined || html.length > longestHtml) throw new Error('docs.export.blockTooLarge')
      return { html, ...(at === 0 && id && { id }) }
    })
  })
}

const post = (answer: DocsExportAnswer) => postMessage(answer)

addEventListener('message', async ({ data }: MessageEvent<DocsExportRequest>) => {
  try {
    const isHtml = data.format === 'html'
    const document = typeof data.input === 'string' ? parseSpec(data.input).document : data.input
    const shown = normalizeSpecForPreview(document as OpenApiDocument)
    const { sections, ...built } = await buildDocsMarkdown(publishedDocument(shown), data.strings, {
      isLinked: isHtml,
    })
    post({ type: 'progress', percent: 50 })
    post({ type: 'result', built, fragments: isHtml ? renderSections(sections) : [] })
  } catch (error) {
    post({ type: 'error', error: errorText(error) })
  }
})
