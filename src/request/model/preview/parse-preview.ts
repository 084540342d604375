import { CORE_SCHEMA, load, Type } from 'js-yaml'
import { errorText } from '../../../base/error-text'
import { detectPreviewFormat, type PreviewFormat } from './detect-format'
import { type HtmlPermissions, sandboxedHtmlDocument } from './html-document'
import { readJson, WrittenNumber } from './json-text'
import { countNodes, type PreviewLimits, type PreviewNode, previewLimits } from './preview-nodes'
import { previewText } from './preview-text'
import { valueNodes } from './value-nodes'
import { parseXmlDocument } from './xml-document'
import { xmlNodes } from './xml-nodes'

export interface PreviewOptions
  extends HtmlPermissions,
    Partial<Pick<PreviewLimits, 'maxDepth' | 'maxNodes' | 'maxScalarLength'>> {
  /** Longer texts are not even looked at. */
  maxSourceLength?: number
}

export interface PreviewResult {
  ok: boolean
  format: PreviewFormat
  /** What the first rows show: what is in a JSON or YAML document, the root elements of XML. */
  nodes: PreviewNode[]
  /** Of the whole tree. */
  count: number
  /** HTML has no tree but a page. */
  html?: string
  /** Present when a limit has cut the tree. */
  truncated?: { byDepth: boolean; byNodes: boolean }
  error?: string
}

/** What a preview shows of a text. Never fails: that the text can't be read is a result, too. */
export function parsePreviewContent(
  content: unknown,
  wanted: PreviewFormat = 'unknown',
  options: PreviewOptions = {},
): PreviewResult {
  const source = previewText(content)
  const text = source.trim()
  const nothing = { nodes: [], count: 0 }
  if (!text) return { ...nothing, ok: false, format: wanted, error: 'Content is empty' }
  const format = wanted === 'unknown' ? detectPreviewFormat(text) : wanted
  const { maxSourceLength = Number.POSITIVE_INFINITY } = options
  if (source.length > maxSourceLength) {
    const error = `Source too large: exceeds maxSourceLength ${maxSourceLength}`
    return { ...nothing, ok: false, format, error }
  }
  if (format === 'unknown') return { ...nothing, ok: false, format, error: 'Unknown content type' }
  if (format === 'html') {
    return { ...nothing, ok: true, format, html: sandboxedHtmlDocument(source, options) }
  }
  try {
    const limits = previewLimits(options)
    const nodes =
      format === 'xml'
        ? xmlNodes(parseXmlDocument(source), limits)
        : contentOf(valueNodes(format === 'json' ? readJson(text) : readYaml(source), 'root', limits))
    const { truncatedByDepth: byDepth, truncatedByNodes: byNodes } = limits
    return {
      ok: true,
      format,
      nodes,
      count: countNodes(nodes),
      ...((byDepth || byNodes) && { truncated: { byDepth, byNodes } }),
    }
  } catch (error) {
    return {
      ...nothing,
      ok: false,
      format,
      error: errorText(error) || 'Unable to parse the provided content',
    }
  }
}

const contentOf = (root: PreviewNode): PreviewNode[] => root.children ?? [root]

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
