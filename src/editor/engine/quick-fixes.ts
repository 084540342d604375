import type { Node } from 'jsonc-parser'
import { isRecord } from '../../base/record'
import type { Finding } from './diagnostics/diagnostic'
import type { JsonDocumentModel } from './json-document-model'
import { propertyValueSchemas, schemasAtPath } from './schema/members'
import { sampleFromSchema } from './schema/sample'
import { lineStartAt } from './text-lines'
import type { TextEdit } from './text-range'

/** What mends a finding in a JSON text; undefined when nothing safely does. */
export function fixEdits(
  { action, path }: Finding,
  document: JsonDocumentModel,
  schema: unknown,
): TextEdit[] | undefined {
  const node = document.findNode(path)
  if (!action || !node) return undefined
  switch (action.kind) {
    case 'replace-null':
      if (node.type !== 'null') return undefined
      return [{ offset: node.offset, length: node.length, content: action.type === 'array' ? '[]' : '{}' }]
    case 'add-required': {
      const { property } = action
      if (node.type !== 'object' || !isRecord(schema)) return undefined
      const [valueSchema] = propertyValueSchemas(schemasAtPath(schema, path), property, schema)
      const value = valueSchema && sampleFromSchema(valueSchema, schema)
      return value === undefined ? undefined : [insertMember(document.text, node, property, value)]
    }
  }
}

/** Adds a member at the end of an object, laid out like the document. */
function insertMember(text: string, object: Node, key: string, value: unknown): TextEdit {
  const unit = /[\r\n]([ \t]+)[^\s]/.exec(text)?.[1] ?? '  '
  const lineBreak = text.includes('\r\n') ? '\r\n' : '\n'
  const last = object.children?.at(-1)
  const neighbour = last ?? object
  const lineStart = lineStartAt(text, neighbour.offset)
  const lineIndent = /^[ \t]*/.exec(text.slice(lineStart, neighbour.offset))![0]
  const written = (indent: string, space?: string) =>
    `${JSON.stringify(key)}: ${JSON.stringify(value, null, space).replaceAll('\n', lineBreak + indent)}`

  if (!last) {
    const indent = lineIndent + unit
    const content = `{${lineBreak}${indent}${written(indent, unit)}${lineBreak}${lineIndent}}`
    return { offset: object.offset, length: object.length, content }
  }
  const startsLine = lineStart + lineIndent.length === last.offset
  const member = startsLine ? `${lineBreak}${lineIndent}${written(lineIndent, unit)}` : ` ${written('')}`
  return { offset: last.offset + last.length, length: 0, content: `,${member}` }
}
