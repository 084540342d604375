import type { Entries, Entry } from './entry'
import { keyName } from './key-name'
import { closingEnd, lineEnd } from './read-flow'

/** The last line of a key or dash with "|+" or ">+", perhaps with the indentation of the text that follows. */
const keepsBlankLines = /[|>](?:\d?\+|\+\d)(?:[ \t]+#.*)?[ \t]*$/

/**
 * The entries of the YAML block whose first one stands at `first`, in column `indent`. Looks only at how lines begin,
 * so that a large document costs a fraction of parsing it. Nothing when it can't follow the text.
 */
export function readBlock(text: string, first: number, end: number, indent: number): Entries | undefined {
  const isSign = (sign: string, pos: number) => text[pos] === sign && /^\s?$/.test(text.charAt(pos + 1))
  const isItem = (pos: number) => isSign('-', pos)
  const kind = isItem(first) ? 'list' : 'map'
  const entries: Entry[] = []
  /** The last of them. */
  let entry: Entry | undefined

  /** The entry that a line begins, or the one whose long key gets its value there. Nothing for a line of neither. */
  const begin = (pos: number, next: number): Entry | undefined => {
    if (kind === 'list' && !isItem(pos)) return undefined
    if (entry?.isLong && entry.key === undefined) {
      if (!isSign(':', pos)) return undefined
      entry.key = keyName(text.slice(entry.start + 1, pos))
      entry.value = pos + 1
      return entry
    }
    const sign = { start: pos, value: pos + 1, end: next }
    const begun = isItem(pos) ? sign : isSign('?', pos) ? { ...sign, isLong: true } : readKey(text, pos, next)
    if (begun) entries.push(begun)
    return begun
  }

  /** What stands in quotes or brackets may run on in lines that are indented less. */
  const endOfLines = ({ value }: Entry, next: number): number => {
    const start = value + /^[ \t]*/.exec(text.slice(value, next))![0].length
    return /["'[{]/.test(text.charAt(start)) ? Math.min(lineEnd(text, closingEnd(text, start)), end) : next
  }

  // Blank lines may be text under "|" and always are under "|+", so some belong to the entry above them.
  let mayContinue = false
  let keeper = -1
  let plus = text.indexOf('+', first)
  let pos = first
  let column = indent
  // At the end of a place an empty line still counts, at the end of the text only one with blanks.
  while (pos < end || (pos === end && (end < text.length || column > 0))) {
    let next = Math.min(lineEnd(text, pos), end)
    const stop = beforeReturn(text, next)
    if (pos >= stop) {
      if (entry && mayContinue && (column > 0 || keeper >= 0)) entry.end = stop
    } else if (column <= indent && text[pos] === '#') {
      mayContinue = false
    } else {
      if (column === 0 && text.startsWith('...', pos)) break
      const continues = column > indent || /[\]}]/.test(text.charAt(pos)) || (kind === 'map' && isItem(pos))
      if (!continues) {
        if (column < indent) return undefined
        entry = begin(pos, next)
        if (entry) next = endOfLines(entry, next)
      }
      if (!entry) return undefined
      entry.end = beforeReturn(text, next)
      mayContinue = true
      if (plus !== -1 && plus < pos) plus = text.indexOf('+', pos)
      if (plus !== -1 && plus < stop && keepsBlankLines.test(text.slice(pos, stop))) keeper = column
      else if (column <= keeper) keeper = -1
    }
    pos = next + 1
    for (column = 0; text[pos] === ' '; column++) pos++
  }
  return { kind, entries }
}

/** `end` without the first half of "\r\n". */
export const beforeReturn = (text: string, end: number): number => (text[end - 1] === '\r' ? end - 1 : end)

function readKey(text: string, start: number, end: number): Entry | undefined {
  let colon = /["']/.test(text.charAt(start)) ? closingEnd(text, start) : start
  do colon = text.indexOf(':', colon) + 1
  while (colon > 0 && colon < end && !/\s/.test(text.charAt(colon)))
  if (colon === 0 || colon > end) return undefined
  const key = keyName(text.slice(start, colon - 1).trimEnd())
  return key === undefined ? undefined : { key, start, value: colon, end: colon }
}
