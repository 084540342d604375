import { CORE_SCHEMA, load, Type } from 'js-yaml'
import { errorText } from '../../../base/error-text'
import { detectPreviewFormat, type PreviewFormat } from './detect-format'
import { type HtmlPermissions, sandboxedHtmlDocument } from './html-document'
import { readJson, WrittenNumber } from './json-text'
import { childrenOf, elementNode, type PreviewNode, valueNode } from './preview-nodes'
import { previewText } from './preview-text'
import { parseXmlDocument } from './xml-document'

export interface PreviewResult {
  ok: boolean
  format: PreviewFormat
  /** What the first rows show: what is in a JSON or YAML document, the root elements of XML. */
  nodes: PreviewNode[]
  /** HTML has no tree but a page. */
  html?: string
  error?: string
}

/** What a preview shows of a text. Never fails: that the text can't be read is a result, too. */
export function parsePreviewContent(
  content: unknown,
  wanted: PreviewFormat = 'unknown',
  permissions: HtmlPermissions = {},
): PreviewResult {
  const source = previewText(content)
  const text = source.trim()
  if (!text) return { nodes: [], ok: false, format: wanted, error: 'Content is empty' }
  const format = wanted === 'unknown' ? detectPreviewFormat(text) : wanted
  if (format === 'unknown') return { nodes: [], ok: false, format, error: 'Unknown content type' }
  if (format === 'html') {
    return { nodes: [], ok: true, format, html: sandboxedHtmlDocument(source, permissions) }
  }
  try {
    return { ok: true, format, nodes: format === 'xml' ? elementsOf(source) : valuesOf(text, source, format) }
  } catch (error) {
    return {
      nodes: [],
      ok: false,
      format,
      error: errorText(error) || 'Unable to parse the provided content',
    }
  }
}

function valuesOf(text: string, source: string, format: 'json' | 'yaml'): PreviewNode[] {
  const root = valueNode(format === 'json' ? readJson(text) : readYaml(source), 'root')
  return root.content ? childrenOf(root) : [root]
}

const elementsOf = (source: string): PreviewNode[] =>
  parseXmlDocument(source).map((element, place, all) =>
    elementNode(
      element,
      `${element.tag}:${place}`,
      all.length > 1 ? `${element.tag}[${place}]` : element.tag,
    ),
  )

const yamlNumber = /^[-+]?(?:0b[01]+|0o[0-7]+|0x[\da-f]+|(?:\d+\.?\d*|\.\d+)(?:e[-+]?\d+)?)$/i
const yamlSchema = CORE_SCHEMA.extend({
  implicit: ['int', 'float'].map(
    (name) =>
      new Type(`tag:yaml.org,2002:${name}`, {
        kind: 'scalar',
        resolve: (text: unknown) => typeof text === 'string' && yamlNumber.test(text),
        construct: (text: string) => new WrittenNumber(text),
      }),
  ),
})

const readYaml = (text: string): unknown => load(text, { schema: yamlSchema })
