import type { Entries, Entry } from './entry'
import { beforeReturn, readBlock } from './read-block'
import { lineEnd, readFlow, skipBlanks } from './read-flow'

/** How the entries of a collection stand: as a YAML block, or in brackets on several lines or on one. */
export type Layout = 'block' | 'lines' | 'line'

/** A place in the text for one value, with the blanks and comments around it. */
export interface Place {
  start: number
  end: number
  /** Below an "item" a block may begin on the same line, as it does behind the colon of a long name. */
  holder: 'root' | 'member' | 'item'
  /** Of the entry that holds the value. */
  layout: Layout
  indent: string
}

/** The text of a mapping or list, one level deep. */
export interface Collection extends Entries {
  /** Where the blanks and comments above the first entry begin. */
  start: number
  layout: Layout
  /** What its lines begin with, if there are several. */
  indent: string
  anchor?: string
}

/**
 * The mapping or list that stands in the place. Nothing for scalars, aliases, and what is laid out too oddly.
 *
 * @param trustsLines see `readFlow`
 */
export function readCollection(text: string, place: Place, trustsLines = false): Collection | undefined {
  let from = place.start
  let pos = skipBlanks(text, from, place.end)
  const anchor = text[pos] === '&' ? /[^\s,[\]{}]*/.exec(text.slice(pos + 1, place.end))![0] : undefined
  if (anchor !== undefined) {
    from = pos + 1 + anchor.length
    pos = skipBlanks(text, from, place.end)
  }
  if (pos === place.end) return undefined
  if (/[{[]/.test(text.charAt(pos))) {
    const found = readFlow(text, pos, trustsLines)
    if (!found) return undefined
    const above = text.slice(pos + 1, found.entries[0]?.start ?? pos + 1)
    const layout = above.includes('\n') ? 'lines' : 'line'
    return { ...found, start: pos + 1, layout, indent: above.slice(above.lastIndexOf('\n') + 1), anchor }
  }

  // In brackets, [name: value] is an item without braces of its own.
  if (place.layout !== 'block') return undefined
  const isRoot = place.holder === 'root'
  const lineStart = Math.max(text.lastIndexOf('\n', pos - 1) + 1, isRoot ? place.start : 0)
  const ownLine = !isRoot && lineStart > from
  // "- name: x" begins its block behind the dash, but "- &a name: x" gives a name to the key alone.
  if (!ownLine && (place.holder === 'member' || anchor !== undefined)) return undefined
  const column = pos - lineStart
  const found = readBlock(text, pos, place.end, column)
  const start = ownLine ? beforeReturn(text, lineEnd(text, from)) : pos
  return found && { ...found, start, layout: 'block', indent: ' '.repeat(column), anchor }
}

export const placeOf = ({ kind, layout, indent }: Collection, { value, end, isLong }: Entry): Place => ({
  start: value,
  end,
  holder: kind === 'map' && !isLong ? 'member' : 'item',
  layout,
  indent,
})
