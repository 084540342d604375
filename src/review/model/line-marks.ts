import { fingerprint } from '../../base/fingerprint'
import { sideOf, splitLines } from './lines'
import type { FileChange, Side } from './records'
import { sameLines } from './same-lines'

/**
 * The lines of a change that somebody has dealt with, among prints of all others: enough to find each of them again after
 * the file was edited, between the same neighbours. For n lines there are n signs, and then n prints.
 */
export type LineMarks = string

const printLength = 2

/** What a sign says, as a sum: which sides have the line, and on which of them it is marked. */
const flags = { old: { has: 1, mark: 4 }, new: { has: 2, mark: 8 } } as const
const letters = ' -+= d o  an   b'
const said = (sign: string | undefined) => Math.max(0, letters.indexOf(sign ?? ' '))
const isMark = (sign: string | undefined, side: Side) => (said(sign) & flags[side].mark) > 0

interface Lines {
  /** One for each line: "=" stayed, "-" and "+" went and came; a letter is the same with a mark. */
  signs: string
  prints: string
  /** Where the lines of each side stand among all. */
  places: Record<Side, number[]>
}

function linesIn(signs: string, prints: string): Lines {
  const placesOf = (side: Side) =>
    Array.from(signs, (sign, place) => (said(sign) & flags[side].has ? place : -1)).filter((at) => at >= 0)
  return { signs, prints, places: { old: placesOf('old'), new: placesOf('new') } }
}

const known = new WeakMap<FileChange, Lines>()

/** Of a change, none of them marked. */
function linesOf(change: FileChange): Lines {
  const found = known.get(change)
  if (found) return found
  const [old, now] = [splitLines(change.before), splitLines(change.after)]
  let signs = ''
  const prints: string[] = []
  const add = (lines: readonly string[], sign: string) => {
    signs += sign.repeat(lines.length)
    for (const line of lines) prints.push(printOf(line))
  }
  let at = 0
  for (const hunk of change.hunks) {
    const [gone, come] = [sideOf(hunk, 'old'), sideOf(hunk, 'new')]
    const start = come.count ? come.start - 1 : come.start
    add(now.slice(at, start), '=')
    const from = gone.count ? gone.start - 1 : gone.start
    add(old.slice(from, from + gone.count), '-')
    add(now.slice(start, start + come.count), '+')
    at = start + come.count
  }
  add(now.slice(at), '=')
  const lines = linesIn(signs, prints.join(''))
  known.set(change, lines)
  return lines
}

/** Letters that any storage keeps as they are. A file that is saved with other line ends has the same lines. */
function printOf(line: string): string {
  const hash = Number.parseInt(fingerprint(line.replace(/\r$/, '')), 16)
  return String.fromCharCode(0x100 + ((hash >>> 16) % 0xd000), 0x100 + ((hash & 0xffff) % 0xd000))
}

export const isLineMarks = (value: unknown): value is LineMarks =>
  typeof value === 'string' && value.length % (printLength + 1) === 0

const countOf = (marks: LineMarks) => marks.length / (printLength + 1)

/** @param marks of this very change; empty for none */
export function isMarked(marks: LineMarks, change: FileChange, side: Side, line: number): boolean {
  return marks !== '' && isMark(marks[linesOf(change).places[side][line - 1]!], side)
}

/** Marks lines of a change, or takes their marks away. */
export function withMarks(
  marks: LineMarks,
  change: FileChange,
  lines: Iterable<{ side: Side; line: number }>,
  isOn = true,
): LineMarks {
  const { signs, prints, places } = linesOf(change)
  const next = [...(marks ? marks.slice(0, countOf(marks)) : signs)]
  for (const { side, line } of lines) {
    const place = places[side][line - 1]
    if (place === undefined) continue
    const others = said(next[place]) & ~flags[side].mark
    next[place] = letters[isOn ? others | flags[side].mark : others]!
  }
  return next.join('') + prints
}

/** All that is marked, also what is no change any more. */
export function* markedLines(marks: LineMarks, change: FileChange): Generator<{ side: Side; line: number }> {
  const { places } = linesOf(change)
  for (const side of ['old', 'new'] as const) {
    for (const [index, place] of places[side].entries()) {
      if (isMark(marks[place], side)) yield { side, line: index + 1 }
    }
  }
}

/** The changed lines, or those of one hunk. */
export function* changedLines(
  { hunks }: FileChange,
  hunk?: number,
): Generator<{ side: Side; line: number }, void, undefined> {
  for (const one of hunk === undefined ? hunks : [hunks[hunk]!]) {
    for (const side of ['old', 'new'] as const) {
      const { start, count } = sideOf(one, side)
      for (let line = start; line < start + count; line++) yield { side, line }
    }
  }
}

/** Takes marks along to a later state of the change, or an earlier one. */
export function followLines(marks: LineMarks, change: FileChange) {
  const now = linesOf(change)
  const count = countOf(marks)
  const then = linesIn(marks.slice(0, count), marks.slice(count))
  const [numbersThen, numbers] = [numbersOf(then), numbersOf(now)]
  const found = {
    old: sameLines(numbersThen.old, numbers.old, blank),
    new: sameLines(numbersThen.new, numbers.new, blank),
  }
  /** Lines now that were there on that side. */
  const known = { old: new Set<number>(), new: new Set<number>() }
  for (const side of ['old', 'new'] as const) {
    for (const at of found[side]) if (at >= 0) known[side].add(now.places[side][at]!)
  }

  /** Where a line of that state is now; undefined when it was edited, taken back or committed. */
  function lineNow(side: Side, line: number): number | undefined {
    const at = found[side][line - 1] ?? -1
    if (at < 0) return undefined
    const place = now.places[side][at]!
    // It is no change any more. If its other version was there before, or stands alone among changes, nobody has taken
    // anything back or committed it: the two were only compared with others.
    const isKept =
      now.signs[place] !== '=' ||
      known[side === 'old' ? 'new' : 'old'].has(place) ||
      !now.signs.slice(Math.max(0, place - 1), place + 2).includes('==')
    return isKept ? at + 1 : undefined
  }

  /** A block between equal lines may be seen a little higher or lower than before. */
  function twinOf(side: Side, line: number): number | undefined {
    return change.hunks
      .flatMap((hunk) => {
        const { start, count } = sideOf(hunk, side)
        return [line - count, line + count].filter((twin) => start <= twin && twin < start + count)
      })
      .find((twin) => numbers[side][twin - 1] === numbers[side][line - 1])
  }

  function* stillMarked() {
    for (const side of ['old', 'new'] as const) {
      for (const [index, place] of then.places[side].entries()) {
        if (!isMark(then.signs[place], side)) continue
        const line = lineNow(side, index + 1)
        if (line) yield { side, line }
        const at = found[side][index]!
        const twin = at >= 0 && now.signs[now.places[side][at]!] === '=' && twinOf(side, at + 1)
        if (twin) yield { side, line: twin }
      }
    }
  }
  return { lineNow, marks: withMarks('', change, stillMarked()) }
}

/** A print as a number. */
const numberAt = (prints: string, at: number) => (prints.charCodeAt(at) << 16) | prints.charCodeAt(at + 1)
const blank = numberAt(printOf(''), 0)

function numbersOf({ prints, places }: Lines): Record<Side, Int32Array> {
  const ofSide = (side: Side) =>
    Int32Array.from(places[side], (place) => numberAt(prints, place * printLength))
  return { old: ofSide('old'), new: ofSide('new') }
}
