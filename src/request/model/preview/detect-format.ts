import { formatStarts, tryParseJson } from './preview-text'

export type PreviewFormat = 'json' | 'xml' | 'yaml' | 'html' | 'unknown'

const yamlStart = /^(?:---|%YAML)/m
const yamlLine = /^\s*(?:-\s+\S|[\w."'[\]$@/-]+[ \t]*:(?:\s|$))/
const jsonStart = /^(?:[{["]|-?\d|(?:true|false|null)$)/

/** What a text is, told from the text alone. */
export function detectPreviewFormat(content: string): PreviewFormat {
  const text = content.trim()
  if (!text) return 'unknown'
  if (text.startsWith('<')) {
    if (formatStarts.xmlDeclaration.test(text)) return 'xml'
    if (formatStarts.html.test(text)) return 'html'
    return formatStarts.xmlElement.test(text) ? 'xml' : 'unknown'
  }
  if (jsonStart.test(text) && tryParseJson(text).ok) return 'json'
  if (yamlStart.test(text)) return 'yaml'
  const lines = text.split(/\r?\n/).filter((line) => line.trim() && !line.trim().startsWith('#'))
  const alike = lines.filter((line) => yamlLine.test(line)).length
  return alike > 0 && alike >= lines.length * 0.6 ? 'yaml' : 'unknown'
}
