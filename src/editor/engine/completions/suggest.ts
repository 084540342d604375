import { isRecord, type JsonObject } from '../../../base/record'
import { type EditorMode, notationOf } from '../editor-mode'
import { askAround, movedRange } from '../excerpt'
import { has, type JsonSchema } from '../schema/json-schema'
import { accepting } from '../schema/members'
import { TextLines } from '../text-lines'
import type { Position, TextRange } from '../text-range'
import { mayBeNew } from './document-words'
import { jsonCompletions } from './json-completions'
import { type JsonCompletionContext, jsonCompletionContext } from './json-context'
import { type CompletionProposal, isChoice, statedValue } from './proposal'
import { snippetCompletions } from './snippet-completions'
import { scriptWord, wordStart } from './word'
import { yamlCompletions } from './yaml-completions'
import { type YamlCompletionContext, yamlCompletionContext } from './yaml-context'
import { yamlScalar } from './yaml-text'

export interface SuggestRequest {
  text: string
  mode: EditorMode
  cursor: Position
  schema?: JsonSchema
  /** Offered in script mode. */
  snippets?: string[]
  /** The only snippet that fits shows as ghost text instead. */
  enableInlineSuggestions: boolean
  /** What one level of the document's indentation takes. */
  indentSize?: number
  /** Nobody asked or began to write a word: only a choice is worth opening a list. */
  onlyChoices?: boolean
}

/** All suggestions replace the same range. */
export interface SuggestionList {
  range: TextRange
  suggestions: CompletionProposal[]
  /** Further lines are indented already: the code editor must insert them exactly as written. */
  keepWhitespace: boolean
  /** A comma has to be put in here as well: the JSON entry before lacks it. */
  missingComma?: Position
  /** What is typed may well be a word of its own: Enter leaves it at that. */
  mayBeNew?: boolean
}

export interface InlineSuggestion {
  range: TextRange
  insertText: string
}

/** For the suggestion list; null when there is nothing to offer. */
export function suggest(request: SuggestRequest): SuggestionList | null {
  const list = askAround(request, listAt, ({ missingComma: comma, ...answer }, lines) => ({
    ...answer,
    range: movedRange(answer.range, lines),
    missingComma: comma && { ...comma, line: comma.line + lines },
  }))
  return list && list.suggestions.length > 0 ? list : null
}

function listAt(request: SuggestRequest): SuggestionList | null {
  const { text, mode, cursor, enableInlineSuggestions, indentSize, onlyChoices } = request
  const schema = rootOf(request)
  if (mode === 'javascript') {
    const { range, proposals } = snippetsAt(request)
    if (proposals.length === 1 && enableInlineSuggestions) return null
    return { range, suggestions: proposals, keepWhitespace: false }
  }
  if (notationOf(text, mode) === 'json') {
    const lines = new TextLines(text)
    const context = jsonCompletionContext(text, lines.offsetAt(cursor), schema)
    if (onlyChoices && !isJsonChoice(context)) return null
    const start = lines.positionAt(context.replaceStart)
    const end = lines.positionAt(context.replaceEnd)
    // The code editor takes a range on the cursor's line only; in an empty document it may be longer.
    const range = {
      line: cursor.line,
      column: start.line === cursor.line ? start.column : 1,
      endLine: cursor.line,
      endColumn: end.line === cursor.line ? end.column : cursor.column,
    }
    return {
      range,
      suggestions: jsonCompletions(text, context, schema),
      keepWhitespace: true,
      missingComma: context.missingComma === undefined ? undefined : lines.positionAt(context.missingComma),
      mayBeNew: context.kind !== 'property-key' && isFree(context.valueSchemas),
    }
  }
  const context = yamlCompletionContext(text, cursor, schema)
  if (onlyChoices && !isYamlChoice(context)) return null
  const suggestions = yamlCompletions(context, schema, indentSize).map((proposal) =>
    spaced(proposal, context),
  )
  return {
    range: yamlRange(context, cursor),
    suggestions,
    keepWhitespace: true,
    // An item may also begin with the key of an object.
    mayBeNew:
      isFree(context.valueSchemas) &&
      (context.kind !== 'sequence-item' || accepting(context.valueSchemas, 'object').length === 0),
  }
}

/** Whether the value is for the writer to say: what is offered then are examples. */
const isFree = (schemas: JsonObject[]): boolean =>
  schemas.some((schema) => has(schema, mayBeNew)) ||
  (schemas.length > 0 && !schemas.some((schema) => isChoice(schema) || has(schema, 'const')))

const isJsonChoice = ({ kind, valueSchemas, insideQuotes }: JsonCompletionContext): boolean =>
  kind === 'property-key' ? insideQuotes : valueSchemas.some(isChoice)

const isYamlChoice = (context: YamlCompletionContext): boolean => {
  if (context.kind === 'sequence-item') return context.inSequenceItem
  return context.kind === 'value' ? context.valueSchemas.some(isChoice) : context.isQuotedKey === true
}

/** The ghost text: in an empty JSON text a whole sample, else a value that the schema states, in scripts a snippet. */
export const suggestInline = (request: SuggestRequest): InlineSuggestion | null =>
  askAround(request, inlineAt, (answer, lines) => ({ ...answer, range: movedRange(answer.range, lines) }))

function inlineAt(request: SuggestRequest): InlineSuggestion | null {
  const { text, mode, cursor } = request
  if (mode === 'javascript') return inlineSnippet(request)
  const schema = rootOf(request)
  const lines = new TextLines(text)
  const offset = lines.offsetAt(cursor)
  const behind = /.*/.exec(text.slice(offset, offset + 1000))![0].trim()
  if (notationOf(text, mode) === 'json') {
    const context = jsonCompletionContext(text, offset, schema)
    if (text === '') {
      const [sample] = request.schema ? jsonCompletions(text, context, schema) : []
      return sample
        ? { insertText: sample.insertText, range: { line: 1, column: 1, endLine: 1, endColumn: 1 } }
        : null
    }
    const { kind, currentWord, valueSchemas, replaceStart } = context
    const isEmpty = currentWord === '' && replaceStart === offset && behind === ''
    return kind === 'property-value' && isEmpty ? statedInline(valueSchemas, JSON.stringify, cursor) : null
  }
  const context = yamlCompletionContext(text, cursor, schema)
  if (context.kind !== 'value' || context.quote || behind !== '') return null
  const suggestion = statedInline(context.valueSchemas, yamlScalar, cursor, context.prefix)
  return suggestion && spaced(suggestion, context)
}

function statedInline(
  schemas: JsonObject[],
  write: (value: unknown) => string,
  { line, column }: Position,
  typed = '',
): InlineSuggestion | null {
  const stated = schemas.some(isChoice)
    ? undefined
    : schemas.map(statedValue).find((value) => value !== undefined)
  if (stated === undefined || typeof stated === 'object') return null
  const insertText = write(stated)
  if (!insertText.startsWith(typed) || insertText === typed) return null
  return { insertText, range: { line, column: column - typed.length, endLine: line, endColumn: column } }
}

function inlineSnippet(request: SuggestRequest): InlineSuggestion | null {
  const { word, line, range, proposals } = snippetsAt(request)
  if (word === '') return null
  const pick =
    proposals.length === 1
      ? proposals[0]
      : proposals.find(({ insertText }) => !line.includes(insertText.split('\n', 1)[0]!.trim()))
  if (!pick) return null
  return pick.insertText.startsWith(word)
    ? { range: { ...range, column: range.endColumn }, insertText: pick.insertText.slice(word.length) }
    : { range, insertText: pick.insertText }
}

const rootOf = ({ schema }: SuggestRequest): JsonObject => (isRecord(schema) ? schema : {})

const yamlRange = ({ prefix, suffix }: YamlCompletionContext, { line, column }: Position): TextRange => ({
  line,
  column: column - prefix.length,
  endLine: line,
  endColumn: column + suffix.length,
})

/** Puts the space that YAML wants between a colon or a dash and what follows. */
function spaced<Suggestion extends { insertText: string }>(
  suggestion: Suggestion,
  { line, cursorColumn, prefix }: YamlCompletionContext,
): Suggestion {
  const before = line.raw.slice(0, cursorColumn - 1 - prefix.length)
  const needsSpace = before.endsWith(':') || before.trim() === '-'
  if (!needsSpace || /\s$/.test(before) || suggestion.insertText.startsWith('\n')) return suggestion
  return { ...suggestion, insertText: ` ${suggestion.insertText}` }
}

function snippetsAt({ text, cursor, snippets = [] }: SuggestRequest) {
  const line = text.split(/\r\n|\r|\n/, cursor.line)[cursor.line - 1] ?? ''
  const end = cursor.column - 1
  const start = wordStart(line, end, scriptWord)
  const word = line.slice(start, end)
  const range = { line: cursor.line, column: start + 1, endLine: cursor.line, endColumn: cursor.column }
  return { word, line, range, proposals: snippetCompletions(word, snippets) }
}
