import { type Token, valueClass } from './line-tokens'

/** What a line inherits from the lines above it. */
export interface YamlState {
  /** In a block text: its lines are indented deeper than this. */
  block?: number
  /** In a quoted text that goes on over lines. */
  quote?: '"' | "'"
  /** Open [ and {. */
  flow: number
}

// No pattern may repeat a choice: a line of 20,000 characters would exhaust the stack.
const blanks = /[ \t]+/y
const comment = /#.*/y
const marker = /(?:---|\.\.\.)(?=\s|$)|%.*/y
const dash = /[-?](?=\s|$)/y
const colon = /:(?=\s|$)/y
const bracket = /[[\]{},]/y
const blockHeader = /[|>][-+\d]*(?=\s*(?:\s#.*)?$)/y
const tag = /!\S*/y
const anchor = /[&*][^\s,[\]{}]+/y
const quoted = /"[^"\\]*(?:\\.[^"\\]*)*(?:"|\\?$)|'[^']*(?:''[^']*)*(?:'|$)/y
const quoteEnd = { '"': /[^"\\]*(?:\\.[^"\\]*)*(?:"|\\?$)/y, "'": /[^']*(?:''[^']*)*(?:'|$)/y }
const keyFollows = /[ \t]*:(?=\s|$)/y
/** Where an unquoted text ends: as a key, as a value, and inside brackets. */
const ends = { key: /:(?=\s|$)|\s#/g, value: /\s#/g, flow: /[,[\]{}]|:(?=\s|$)|\s#/g }

export function yamlTokens(line: string, before: YamlState): { tokens: Token[]; after: YamlState } {
  if (before.block !== undefined) {
    const indent = line.search(/\S/)
    if (indent < 0 || indent > before.block)
      return { tokens: [{ startIndex: 0, scopes: 'string' }], after: before }
  }
  const tokens: Token[] = []
  const state: YamlState = { flow: before.flow }
  let at = 0
  const add = (scopes: string, length: number) => {
    if (length > 0) tokens.push({ startIndex: at, scopes })
    at += length
    return length > 0
  }
  const match = (pattern: RegExp) => {
    pattern.lastIndex = at
    return pattern.exec(line)?.[0] ?? ''
  }
  const take = (scopes: string, pattern: RegExp) => add(scopes, match(pattern).length)

  if (before.quote) {
    const rest = match(quoteEnd[before.quote])
    add('string', rest.length)
    if (!rest.endsWith(before.quote)) return { tokens, after: before }
  }

  /** Column of the innermost key or dash of this line. */
  let column = -1
  let hasKey = false
  while (at < line.length) {
    const start = at
    if (take('', blanks) || take('comment', comment)) continue
    if (start === 0 && take('operators', marker)) continue
    if (take('operators', colon) || take('tag', tag) || take('namespace', anchor)) continue
    if (state.flow === 0) {
      if (!hasKey && take('operators', dash)) {
        column = start
        continue
      }
      if (take('operators', blockHeader)) {
        state.block = column
        continue
      }
    }
    const open = match(bracket)
    if (add('delimiter', open.length)) {
      if (/[[{]/.test(open)) state.flow++
      else if (open !== ',' && state.flow > 0) state.flow--
      continue
    }

    const inQuotes = match(quoted)
    const text = inQuotes || plainText(line, at, state.flow > 0 ? ends.flow : hasKey ? ends.value : ends.key)
    at += text.length
    const isKey = (state.flow > 0 || !hasKey) && match(keyFollows) !== ''
    at = start
    if (isKey && state.flow === 0) {
      hasKey = true
      column = start
    }
    add(isKey ? 'key' : inQuotes ? 'string' : valueClass(text), Math.max(1, text.length))
    const quote = inQuotes[0] as '"' | "'" | undefined
    if (quote && (inQuotes.length === 1 || !inQuotes.endsWith(quote))) state.quote = quote
  }
  return { tokens, after: state }
}

function plainText(line: string, start: number, end: RegExp): string {
  end.lastIndex = start
  return line.slice(start, end.exec(line)?.index).trimEnd()
}
