import { errorText } from '../../base/error-text'
import type { ReferredFiles } from '../../openapi/reading/other-files'
import { wholeOfText } from '../../openapi/reading/whole-document'
import { buildDocsMarkdown, type DocsExportLabels } from '../model/markdown/document-markdown'
import { normalizeSpecForPreview } from '../model/normalize-for-preview'
import { dumpSpecForPublishing, publishedDocument } from '../model/published-document'
import { connectLinks } from './connect-links'
import { renderDocsHtmlPage } from './docs-page'
import { type DocsFragment, joinSections, renderSections } from './render-sections'

/** "published" is the document itself, as `publishedText` says. */
export type DocsExportWish =
  { format: 'markdown' | 'html'; labels: DocsExportLabels } | { format: 'published' }

/** One request, after the pieces of the document's text. */
export type DocsExportRequest = DocsExportWish & {
  files?: ReferredFiles | undefined
  /** What the user keeps secret beside the document. */
  secrets: string[]
}

/** What only a page can clean, since only there HTML is taken apart as a browser does. */
export interface ForeignHtml {
  foreign: string[]
}

export type DocsExportAnswer =
  | { type: 'progress'; percent: number }
  | ({ type: 'foreign' } & ForeignHtml)
  /** A blob: the page would stand still while it took in a long text. */
  | { type: 'result'; title: string; content: Blob }
  | { type: 'error'; error: string }

const post = (answer: DocsExportAnswer) => postMessage(answer)
let text = ''
let goOn: (clean: string[]) => void

addEventListener('message', ({ data }: MessageEvent<{ text: string } | DocsExportRequest | ForeignHtml>) => {
  if ('text' in data) text += data.text
  else if ('foreign' in data) goOn(data.foreign)
  else build(data).then(post, (error) => post({ type: 'error', error: errorText(error) }))
})

async function build(request: DocsExportRequest): Promise<DocsExportAnswer> {
  const shown = normalizeSpecForPreview(wholeOfText({ text, files: request.files }))
  const { secrets } = request
  if (request.format === 'published') {
    const content = new Blob([JSON.stringify(dumpSpecForPublishing(shown, text, secrets))])
    return { type: 'result', title: '', content }
  }
  const { format, labels } = request
  const isHtml = format === 'html'
  const options = { isLinked: isHtml, text }
  const built = await buildDocsMarkdown(publishedDocument(shown, secrets), labels, options)
  const { title, markdown, sections, idOf } = built
  post({ type: 'progress', percent: 50 })
  const content = isHtml
    ? renderDocsHtmlPage(connectLinks(await cleanHtml(renderSections(sections)), idOf), title, labels)
    : markdown
  return { type: 'result', title, content: new Blob([content]) }
}

/** The page gets a few blocks at a time, so that it never stands still. */
async function cleanHtml(fragments: DocsFragment[]): Promise<string> {
  const foreign = fragments.filter(({ isForeign }) => isForeign)
  for (let start = 0; start < foreign.length; start += 8) {
    const some = foreign.slice(start, start + 8)
    post({ type: 'foreign', foreign: some.map(({ html }) => html) })
    const clean = await new Promise<string[]>((done) => {
      goOn = done
    })
    for (const [at, fragment] of some.entries()) fragment.html = clean[at]!
    post({ type: 'progress', percent: 50 + Math.round((start / foreign.length) * 49) })
  }
  return joinSections(fragments)
}
