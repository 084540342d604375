import { isRecord, type JsonObject } from '../../../base/record'
import { type EditorMode, notationOf } from '../editor-mode'
import { has, type JsonSchema, listOf } from '../schema/json-schema'
import { inferSchemaTypes } from '../schema/kinds'
import { TextLines } from '../text-lines'
import type { Position, TextRange } from '../text-range'
import { jsonCompletions } from './json-completions'
import { type JsonCompletionContext, jsonCompletionContext } from './json-context'
import type { CompletionProposal } from './proposal'
import { snippetCompletions } from './snippet-completions'
import { scriptWord, wordStart } from './word'
import { yamlCompletions } from './yaml-completions'
import { type YamlCompletionContext, yamlCompletionContext } from './yaml-context'

export interface SuggestRequest {
  text: string
  mode: EditorMode
  cursor: Position
  schema?: JsonSchema
  /** Offered in script mode. */
  snippets?: string[]
  /** The editor's two switches: what one offers, the other leaves out. */
  enableCompletion: boolean
  enableInlineSuggestions: boolean
}

/** All suggestions replace the same range. */
export interface SuggestionList {
  range: TextRange
  suggestions: CompletionProposal[]
  /** Further lines are indented already: the code editor must insert them exactly as written. */
  keepWhitespace: boolean
  /** A comma has to be put in here as well: the JSON entry before lacks it. */
  missingComma?: Position
}

export interface InlineSuggestion {
  range: TextRange
  insertText: string
  missingComma?: Position
}

/** For the suggestion list; null when there is nothing to offer. */
export function suggest(request: SuggestRequest): SuggestionList | null {
  const list = listAt(request)
  return list && list.suggestions.length > 0 ? list : null
}

function listAt(request: SuggestRequest): SuggestionList | null {
  const { text, mode, cursor, enableInlineSuggestions } = request
  const schema = rootOf(request)
  if (mode === 'javascript') {
    const { range, proposals } = snippetsAt(request)
    // The only one shows as ghost text.
    if (proposals.length === 1 && enableInlineSuggestions) return null
    return { range, suggestions: proposals, keepWhitespace: false }
  }
  if (notationOf(text, mode) === 'json') {
    const lines = new TextLines(text)
    const context = jsonCompletionContext(text, lines.offsetAt(cursor), schema)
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
      missingComma: commaPosition(lines, context),
    }
  }
  const context = yamlCompletionContext(text, cursor, schema)
  if (!prefersSuggestionList(context, enableInlineSuggestions)) return null
  const suggestions = yamlCompletions(context, schema).map((proposal) => spaced(proposal, context))
  return { range: yamlRange(context, cursor), suggestions, keepWhitespace: true }
}

/** The ghost text. */
export function suggestInline(request: SuggestRequest): InlineSuggestion | null {
  const suggestion = inlineAt(request)
  return suggestion?.insertText ? suggestion : null
}

function inlineAt(request: SuggestRequest): InlineSuggestion | null {
  const { text, mode, cursor } = request
  if (mode === 'javascript') return inlineSnippet(request)
  return notationOf(text, mode) === 'json'
    ? inlineJson(text, cursor, rootOf(request))
    : inlineYaml(text, cursor, rootOf(request))
}

function inlineJson(text: string, cursor: Position, schema: JsonObject): InlineSuggestion | null {
  const lines = new TextLines(text)
  const offset = lines.offsetAt(cursor)
  const context = jsonCompletionContext(text, offset, schema)
  const proposals = jsonCompletions(text, context, schema)
  const start = Math.min(context.replaceStart, offset)
  const end = Math.max(context.replaceEnd, offset)
  const typed = context.insideQuotes ? `"${context.currentWord}` : context.currentWord
  const pick =
    context.kind === 'empty-document'
      ? proposals[0]
      : inOrder(proposals)
          .filter(({ insertText }) => !insertText.startsWith('\n'))
          .find(({ filterText }) => filterText.startsWith(typed))
  if (!pick?.insertText.startsWith(typed) || !pick.insertText.startsWith(text.slice(start, offset)))
    return null
  const from = lines.positionAt(start)
  const to = lines.positionAt(end)
  return {
    range: { ...from, endLine: to.line, endColumn: to.column },
    insertText: pick.insertText,
    missingComma: commaPosition(lines, context),
  }
}

const commaPosition = (lines: TextLines, { missingComma }: JsonCompletionContext): Position | undefined =>
  missingComma === undefined ? undefined : lines.positionAt(missingComma)

function inlineYaml(text: string, cursor: Position, schema: JsonObject): InlineSuggestion | null {
  const context = yamlCompletionContext(text, cursor, schema)
  const { kind, prefix, line } = context
  const fits = kind === 'value' ? !prefersSuggestionList(context) : kind === 'key' && prefix !== ''
  if (!fits || line.raw.slice(cursor.column - 1).trim() !== '') return null
  const pick = inOrder(yamlCompletions(context, schema)).find(
    ({ insertText, filterText }) =>
      insertText !== '' && filterText.toLowerCase().startsWith(prefix.toLowerCase()),
  )
  return pick ? { range: yamlRange(context, cursor), insertText: spaced(pick, context).insertText } : null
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

/**
 * What to open once the cursor rests: the suggestion list; the ghost text (and close the list);
 * 'nothing' closes the list, 'leave' touches neither.
 */
export function suggestAutomatically(request: SuggestRequest): 'list' | 'inline' | 'nothing' | 'leave' {
  const { text, mode, cursor, enableCompletion, enableInlineSuggestions } = request
  if (mode === 'javascript') return 'leave'
  if (notationOf(text, mode) === 'json') {
    const line = lineText(text, cursor.line)
    return enableCompletion && line.trim() === '' ? 'list' : 'leave'
  }
  const schema = rootOf(request)
  const context = yamlCompletionContext(text, cursor, schema)
  if (enableCompletion && prefersSuggestionList(context, enableInlineSuggestions)) {
    const proposals = yamlCompletions(context, schema)
    const isComplete =
      context.kind === 'value' && proposals.some(({ insertText }) => insertText === context.prefix)
    if (proposals.length > 0 && !isComplete) return 'list'
  }
  return enableInlineSuggestions ? 'inline' : 'nothing'
}

const rootOf = ({ schema }: SuggestRequest): JsonObject => (isRecord(schema) ? schema : {})

const inOrder = (proposals: CompletionProposal[]) =>
  proposals.toSorted((a, b) => a.sortText.localeCompare(b.sortText))

/** A choice is best seen as a list; a single likely value as ghost text. */
function prefersSuggestionList(
  { kind, valueSchemas, inFlow }: YamlCompletionContext,
  inline?: boolean,
): boolean {
  return (
    inline === false ||
    // Ghost text needs the end of the line for itself.
    inFlow ||
    kind !== 'value' ||
    valueSchemas.some(
      (schema) =>
        has(schema, 'enum') ||
        inferSchemaTypes(schema).includes('boolean') ||
        listOf(schema.examples).length > 1,
    )
  )
}

/** From the start of what was typed; a key that already has its colon is replaced whole. */
function yamlRange(
  { kind, prefix, line, hasColonAfter }: YamlCompletionContext,
  cursor: Position,
): TextRange {
  const column = Math.max(1, cursor.column - prefix.length)
  const colon = kind === 'key' && hasColonAfter ? line.raw.indexOf(':', cursor.column - 1) : -1
  return {
    line: cursor.line,
    column,
    endLine: cursor.line,
    endColumn: colon === -1 ? cursor.column : colon + 1,
  }
}

/** Puts the space that YAML wants between a colon or a dash and what follows. */
function spaced(proposal: CompletionProposal, { line, cursorColumn, prefix }: YamlCompletionContext) {
  const before = line.raw.slice(0, cursorColumn - 1 - prefix.length)
  const needsSpace = before.endsWith(':') || before.trim() === '-'
  if (!needsSpace || /\s$/.test(before) || proposal.insertText.startsWith('\n')) return proposal
  return { ...proposal, insertText: ` ${proposal.insertText}` }
}

const lineText = (text: string, line: number): string => text.split(/\r\n|\r|\n/, line)[line - 1] ?? ''

function snippetsAt({ text, cursor, snippets = [] }: SuggestRequest) {
  const line = lineText(text, cursor.line)
  const end = cursor.column - 1
  const start = wordStart(line, end, scriptWord)
  const word = line.slice(start, end)
  const range = { line: cursor.line, column: start + 1, endLine: cursor.line, endColumn: cursor.column }
  return { word, line, range, proposals: snippetCompletions(word, snippets) }
}
