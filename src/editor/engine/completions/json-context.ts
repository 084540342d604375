/*
 * Finds out what a completion at an offset of a JSON text is about: a key, a value, an item, a
 * blank document or nothing. The node at the cursor settles which range a proposal replaces, and
 * the parser's location gives the path by which schemas are looked up. Words taken from the
 * document join the schemas of a key, but stand in for those of a value. Contexts other than
 * 'none' are kept in a list that all calls share, so callers must not change what they receive.
 */
import { getLocation, type Node } from 'jsonc-parser'
import type { JsonObject } from '../../../base/record'
import type { DocumentPath } from '../document-path'
import { JsonDocumentModel, objectKeys } from '../json-document-model'
import { accepting, itemSchemas, propertyValueSchemas, schemasAtPath } from '../schema/members'
import { resolveSchemaVariants } from '../schema/resolve'
import { keyWords, valueWords } from './document-words'
import { documentWord, wordStart } from './word'

export interface JsonCompletionContext {
  kind: 'empty-document' | 'property-key' | 'property-value' | 'array-item' | 'none'
  containerPath: DocumentPath
  /**
   * The container's path plus one last step, a key or an item's position.
   */
  valuePath: DocumentPath
  containerSchemas: JsonObject[]
  valueSchemas: JsonObject[]
  /**
   * Where a key is completed, the one under the cursor is left out, so that it can be proposed
   * again.
   */
  existingKeys: string[]
  /**
   * The whole word without its quotes, including what stands behind the cursor.
   */
  currentWord: string
  /** Offsets of what a proposal replaces. */
  replaceStart: number
  replaceEnd: number
  insideQuotes: boolean
  hasColonAfter: boolean
  /** A comma, a closing bracket or the end follows. */
  hasTerminatorAfter: boolean
  /** Where the member or item before lacks its comma. */
  missingComma?: number
}

const noContext: JsonCompletionContext = {
  kind: 'none',
  containerPath: [],
  valuePath: [],
  containerSchemas: [],
  valueSchemas: [],
  existingKeys: [],
  currentWord: '',
  replaceStart: 0,
  replaceEnd: 0,
  insideQuotes: false,
  hasColonAfter: false,
  hasTerminatorAfter: true,
}

interface CachedContext {
  text: string
  offset: number
  schema: JsonObject
  context: JsonCompletionContext
}

/** One keystroke asks up to three times: for the list, the ghost text and what to open. */
const recent: CachedContext[] = []
const maxRecent = 8

export function jsonCompletionContext(
  text: string,
  offset: number,
  schema: JsonObject,
): JsonCompletionContext {
  // The schema is compared by identity, so an equal copy is not found; the long text is compared
  // last, once the cheap tests have passed.
  const known = recent.find((each) => each.offset === offset && each.schema === schema && each.text === text)
  if (known) return known.context
  const context = findContext(text, offset, schema)
  if (context.kind !== 'none') {
    recent.push({ text, offset, schema, context })
    // The oldest entry leaves, however often it was found: a hit doesn't move it back.
    if (recent.length > maxRecent) recent.shift()
  }
  return context
}

function findContext(text: string, offset: number, schema: JsonObject): JsonCompletionContext {
  if (text.trim() === '') {
    const valueSchemas = resolveSchemaVariants(schema, schema)
    // The range covers the whole text, so blanks and empty lines give way to the sample.
    return { ...noContext, kind: 'empty-document', replaceEnd: text.length, valueSchemas }
  }
  const document = JsonDocumentModel.of(text)
  if (!document.root) return noContext

  const node = outside(document.findNodeAtOffset(offset), offset)
  const isCollection = node?.type === 'object' || node?.type === 'array'
  // On its outer edges the cursor is not inside a collection: `{}` at 0 ends at 2, and only offset
  // 1 lies within.
  if (isCollection && (offset === node.offset || offset === node.offset + node.length)) return noContext
  const isWord = node !== undefined && ['string', 'number', 'boolean', 'null'].includes(node.type)
  const word = isWord ? wordOfNode(text, node) : wordAround(text, offset)
  // The pattern matches an empty string at the end of the text, which counts as a terminator
  // below.
  const next = /\S|$/.exec(text.slice(word.replaceEnd))![0]
  const after = { hasColonAfter: next === ':', hasTerminatorAfter: [',', '}', ']', ''].includes(next) }

  // When the node is the object itself, the cursor is in none of its members, so a new key is
  // meant.
  const isBetweenMembers = node?.type === 'object'
  // Behind `{"a": 1 ` the location at the cursor would still be the value of "a"; right behind the
  // brace the path is sure to end in a key of this object.
  const location = getLocation(text, isBetweenMembers ? node.offset + 1 : offset)
  const path = location.path as DocumentPath
  if (
    location.isAtPropertyKey ||
    (isWord && isKey(node)) ||
    (!isWord && after.hasColonAfter) ||
    isBetweenMembers
  ) {
    const containerPath = path.slice(0, -1)
    const container = document.findNode(containerPath)
    // A missing container is let through, since a half typed text may not have that node yet.
    if (container && container.type !== 'object') return noContext
    const declared = accepting(schemasAtPath(schema, containerPath), 'object')
    return {
      ...word,
      ...after,
      missingComma: missingComma(text, word.replaceStart),
      kind: 'property-key',
      containerPath,
      valuePath: path,
      containerSchemas: [...declared, ...keyWords(text, 'json', containerPath, declared, schema)],
      valueSchemas: [],
      existingKeys: objectKeys(container).filter((key) => key !== word.currentWord),
    }
  }

  const step = path.at(-1)
  // An empty path means the root value itself, which has no container to take proposals from.
  if (step === undefined) return noContext
  const containerPath = path.slice(0, -1)
  const containerSchemas = schemasAtPath(schema, containerPath)
  // For a list item the current word is passed on so that it isn't ruled out as already listed.
  const words = valueWords(text, 'json', containerPath, step, word.currentWord, schema)
  return {
    ...word,
    ...after,
    missingComma: typeof step === 'number' ? missingComma(text, word.replaceStart) : undefined,
    kind: typeof step === 'number' ? 'array-item' : 'property-value',
    containerPath,
    valuePath: path,
    containerSchemas,
    valueSchemas: words
      ? [words]
      : typeof step === 'number'
        ? itemSchemas(accepting(containerSchemas, 'array'), step, schema)
        : propertyValueSchemas(accepting(containerSchemas, 'object'), step, schema),
    existingKeys: objectKeys(document.findNode(containerPath)),
  }
}

function missingComma(text: string, entryStart: number): number | undefined {
  // In `{"a": 1 "b"` the entry "b" starts at 8 and the text before it ends at 7, where the comma
  // belongs. Behind an opening bracket or a comma nothing is missing.
  const before = text.slice(0, entryStart).trimEnd()
  return /[{[,]$/.test(before) ? undefined : before.length
}

/**
 * A property node holds its key first and its value second, and both may be strings.
 */
const isKey = (node: Node) => node.parent?.type === 'property' && node.parent.children![0] === node

/** Before a text's opening quote the cursor is not in the text yet, but in what holds it. */
const outside = (node: Node | undefined, offset: number): Node | undefined =>
  node?.type === 'string' && node.offset === offset ? (isKey(node) ? node.parent?.parent : node.parent) : node

type Word = Pick<JsonCompletionContext, 'currentWord' | 'replaceStart' | 'replaceEnd' | 'insideQuotes'>

function wordOfNode(text: string, { type, offset, length }: Node): Word {
  const source = text.slice(offset, offset + length)
  const insideQuotes = type === 'string'
  // The quotes are taken off one by one, because a half typed text may lack its closing one.
  const currentWord = insideQuotes ? source.replace(/^"|"$/g, '') : source
  return { currentWord, replaceStart: offset, replaceEnd: offset + length, insideQuotes }
}

/**
 * Serves where no literal node is under the cursor, and takes the word on both sides of it.
 */
function wordAround(text: string, offset: number): Word {
  const start = wordStart(text, offset, documentWord)
  let end = offset
  while (end < text.length && documentWord.test(text[end]!)) end++
  const currentWord = text.slice(start, end)
  // Quotes around the word belong to the replaced range, since proposals bring their own. With
  // `"ab"` at 0 and the cursor in the word, 0 to 4 is replaced, while the word stays `ab`.
  const insideQuotes = text[start - 1] === '"'
  return {
    currentWord,
    replaceStart: insideQuotes ? start - 1 : start,
    replaceEnd: insideQuotes && text[end] === '"' ? end + 1 : end,
    insideQuotes,
  }
}
