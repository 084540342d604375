import { opensFlow } from './flow-signs'

// How one line of YAML is taken apart without parsing the document. Good enough for a text that is half typed.

const isBlank = (char: string | undefined) => char === ' ' || char === '\t'

/** Line feeds only, so that a line's number is its position. */
export const yamlLines = (text: string): string[] => text.split(/\r\n|\r|\n/)

/** Leading spaces and tabs. */
export function indentationOf(line: string): number {
  let count = 0
  while (isBlank(line[count])) count++
  return count
}

/** The offset just after the quoted run that opens at `start`; the end of the text when it never closes. */
export function quotedRunEnd(text: string, start: number): number {
  const quote = text[start]
  for (let index = start + 1; index < text.length; index++) {
    if (quote === '"' && text[index] === '\\') index++
    else if (text[index] === quote) return index + 1
  }
  return text.length
}

/** Where the comment starts; the line's end without one. */
export function commentStart(line: string): number {
  if (!line.includes('#')) return line.length
  for (let index = 0; index < line.length; index++) {
    const char = line[index]
    // An apostrophe within a word opens nothing.
    if ((char === '"' || char === "'") && !/\w/.test(line[index - 1] ?? ''))
      index = quotedRunEnd(line, index) - 1
    else if (char === '#' && (index === 0 || /\s/.test(line[index - 1]!))) return index
  }
  return line.length
}

/** The line without its comment and without blanks at its end. */
export const withoutComment = (line: string): string => line.slice(0, commentStart(line)).trimEnd()

/** The offset of the colon between key and value, or -1. */
export function mappingColon(text: string): number {
  const start = text[0] === '"' || text[0] === "'" ? quotedRunEnd(text, 0) : 0
  for (let index = text.indexOf(':', start); index !== -1; index = text.indexOf(':', index + 1)) {
    if (index === text.length - 1 || isBlank(text[index + 1])) return index
  }
  return -1
}

export function unquotedKey(text: string): string {
  const key = text.trim()
  const quoted = key.length >= 2 && (key[0] === '"' || key[0] === "'") && key.at(-1) === key[0]
  return quoted ? key.slice(1, -1) : key
}

/** "|" or ">" with chomping and indentation signs, after an anchor or a tag perhaps. */
export const isBlockScalarHeader = (value: string): boolean =>
  /^(?:[&!]\S*\s+)*[|>](?:[+-]?\d?|\d[+-])$/.test(value.trim())

export type Quote = '"' | "'"

const upToQuote: Record<Quote, RegExp> = {
  '"': /^[^"\\]*(?:\\(?:.|$)[^"\\]*)*"/,
  "'": /^[^']*(?:''[^']*)*'(?!')/,
}

/** Whether a text that began above ends in the line. */
export const closesQuote = (line: string, quote: Quote): boolean => upToQuote[quote].test(line)

/** The quote whose text goes on below, after an anchor or a tag perhaps. */
export function openQuoteOf(value: string): Quote | undefined {
  const [, quote, text] = /^(?:[&!]\S*\s+)*(["'])(.*)$/.exec(value) ?? []
  return quote && !closesQuote(text!, quote as Quote) ? (quote as Quote) : undefined
}

/** Whether the value goes on below: it is nothing yet, an anchor or a tag, or the header of a block text. */
export const opensBlock = (value = ''): boolean =>
  /^(?:[&!]\S*\s*)*$/.test(value) || isBlockScalarHeader(value)

export interface YamlLine {
  /** Without comment, trimmed. */
  text: string
  isSequence: boolean
  /** Where the content starts, behind the dash of a list entry. */
  contentIndent: number
  content: string
  key?: string
  value?: string
  hasColon: boolean
}

export function analyzeYamlLine(line: string): YamlLine {
  const indent = indentationOf(line)
  const text = withoutComment(line).slice(indent)
  let content = text
  let contentIndent = indent
  const isSequence = content === '-' || (content[0] === '-' && isBlank(content[1]))
  if (isSequence) {
    const blanks = indentationOf(content.slice(1))
    content = content.slice(1 + blanks)
    contentIndent = content === '' ? indent + 2 : indent + 1 + blanks
  }
  const colon = opensFlow(content) ? -1 : mappingColon(content)
  const hasColon = colon !== -1
  return {
    text,
    isSequence,
    contentIndent,
    content,
    key: hasColon ? unquotedKey(content.slice(0, colon)) : undefined,
    value: (hasColon && content.slice(colon + 1).trim()) || undefined,
    hasColon,
  }
}
