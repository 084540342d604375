/*
 * Turns the errors of the JSON and YAML parsers into a plain message and an offset into the text.
 * For JSON the text is visited again with a tolerant parser to find the earliest error. For YAML
 * the parser's reason is first matched against known wordings, and then the line around the offset
 * decides. Merge markers are looked for separately, whatever a parser said.
 */
import { type ParseErrorCode, printParseErrorCode, visit } from 'jsonc-parser'
import { lineStartAt } from '../text-lines'
import { indentationOf, mappingColon, withoutComment } from '../yaml/line-rules'
import type { YamlError } from '../yaml/yaml-error'

/** Where a text stops making sense, and why, in words that need no knowledge of the grammar. */
export interface SyntaxFault {
  message: string
  offset: number
}

/**
 * Keyed by the names that printParseErrorCode gives; a name without an entry falls back to the
 * strict parser's own message.
 */
const jsonMessages: Record<string, string> = {
  InvalidSymbol: 'JSON does not know this word. A text needs double quotes.',
  InvalidNumberFormat: 'This number is not written as JSON asks for.',
  PropertyNameExpected: 'A property name in double quotes is expected here.',
  ValueExpected: 'A value is expected here.',
  ColonExpected: 'A colon is missing after the property name.',
  CommaExpected: 'A comma is missing before this.',
  CloseBraceExpected: 'A closing "}" is missing.',
  CloseBracketExpected: 'A closing "]" is missing.',
  EndOfFileExpected: 'Nothing may follow the end of the JSON document.',
  InvalidCommentToken: 'JSON does not allow comments.',
  UnexpectedEndOfComment: 'JSON does not allow comments.',
  UnexpectedEndOfString: 'The closing double quote is missing.',
  UnexpectedEndOfNumber: 'This number is not complete.',
  InvalidUnicode: 'After "\\u" four hexadecimal digits are expected.',
  InvalidEscapeCharacter: 'JSON does not know this escape. Write a backslash as "\\\\".',
  InvalidCharacter: 'This character must be escaped in a JSON text.',
}

/** For a text that the strict JSON parser has refused with `message`. */
export function explainJsonError(text: string, message: string): SyntaxFault {
  let first: { code: ParseErrorCode; offset: number } | undefined
  const onError = (code: ParseErrorCode, offset: number) => {
    // The smallest offset wins, whatever the order of the reports; at equal offsets the first
    // report stays.
    if (!first || offset < first.offset) first = { code, offset }
  }
  try {
    visit(text, { onError }, { disallowComments: true })
  } catch {
    // Nested too deeply for it.
  }
  // Without any reported error there is no position, so the strict parser's message stands at the
  // start of the text.
  if (!first) return { message, offset: 0 }
  const { code, offset } = first
  const name = printParseErrorCode(code)
  const char = text.charAt(offset)
  // Has to come before the table, which would only speak of an expected name or value. In `[1,]`
  // the error is at offset 3, the character there is "]" and the text before it ends with a comma.
  if ((char === '}' || char === ']') && text.slice(0, offset).trimEnd().endsWith(',')) {
    return { message: `JSON does not allow a comma before "${char}".`, offset }
  }
  // In `[1}` the parser misses a comma before "}", but the real trouble is the wrong kind of
  // bracket.
  if ((char === '}' || char === ']') && name === 'CommaExpected') {
    return { message: `The bracket that is open here does not end with "${char}".`, offset }
  }
  return { message: jsonMessages[name] ?? message, offset }
}

/** What git leaves where two changes meet. Such lines may also stand in a text: it counts only where something is wrong. */
export function explainMergeMarkers(text: string): SyntaxFault | undefined {
  const offset = text.search(/^<{7} /m)
  // All three kinds of marker must be there, since a row of seven equals signs alone may be
  // ordinary text.
  if (offset === -1 || !/^={7}\r?$/m.test(text) || !/^>{7} /m.test(text)) return undefined
  const message =
    'Git has left two versions of these lines. Keep one of them, and remove the lines that begin with <<<<<<<, ======= and >>>>>>>.'
  return { message, offset }
}

/**
 * Tried from top to bottom against the start or end of the parser's reason; the first match wins,
 * and $1 takes what its group caught.
 */
const yamlMessages: [reason: RegExp, message: string][] = [
  [/^tab characters/, 'Indent with spaces: YAML does not allow a tab here.'],
  [/^duplicated mapping key (.*)/, 'The key $1 stands here twice. Remove or rename one of them.'],
  [/^a whitespace character is expected/, 'A space is missing after the colon.'],
  [/within a (?:single|double) quoted scalar$/, 'The closing quote is missing.'],
  [
    /^deficient indentation/,
    'The closing quote is missing, or the further lines of this text are not indented.',
  ],
  [/^unexpected end of the stream within a flow/, 'The closing bracket is missing.'],
  [/^missed comma/, 'A comma or a closing bracket is missing before this.'],
  [/^expected the node content/, 'A value is expected here.'],
  [
    /^unknown escape sequence/,
    'Double quotes know no such escape. Write a backslash as "\\\\", or use single quotes.',
  ],
  [/^unidentified alias "(.*)"/, 'No anchor "&$1" stands above this alias.'],
  [
    /^expected a single document/,
    'Only one document may stand in the text: remove this "---" and what follows.',
  ],
  [/^nesting exceeded maxDepth \((.*)\)/, 'The document is nested deeper than $1 levels.'],
]

const misplaced = [
  'bad indentation of a mapping entry',
  'bad indentation of a sequence entry',
  'end of the stream or a document separator is expected',
]
const noKey = [
  'can not read a block mapping entry; a multiline key may not be an implicit key',
  "expected ':' after a mapping key",
]

export function explainYamlError({ reason, offset }: YamlError, text: string): SyntaxFault {
  for (const [pattern, message] of yamlMessages) {
    const match = pattern.exec(reason)
    if (match) return { message: message.replace('$1', match[1] ?? ''), offset }
  }
  const lineStart = lineStartAt(text, offset)
  // Measured only up to the offset, so contentStart never lies behind it, and `before` is empty
  // when the fault is at the line's first character.
  const contentStart = lineStart + indentationOf(text.slice(lineStart, offset))
  const before = text.slice(contentStart, offset)
  const rest = /^.*/.exec(text.slice(offset))![0].trim()
  if (noKey.includes(reason)) {
    // Both halves together give the line without its indentation, and the comment is dropped so
    // that only the would-be key is quoted.
    const key = shortened(withoutComment(before + rest))
    return { message: `This line needs a colon and a space after its key: "${key}".`, offset }
  }
  // Reasons known to neither list are passed on as a sentence; from here on something stands where
  // it does not fit.
  if (!misplaced.includes(reason)) {
    return { message: `${reason[0]!.toUpperCase()}${reason.slice(1)}.`, offset }
  }
  // With the fault at the colon of `b: 1`, `before` is "b" and holds no colon of its own, so the
  // line's indentation is to blame and the offset moves back to "b". In `a: b: c`, at the second
  // colon, `before` already has one, so the value needs quotes instead.
  const isKeyLine = rest.startsWith(':') && mappingColon(before) === -1
  if (before === '' || isKeyLine) {
    const message = 'This line is not indented like the lines that it belongs to.'
    return { message, offset: contentStart }
  }
  return { message: explainRest(rest), offset }
}

/** For what stands behind a complete value. */
function explainRest(rest: string): string {
  if (rest.startsWith(':')) return 'A text that holds a colon and a space needs quotes.'
  if (/^-\s/.test(rest)) return 'A list starts on the line below its key.'
  if (/^[@`%&*!|>]/.test(rest)) return `A text that starts with "${rest[0]}" needs quotes.`
  return `"${shortened(rest)}" does not belong to the value before it. A text with quotes inside needs quotes around it.`
}

/**
 * Up to 40 characters stay as they are; a longer text keeps 39 and gets an ellipsis, so it is
 * never longer than 40.
 */
const shortened = (text: string) => (text.length > 40 ? `${text.slice(0, 39)}…` : text)
