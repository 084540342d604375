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

const blanks = /[ \t]+/y
const comment = /#.*/y
const marker = /(?:---|\.\.\.)(?=\s|$)|%.*/y
const dash = /[-?](?=\s|$)/y
const key =
  /(?:"(?:[^"\\]|\\.)*"|'(?:[^']|'')*'|[^\s:"'#&*!|>%@`,[\]{}](?:[^\s#]|[ \t]+(?![\s#]|:(?:\s|$))|#)*?)(?=\s*:(?:\s|$))/y
const flowKey =
  /(?:"(?:[^"\\]|\\.)*"(?=\s*:)|'(?:[^']|'')*'(?=\s*:)|[^\s"'#&*!,[\]{}][^,[\]{}]*?(?=\s*:(?:\s|$)))/y
const colon = /:(?=\s|$)/y
const bracket = /[[\]{},]/y
const blockHeader = /[|>][-+\d]*(?=\s*(?:\s#.*)?$)/y
const tag = /!\S*/y
const anchor = /[&*][^\s,[\]{}]+/y
const doubleQuoted = /"(?:[^"\\]|\\.)*(?:"|$)/y
const singleQuoted = /'(?:[^']|'')*(?:'|$)/y
const plain = /(?:[^\s]|[ \t]+(?![\s#]|$))+/y
const flowPlain = /(?:[^\s,[\]{}]|[ \t]+(?![\s#,[\]{}]|$))+/y

export function yamlTokens(line: string, before: YamlState): { tokens: Token[]; after: YamlState } {
  const tokens: Token[] = []
  const state = { ...before }
  let at = 0
  const take = (pattern: RegExp): string | undefined => {
    pattern.lastIndex = at
    const text = pattern.exec(line)?.[0]
    if (text) at += text.length
    return text
  }
  const add = (scopes: string, text: string | undefined) => {
    if (text) tokens.push({ startIndex: at - text.length, scopes })
    return text
  }

  if (state.block !== undefined) {
    const indent = line.search(/\S/)
    if (indent < 0 || indent > state.block)
      return { tokens: [{ startIndex: 0, scopes: 'string' }], after: before }
    state.block = undefined
  }
  if (state.quote) {
    const rest = take(state.quote === '"' ? /(?:[^"\\]|\\.)*"?/y : /(?:[^']|'')*'?/y)
    add('string', rest)
    if (!rest?.endsWith(state.quote)) return { tokens, after: before }
    state.quote = undefined
  }

  /** Column of the innermost key or dash of this line. */
  let column = -1
  let hasKey = false
  while (at < line.length) {
    if (add('', take(blanks))) continue
    const start = at
    if (start === 0 && add('operators', take(marker))) continue
    if (add('comment', take(comment))) continue
    if (state.flow > 0) {
      if (add('key', take(flowKey))) continue
    } else if (!hasKey) {
      const isDash = add('operators', take(dash))
      hasKey = !isDash && !!add('key', take(key))
      if (isDash || hasKey) {
        column = start
        continue
      }
    }
    if (add('operators', take(colon))) continue
    const open = take(bracket)
    if (open) {
      add('delimiter', open)
      state.flow = Math.max(0, state.flow + (/[[{]/.test(open) ? 1 : open === ',' ? 0 : -1))
      continue
    }
    if (state.flow === 0 && add('operators', take(blockHeader))) {
      state.block = column
      continue
    }
    if (add('tag', take(tag)) || add('namespace', take(anchor))) continue
    const quoted = take(doubleQuoted) ?? take(singleQuoted)
    if (quoted) {
      add('string', quoted)
      const quote = quoted[0] as '"' | "'"
      if (quoted.length === 1 || !quoted.endsWith(quote)) state.quote = quote
      continue
    }
    const value = take(state.flow > 0 ? flowPlain : plain)
    if (value) add(valueClass(value), value)
    else at++
  }
  return { tokens, after: state }
}
