import type { JsonObject } from '../../../base/record'
import type { DocumentPath } from '../document-path'
import { accepting, itemSchemas, propertyValueSchemas, schemasAtPath } from '../schema/members'
import { resolveSchemaVariants } from '../schema/resolve'
import type { Position } from '../text-range'
import { YamlLineModel, type YamlLineRecord } from '../yaml/line-model'
import { mappingColon } from '../yaml/line-rules'
import { referenceSchema } from './component-references'
import { flowPlace } from './flow-place'
import { documentWord, wordStart } from './word'

export interface YamlCompletionContext {
  /** 'text': inside a block text, where nothing is to be offered. */
  kind: 'empty-document' | 'key' | 'value' | 'sequence-item' | 'text'
  line: YamlLineRecord
  prefix: string
  path: DocumentPath
  parentPath: DocumentPath
  containerSchemas: JsonObject[]
  valueSchemas: JsonObject[]
  existingKeys: Set<string>
  /** The column at which the key or item stands that the cursor is on. */
  indent: number
  /** Behind the dash of an item. */
  inSequenceItem: boolean
  /** Between brackets, where everything has to stay on its line. */
  inFlow: boolean
  /** The key at the cursor has its colon. */
  hasColonAfter: boolean
  /** One-based. */
  cursorColumn: number
}

export function yamlCompletionContext(
  text: string,
  { line: lineNumber, column }: Position,
  schema: JsonObject,
): YamlCompletionContext {
  const model = YamlLineModel.of(text)
  const line = model.lineAt(lineNumber)
  const cursor = Math.min(column - 1, line.raw.length)
  const context: YamlCompletionContext = {
    kind: 'key',
    line,
    prefix: '',
    path: line.path,
    parentPath: [],
    containerSchemas: [],
    valueSchemas: [],
    existingKeys: new Set(),
    indent: line.isBlank ? cursor : line.contentIndent,
    inSequenceItem: false,
    inFlow: false,
    hasColonAfter: line.hasColon,
    cursorColumn: column,
  }
  if (text.trim() === '') {
    const containerSchemas = resolveSchemaVariants(schema, schema)
    return { ...context, kind: 'empty-document', containerSchemas, indent: 0 }
  }
  if (line.blockTextIndent !== undefined && context.indent > line.blockTextIndent) {
    return { ...context, kind: 'text' }
  }

  const flow = flowPlace(model, { line: lineNumber, column })
  if (flow) {
    const { parentPath, key, prefix, existingKeys, hasColonAfter } = flow
    const isItem = typeof key === 'number'
    const containerSchemas = accepting(schemasAtPath(schema, parentPath), isItem ? 'array' : 'object')
    const inside = {
      ...context,
      inFlow: true,
      parentPath,
      containerSchemas,
      prefix,
      existingKeys,
      hasColonAfter,
    }
    if (key === undefined) return inside
    return { ...inside, kind: 'value', valueSchemas: valueSchemasOf(text, inside, key, schema) }
  }

  const parentPath = line.isBlank ? containerAt(model, lineNumber, context.indent) : line.parentPath
  const around = schemasAtPath(schema, parentPath)
  // An empty line in a list waits for the next item, dash included.
  const isNewItem = line.isBlank && accepting(around, 'object').length === 0
  const isItem = isNewItem || (line.isSequence && line.key === undefined)
  context.parentPath = parentPath
  context.containerSchemas = accepting(around, isItem ? 'array' : 'object')
  const contentStart = Math.min(cursor, line.contentIndent)
  context.prefix = line.raw.slice(Math.max(contentStart, wordStart(line.raw, cursor, documentWord)), cursor)

  if (isItem) {
    const valueSchemas = itemSchemas(context.containerSchemas, line.sequenceIndex ?? 0, schema)
    const indent = isNewItem ? cursor + 2 : context.indent
    return { ...context, kind: 'sequence-item', valueSchemas, indent, inSequenceItem: !isNewItem }
  }
  const colon = line.hasColon ? line.contentIndent + mappingColon(line.raw.slice(line.contentIndent)) : -1
  if (colon !== -1 && cursor > colon) {
    return {
      ...context,
      kind: 'value',
      prefix: line.raw.slice(colon + 1, cursor).trimStart(),
      valueSchemas: valueSchemasOf(text, context, line.key!, schema),
    }
  }
  context.existingKeys = otherKeys(model, parentPath, lineNumber)
  return context
}

function valueSchemasOf(
  text: string,
  { parentPath, containerSchemas }: YamlCompletionContext,
  key: string | number,
  schema: JsonObject,
): JsonObject[] {
  if (typeof key === 'number') return itemSchemas(containerSchemas, key, schema)
  const reference = key === '$ref' ? referenceSchema(text, 'yaml', parentPath) : undefined
  return reference ? [reference] : propertyValueSchemas(containerSchemas, key, schema)
}

/** The object that a new key would belong to on a blank line. */
function containerAt(model: YamlLineModel, lineNumber: number, indent: number): DocumentPath {
  let above = model.lineAt(lineNumber - 1)
  while (above.isBlank && above.line > 1) above = model.lineAt(above.line - 1)
  const opens = above.key !== undefined && above.value === undefined
  if (opens && indent >= above.childIndent) return above.path
  if (above.isSequence && above.key === undefined && above.value === undefined && indent > above.indent) {
    return above.path
  }
  if (above.isSequence && above.key !== undefined && indent >= above.contentIndent) return above.parentPath
  const around = model.scopes.filter(
    (scope) => scope.startLine <= lineNumber && scope.endLine >= lineNumber && scope.indent <= indent,
  )
  return around.reduce<DocumentPath>(
    (deepest, { path }) => (path.length > deepest.length ? path : deepest),
    [],
  )
}

/** The keys that stand in this object, but for the one on the cursor's line. */
function otherKeys(model: YamlLineModel, parentPath: DocumentPath, lineNumber: number): Set<string> {
  const depth = parentPath.length
  const siblings = model.nodes.filter(
    ({ path, line }) =>
      line !== lineNumber &&
      path.length === depth + 1 &&
      parentPath.every((segment, index) => segment === path[index]),
  )
  return new Set(siblings.map(({ key }) => key))
}
