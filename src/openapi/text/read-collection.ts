import type { Entries } from './entry'
import { beforeReturn, readBlock } from './read-block'
import { lineEnd, readFlow, skipBlanks } from './read-flow'

/** A place in the text for one value, with the blanks and comments around it. */
export interface Slot {
  start: number
  end: number
  holder: 'root' | 'member' | 'item'
}

/** The text of a mapping or list, one level deep. */
export interface Collection extends Entries {
  /** In brackets, as in all of JSON; otherwise lines held together by their indentation. */
  flow: boolean
  /** Where the blanks and comments above the first entry begin. */
  start: number
  /** Column of the entries of a block. */
  indent: number
  anchor?: string
}

/**
 * The mapping or list that stands in the slot. Nothing for scalars, aliases, and what is laid out too oddly.
 *
 * @param trustsLines see `readFlow`
 */
export function readCollection(text: string, slot: Slot, trustsLines: boolean): Collection | undefined {
  let from = slot.start
  let pos = skipBlanks(text, from, slot.end)
  const anchor = text[pos] === '&' ? /[^\s,[\]{}]*/.exec(text.slice(pos + 1, slot.end))![0] : undefined
  if (anchor !== undefined) {
    from = pos + 1 + anchor.length
    pos = skipBlanks(text, from, slot.end)
  }
  if (pos === slot.end) return undefined
  if (/[{[]/.test(text.charAt(pos))) {
    const found = readFlow(text, pos, trustsLines)
    return found && { ...found, flow: true, start: pos + 1, indent: 0, anchor }
  }

  const isRoot = slot.holder === 'root'
  const lineStart = Math.max(text.lastIndexOf('\n', pos - 1) + 1, isRoot ? slot.start : 0)
  const ownLine = !isRoot && lineStart > from
  // "- name: x" begins its block behind the dash, but "- &a name: x" gives a name to the key alone.
  if (!ownLine && (slot.holder === 'member' || anchor !== undefined)) return undefined
  const indent = pos - lineStart
  const found = readBlock(text, pos, slot.end, indent)
  const start = ownLine ? beforeReturn(text, lineEnd(text, from)) : pos
  return found && { ...found, flow: false, start, indent, anchor }
}
