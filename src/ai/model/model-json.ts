import { clipped } from '../../base/clipped'
import { tryJson } from '../../base/try-json'
import { assertTree } from '../../openapi/tree-limits'
import { closeTruncatedJson } from './truncated-json'

/** How far the brackets of one text are followed in all; of an honest reply that is its whole length, many times. */
const followedCharacters = 20_000_000

function afterClosingBracket(text: string, start: number, opening: string, closing: string): number {
  let depth = 0
  let quote = ''
  for (let at = start; at < text.length; at++) {
    const sign = text[at]!
    if (quote) {
      if (sign === '\\') at++
      else if (sign === quote) quote = ''
    } else if (sign === '"' || sign === "'") quote = sign
    else if (sign === opening) depth++
    else if (sign === closing && --depth === 0) return at + 1
  }
  return -1
}

function* bracketedParts(text: string, opening: string, closing: string): Generator<string> {
  let left = followedCharacters
  for (let start = text.indexOf(opening); start >= 0; start = text.indexOf(opening, start + 1)) {
    const end = afterClosingBracket(text, start, opening, closing)
    left -= (end < 0 ? text.length : end) - start
    if (left < 0) return
    if (end > 0) yield text.slice(start, end)
  }
}

/** Where the JSON of a reply may stand, the likeliest first. */
function* candidates(text: string): Generator<string> {
  yield text.trim()
  const parts = text.split('```')
  for (let at = 1; at < parts.length - 1; at += 2) yield parts[at]!.replace(/^[\w+-]*\s*/, '').trim()

  const start = text.search(/[{[]/)
  if (start < 0) return
  const closed = closeTruncatedJson(text.slice(start))
  if (closed !== undefined) yield closed
  yield* bracketedParts(text, '{', '}')
  yield* bracketedParts(text, '[', ']')
}

/** The JSON value in what a model wrote: alone, fenced, amid prose or cut off. It may be walked by plain recursion. */
export function extractModelJson(text: unknown): unknown {
  const value = findModelJson(text, () => true)
  if (value === undefined) throw new Error('No valid JSON object found in the model response.')
  return value
}

/** The first such value that is wanted, if there is one. */
export function findModelJson(text: unknown, isWanted: (value: unknown) => boolean): unknown {
  if (typeof text !== 'string' || !text.trim()) throw new Error('Empty model response.')
  // Of an honest reply, parts that are not wanted are small.
  let left = 4 * text.length
  for (const candidate of candidates(text)) {
    left -= candidate.length
    if (left < 0) break
    const value = tryJson(candidate)
    if (value === undefined) continue
    try {
      assertTree(value, candidate.length)
      if (isWanted(value)) return value
    } catch {
      // No reply is nested this deep on purpose.
    }
  }
  return undefined
}

/** Whether a reply is one complete object or list, alone or in a fenced block. */
export function isWholeJson(text: string): boolean {
  const bare = text
    .trim()
    .replace(/^```[\w+-]*\s*/, '')
    .replace(/```$/, '')
  return /^[{[]/.test(bare) && tryJson(bare) !== undefined
}

/** What is left for a person to read of a reply that could not be used. */
export function plainModelText(text: unknown, longest = 2000): string {
  if (typeof text !== 'string') return ''
  const lines = text.replace(/```[\w+-]*/g, '').split(/\r?\n/)
  const written = lines.map((line) => line.trim()).filter(Boolean)
  return clipped(written.join('\n'), longest)
}
