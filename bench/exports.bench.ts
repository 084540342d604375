import { renderSections } from '../src/reference/export/render-sections'
import { buildDocsMarkdown, type DocsExportLabels } from '../src/reference/model/markdown/document-markdown'
import { publishedDocument } from '../src/reference/model/published-document'
import { type Figure, median } from './frame'
import { largeDocument } from './large-document'

const labels: DocsExportLabels = {
  language: 'en',
  callouts: {},
  operationMessages: {},
  version: 'Version',
  baseUrl: 'Base URL',
  generatedBy: '',
  tableOfContents: 'Contents',
  noOperations: '',
  placeholders: '',
  selfHostLabel: '',
  selfHostTitle: '',
}

/** The documentation of over 1,000 operations as a file: what its worker does, but for reading the text. */
export async function run(): Promise<Figure[]> {
  const text = largeDocument()
  const document = JSON.parse(text)
  const baseline = await median(() => JSON.parse(text))
  const build = (isLinked: boolean) =>
    buildDocsMarkdown(publishedDocument(document), labels, { isLinked, text })
  const figure = async (name: string, work: () => Promise<unknown>): Promise<Figure> => {
    const ms = await median(work)
    return { name, ms, ratio: ms / baseline }
  }
  return [
    { name: 'JSON.parse of the 13 MB document', ms: baseline, ratio: 1 },
    await figure('its documentation as Markdown', () => build(false)),
    await figure('the same as HTML', async () => renderSections((await build(true)).sections)),
  ]
}
