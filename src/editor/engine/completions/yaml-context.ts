import type { JsonObject } from '../../../base/record'
import type { DocumentPath } from '../document-path'
import { accepting, itemSchemas, propertyValueSchemas, schemasAtPath } from '../schema/members'
import { resolveSchemaVariants } from '../schema/resolve'
import type { Position } from '../text-range'
import { YamlLineModel, type YamlLineRecord } from '../yaml/line-model'
import { commentStart, mappingColon } from '../yaml/line-rules'
import { keyWords, valueWords } from './document-words'
import { flowPlace } from './flow-place'
import { type TypedPart, typedPart, wordEnd } from './typed-part'
import { documentWord, wordStart } from './word'

export interface YamlCompletionContext extends TypedPart {
  /** 'text': in a comment or amidst a text, where nothing is to be offered. */
  kind: 'empty-document' | 'key' | 'value' | 'sequence-item' | 'text'
  line: YamlLineRecord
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
  /** It stands in quotes, which are a part of what is typed. */
  isQuotedKey?: boolean
  /** The quotes around a status code, as in the rest of the document. */
  codeQuote: string
  /** The quotes around its texts. */
  textQuote: '"' | "'"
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
  const { raw } = line
  const cursor = Math.min(column - 1, raw.length)
  const context: YamlCompletionContext = {
    kind: 'key',
    line,
    prefix: '',
    suffix: '',
    parentPath: [],
    containerSchemas: [],
    valueSchemas: [],
    existingKeys: new Set(),
    indent: line.isBlank ? cursor : line.contentIndent,
    inSequenceItem: false,
    inFlow: false,
    hasColonAfter: line.hasColon,
    codeQuote: /^ +(["']?)[1-5](?:\d\d|XX)\1:/m.exec(text)?.[1] ?? "'",
    textQuote: /: +"/.test(text) && !/: +'/.test(text) ? '"' : "'",
    cursorColumn: column,
  }
  const nothing: YamlCompletionContext = { ...context, kind: 'text' }
  if (text.trim() === '') {
    const containerSchemas = resolveSchemaVariants(schema, schema)
    return { ...context, kind: 'empty-document', containerSchemas, indent: 0 }
  }
  if (line.blockTextIndent !== undefined && context.indent > line.blockTextIndent) return nothing
  if (cursor > commentStart(raw)) return nothing

  const flow = flowPlace(model, { line: lineNumber, column })
  if (flow) {
    const { parentPath, key, prefix, existingKeys, hasColonAfter } = flow
    const isItem = typeof key === 'number'
    const containerSchemas = accepting(schemasAtPath(schema, parentPath), isItem ? 'array' : 'object')
    const typed = typedPart(raw, cursor - prefix.length, cursor)
    if (!typed) return nothing
    const inside = {
      ...context,
      ...typed,
      inFlow: true,
      parentPath,
      containerSchemas,
      existingKeys,
      hasColonAfter,
    }
    if (key !== undefined)
      return { ...inside, kind: 'value', valueSchemas: valueSchemasOf(text, inside, key, schema) }
    const words = keyWords(text, 'yaml', parentPath, containerSchemas, schema)
    return typed.quote ? nothing : { ...inside, containerSchemas: [...containerSchemas, ...words] }
  }

  if (model.continuesValue(line, context.indent) || standsAmongItems(model, line)) return nothing

  const parentPath = line.isBlank ? containerAt(model, lineNumber, context.indent) : line.parentPath
  const around = schemasAtPath(schema, parentPath)
  // An empty line in a list waits for the next item, dash included.
  const isNewItem = line.isBlank && accepting(around, 'object').length === 0
  const isItem = isNewItem || (line.isSequence && line.key === undefined)
  context.parentPath = parentPath
  context.containerSchemas = accepting(around, isItem ? 'array' : 'object')
  const contentStart = Math.min(cursor, line.contentIndent)

  if (isItem) {
    const typed = typedPart(raw, contentStart, cursor)
    if (!typed) return nothing
    const index = line.sequenceIndex ?? 0
    const valueSchemas = valueSchemasOf(text, { ...context, ...typed }, index, schema)
    const words = keyWords(text, 'yaml', [...parentPath, index], valueSchemas, schema)
    return {
      ...context,
      ...typed,
      kind: 'sequence-item',
      valueSchemas: [...valueSchemas, ...words],
      existingKeys: isNewItem ? new Set() : otherKeys(model, line.path, lineNumber),
      indent: isNewItem ? cursor + 2 : context.indent,
      inSequenceItem: !isNewItem,
    }
  }
  const colon = line.hasColon ? line.contentIndent + mappingColon(raw.slice(line.contentIndent)) : -1
  if (colon !== -1 && cursor > colon) {
    const blanks = /^\s*/.exec(raw.slice(colon + 1, cursor))![0].length
    const typed = typedPart(raw, colon + 1 + blanks, cursor)
    if (!typed) return nothing
    return {
      ...context,
      ...typed,
      kind: 'value',
      valueSchemas: valueSchemasOf(text, { ...context, ...typed }, line.key!, schema),
    }
  }
  const words = keyWords(text, 'yaml', parentPath, context.containerSchemas, schema)
  const wordBegin = Math.max(contentStart, wordStart(raw, cursor, documentWord))
  // Status codes stand in quotes, which people type first.
  const quote = words.length > 0 ? /["']$/.exec(raw.slice(contentStart, wordBegin))?.[0] : undefined
  const keyStart = quote ? wordBegin - 1 : wordBegin
  // A path in quotes, or a text that is no key.
  if (raw.slice(contentStart, keyStart).trim() !== '') return nothing
  const end = wordEnd(raw, cursor)
  const keyEnd = quote && raw[end] === quote ? end + 1 : end
  return {
    ...context,
    containerSchemas: [...context.containerSchemas, ...words],
    isQuotedKey: quote !== undefined,
    prefix: raw.slice(keyStart, cursor),
    suffix: raw.slice(cursor, colon === -1 ? keyEnd : colon),
    existingKeys: otherKeys(model, parentPath, lineNumber),
  }
}

function valueSchemasOf(
  text: string,
  { parentPath, containerSchemas, prefix, suffix }: YamlCompletionContext,
  key: string | number,
  schema: JsonObject,
): JsonObject[] {
  const words = valueWords(text, 'yaml', parentPath, key, prefix + suffix, schema)
  if (words) return [words]
  return typeof key === 'number'
    ? itemSchemas(containerSchemas, key, schema)
    : propertyValueSchemas(containerSchemas, key, schema)
}

/** Where the items of a list begin, deeper than the list's own key, a line without a dash belongs to nothing. */
function standsAmongItems(model: YamlLineModel, line: YamlLineRecord): boolean {
  if (line.isBlank || line.isSequence) return false
  const isInside = ({ isBlank, isSequence, indent }: YamlLineRecord) =>
    isBlank || indent > line.indent || (isSequence && indent === line.indent)
  let above = model.lineAt(line.line - 1)
  let hasItems = false
  while (above.line > 1 && isInside(above)) {
    hasItems ||= above.isSequence && above.indent === line.indent
    above = model.lineAt(above.line - 1)
  }
  return hasItems && above.indent < line.indent && !(above.isSequence && above.contentIndent === line.indent)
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
