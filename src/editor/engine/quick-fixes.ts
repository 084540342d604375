import type { Node } from 'jsonc-parser'
import { isRecord, type JsonObject, listOf, recordOf, textOf } from '../../base/record'
import type { Finding } from './diagnostics/diagnostic'
import type { DocumentPath } from './document-path'
import { validateAgainstSchema } from './schema/check'
import { inferSchemaTypes } from './schema/kinds'
import { propertyValueSchemas, schemasAtPath } from './schema/members'
import { rememberPerSchema } from './schema/remember'
import { sampleFromSchema } from './schema/sample'
import { lineStartAt } from './text-lines'
import type { TextEdit } from './text-range'

/**
 * What mends a finding in a JSON text; undefined when nothing safely does.
 *
 * @param node what the finding is about
 */
export function fixEdits(
  { action, path }: Finding,
  text: string,
  node: Node | undefined,
  schema: unknown,
): TextEdit[] | undefined {
  if (!action || !node) return undefined
  switch (action.kind) {
    case 'replace-null':
      if (node.type !== 'null') return undefined
      return [{ ...textRangeOf(node), content: action.type === 'array' ? '[]' : '{}' }]
    case 'add-required': {
      const { property } = action
      if (node.type !== 'object' || !isRecord(schema)) return undefined
      const misspelt = misspeltKey(node, property, schemasAtPath(schema, path))
      if (misspelt) return [{ ...textRangeOf(misspelt), content: JSON.stringify(property) }]
      const value = requiredValue(property, path, schema)
      return value === undefined ? undefined : [insertMember(text, node, property, value)]
    }
  }
}

const textRangeOf = ({ offset, length }: Node) => ({ offset, length })

/** The key of a member that is meant to be the property: `bookid` or `book_id` where `bookId` is missing. */
function misspeltKey(object: Node, property: string, schemas: JsonObject[]): Node | undefined {
  const lettersOf = (key: unknown) => textOf(key).replace(/[-_ ]/g, '').toLowerCase()
  return object.children
    ?.flatMap(({ children: [key] = [] }) => key ?? [])
    .find(
      ({ value }) =>
        lettersOf(value) === lettersOf(property) &&
        !schemas.some(({ properties }) => Object.hasOwn(recordOf(properties), textOf(value))),
    )
}

/** A value that the schema accepts; of those that fit the smallest. */
function requiredValue(property: string, path: DocumentPath, root: JsonObject): unknown {
  // Of several alternatives only some ask for the property, and the others say nothing about it.
  const asking = schemasAtPath(root, path).filter(({ required }) => listOf(required).includes(property))
  for (const schema of propertyValueSchemas(asking, property, root)) {
    if (inferSchemaTypes(schema).length === 0) continue
    const samples = [sampleFromSchema(schema, root, 'required'), sampleFromSchema(schema, root)]
    const valid = samples.find(
      (sample) => sample !== undefined && validateAgainstSchema(sample, alone(schema, root)).length === 0,
    )
    if (valid !== undefined) return valid
  }
  return undefined
}

/** A part of a schema that can be checked by itself: with what its references lead to. */
const alone = rememberPerSchema(
  (schema, { $schema, $defs, definitions }): JsonObject => ({ ...schema, $schema, $defs, definitions }),
)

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
