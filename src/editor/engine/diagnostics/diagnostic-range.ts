/*
 * Turns the path of a finding into a range of one-based lines and columns. JSON paths are looked
 * up as nodes of the document model, YAML paths among the lines of the line model. An empty path
 * leads to the end of the text, and a path that neither lookup can place falls back to the first
 * character.
 */
import type { DocumentPath } from '../document-path'
import { JsonDocumentModel } from '../json-document-model'
import type { TextRange } from '../text-range'
import { YamlLineModel } from '../yaml/line-model'

/** Where a finding about the value at `path` shows in the text: on its key, else on the value itself. */
export function diagnosticRange(path: DocumentPath, text: string, notation: 'json' | 'yaml'): TextRange {
  if (path.length === 0) return endOf(text)
  return (notation === 'json' ? jsonRange(path, text) : yamlRange(path, text)) ?? textStart
}

const textStart: TextRange = { line: 1, column: 1, endLine: 1, endColumn: 2 }

/** What the document as a whole lacks belongs at its end. */
function endOf(text: string): TextRange {
  const lines = text.split(/\r\n|\r|\n/)
  const column = lines.at(-1)!.length + 1
  return { line: lines.length, column, endLine: lines.length, endColumn: column + 1 }
}

function jsonRange(path: DocumentPath, text: string): TextRange | undefined {
  const document = JsonDocumentModel.of(text)
  const found = document.findNode(path)
  if (!found) return undefined
  // For a property the value's parent holds the key as its first child, so the key is marked; a
  // list entry has no key and is marked itself.
  const node = found.parent?.type === 'property' ? found.parent.children![0]! : found
  // An object or list is marked at its opening bracket alone, not over all its lines.
  const length = node.type === 'object' || node.type === 'array' ? 1 : Math.max(1, node.length)
  const start = document.positionAt(node.offset)
  const end = document.positionAt(node.offset + length)
  return { ...start, endLine: end.line, endColumn: end.column }
}

function yamlRange(path: DocumentPath, text: string): TextRange | undefined {
  const model = YamlLineModel.of(text)
  // Shortens the path from its end until something is found, so a missing a.b.c is shown at a.b,
  // or else at a.
  for (let length = path.length; length > 0; length--) {
    const above = path.slice(0, length)
    const node = model.findNode(above)
    if (node) return onLine(node.line, node.column, node.key)
    const item = model.findItem(above)
    if (item) return onLine(item.line, item.contentIndent + 1, item.key ?? item.value ?? '-')
  }
  return undefined
}

const onLine = (line: number, column: number, text: string): TextRange => ({
  line,
  column,
  endLine: line,
  endColumn: column + Math.max(1, text.length),
})
