/*
 * Finds what a JSON Schema says about the key at the cursor in a YAML or JSON text. The cursor
 * first becomes a path and a range, by a lookup of its own for each notation; the path then
 * selects the schemas, and the range goes back with the answer. Every miss on the way ends in
 * null.
 */
import { getNodePath } from 'jsonc-parser'
import { isRecord } from '../../base/record'
import { aboutKey } from './completions/proposal'
import type { DocumentPath } from './document-path'
import { type EditorMode, notationOf } from './editor-mode'
import { askAround, movedRange } from './excerpt'
import { JsonDocumentModel } from './json-document-model'
import type { JsonSchema } from './schema/json-schema'
import { schemasAtPath } from './schema/members'
import type { Position, TextRange } from './text-range'
import { YamlLineModel } from './yaml/line-model'

export interface DescribeRequest {
  text: string
  mode: EditorMode
  cursor: Position
  schema?: JsonSchema
}

export interface Description {
  /** The key that it is about. */
  range: TextRange
  /** Title, kinds and format. */
  detail?: string
  /** Markdown of the schema's author. */
  documentation?: string
}

/** What the schema says about the key at the cursor. */
export const describe = (request: DescribeRequest): Description | null =>
  askAround(request, describeKey, (answer, lines) => ({ ...answer, range: movedRange(answer.range, lines) }))

function describeKey({ text, mode, cursor, schema }: DescribeRequest): Description | null {
  if (!isRecord(schema) || mode === 'javascript') return null
  const key = notationOf(text, mode) === 'json' ? jsonKeyAt(text, cursor) : yamlKeyAt(text, cursor)
  if (!key) return null
  // The first candidate with documentation wins. One that has only a detail is passed over, so a
  // type alone gives null.
  for (const candidate of schemasAtPath(schema, key.path)) {
    const { detail, documentation } = aboutKey(candidate)
    if (documentation) return { range: key.range, detail, documentation }
  }
  return null
}

interface KeyPlace {
  path: DocumentPath
  range: TextRange
}

function jsonKeyAt(text: string, cursor: Position): KeyPlace | undefined {
  const model = JsonDocumentModel.of(text)
  const node = model.findNodeAtOffset(model.offsetAt(cursor))
  // A property node holds its key first and its value second; on a value or between the two there
  // is no answer.
  if (node?.parent?.type !== 'property' || node !== node.parent.children?.[0]) return undefined
  const start = model.positionAt(node.offset)
  const end = model.positionAt(node.offset + node.length)
  return {
    path: [...getNodePath(node.parent.parent!), node.value],
    range: { ...start, endLine: end.line, endColumn: end.column },
  }
}

function yamlKeyAt(text: string, { line, column }: Position): KeyPlace | undefined {
  const node = YamlLineModel.of(text).nodes.find((each) => each.line === line)
  // Both ends count: name at column 5 is found from column 5 to 9, the last being just behind its
  // final letter.
  if (!node || column < node.column || column > node.column + node.key.length) return undefined
  return {
    path: node.path,
    range: { line, column: node.column, endLine: line, endColumn: node.column + node.key.length },
  }
}
