/*
 * Joins answers into one text within a budget of characters. What was asked for comes first, each
 * piece cut to a fair share of the room, and pieces that find no room are named so that they can
 * be asked for again. What then remains goes to related types, found round by round from those of
 * the round before.
 */
import { withNumbers } from '../shown-lines'
import type { Answer } from './answers'
import { type Found, holderOf, type NamedSymbols } from './named-symbols'
import { type Range, shortened } from './shortened'
import { saidElsewhere, typesWithin } from './types-beside'

/** About 800 lines. */
export const mostOfAll = 30_000
const leastOfOne = 2500
/** What nobody asked for comes along shortly. */
const mostBeside = 2500
const mostOfBeside = 12_000
const leastLeft = 400
const mostMissed = 10

const isFound = (one: Range | Found): one is Found => 'symbol' in one

/** Answers in as many characters as there may be; where there is room left, with the types that they name. */
export function written(answers: readonly Answer[], symbols: NamedSymbols): string {
  const texts: string[] = []
  const shown: (Range | Found)[] = []
  let left = mostOfAll
  // A piece that lies within a range shown before is skipped, even if that one was shortened.
  const isShown = ({ path, line, lastLine }: Range) =>
    shown.some((one) => one.path === path && one.line <= line && lastLine <= one.lastLine)
  const add = (text: string) => {
    left -= text.length + 2
    texts.push(text)
  }
  const show = (one: Range | Found, most: number) => {
    if (isShown(one)) return
    shown.push(one)
    const text = shortened(symbols.files.lines(one.path), one, symbols.symbols(one.path), most)
    add(`${headOf(one)}\n${withNumbers(text, one.line)}`)
  }
  const missed: string[] = []
  const most = fairShare(
    answers.flatMap(({ shown }) => shown.map((one) => lengthOf(one, symbols))),
    mostOfAll - answers.flatMap(({ notes }) => notes).join().length,
  )
  for (const answer of answers) {
    for (const one of answer.shown) {
      if (left > leastLeft) show(one, Math.min(left, Math.max(leastOfOne, most)))
      else if (!isShown(one)) missed.push(`${one.path}:${one.line}-${one.lastLine}`)
    }
    // Notes are added even when no room is left, then with at most 2500 characters.
    for (const note of answer.notes) add(note.slice(0, Math.max(leastOfOne, left)))
  }
  if (missed.length > 0)
    texts.push(`(There was no room for ${missed.slice(0, mostMissed).join(', ')}: ask for them again)`)
  const asked = shown.filter(isFound)
  // `typesWithin` adds the names it meets, so none is followed twice and the rounds below come to
  // an end.
  const seen = new Set(asked.map(({ symbol }) => symbol.name))
  left = Math.min(left, mostOfBeside)
  let next = asked.flatMap((one) => saidElsewhere(one, symbols))
  // `splice(0)` makes the finds of this round the start of the next one and empties `next` for it.
  for (let from = asked; from.length + next.length > 0 && left > leastLeft; from = next.splice(0)) {
    next = [...next, ...typesWithin(from, seen, symbols)]
    for (const one of next) if (left > leastLeft) show(one, Math.min(left, mostBeside))
  }
  return texts.join('\n\n')
}

const lengthOf = ({ path, line, lastLine }: Range, { files }: NamedSymbols) =>
  files
    .lines(path)
    .slice(line - 1, lastLine)
    .join('\n').length

/** The most that each may have: what short ones don't need is there for the long ones. */
function fairShare(lengths: readonly number[], room: number): number {
  // Lengths of 1000, 5000 and 40000 in a room of 30000 meet shares of 10000, 14500 and 24000: the
  // first two fit, so 24000 is the most. Where all fit, it is the whole room.
  let left = room
  for (const [at, length] of lengths.toSorted((one, other) => one - other).entries()) {
    const share = left / (lengths.length - at)
    if (length > share) return share
    left -= length
  }
  return room
}

/** Whose a method is can't be seen from it alone. */
function headOf(one: Range | Found): string {
  const holder = isFound(one) ? holderOf(one.symbol) : undefined
  return `--- ${one.path}:${one.line}${holder ? ` in ${holder}` : ''} ---`
}
