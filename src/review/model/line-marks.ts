import { hashOf } from '../../base/fingerprint'
import { sideOf, splitLines } from './lines'
import type { FileChange, Side } from './records'

/**
 * The lines of a change that somebody has dealt with, among prints of all others: enough to find each of them again after
 * the file was edited, between the same neighbours. For n lines there are n signs and n prints; then follow n prints of
 * what a formatter leaves of them, and one of the file. Earlier versions had no more than the first two.
 */
export type LineMarks = string

const printLength = 2

/** What a sign says, as a sum: which sides have the line, and on which of them it is marked. */
const flags = { old: { has: 1, mark: 4 }, new: { has: 2, mark: 8 } } as const
const letters = ' -+= d o  an   b'
const said = (sign: string | undefined) => Math.max(0, letters.indexOf(sign ?? ' '))

export const isMark = (sign: string | undefined, side: Side): boolean => (said(sign) & flags[side].mark) > 0

/** The one side that has the line; undefined for a line that stayed. */
export const changedSide = (sign: string | undefined): Side | undefined =>
  ({ 1: 'old', 2: 'new' })[said(sign) & 3] as Side | undefined

export interface MarkedLines {
  /** One for each line: "=" stayed, "-" and "+" went and came; a letter is the same with a mark. */
  signs: string
  prints: string
  /** Prints of the lines without what formatters change. */
  forms?: string
  /** Differs with all that can change in a file: its name, its mode and each character. */
  file?: string
  /** Where the lines of each side stand among all. */
  places: Record<Side, number[]>
}

function placesIn(signs: string): MarkedLines['places'] {
  const placesOf = (side: Side) =>
    Array.from(signs, (sign, place) => (said(sign) & flags[side].has ? place : -1)).filter((at) => at >= 0)
  return { old: placesOf('old'), new: placesOf('new') }
}

/** Signs are letters of English, and no print is. */
const countOf = (marks: LineMarks) => Math.max(0, marks.search(/[^\0-\xff]/))

export function linesIn(marks: LineMarks): MarkedLines {
  const count = countOf(marks)
  const end = count * (1 + printLength)
  const formsEnd = end + count * printLength
  const signs = marks.slice(0, count)
  return {
    signs,
    prints: marks.slice(count, end),
    places: placesIn(signs),
    ...(marks.length > end && { forms: marks.slice(end, formsEnd), file: marks.slice(formsEnd) }),
  }
}

export function isLineMarks(value: unknown): value is LineMarks {
  if (typeof value !== 'string') return false
  const count = countOf(value)
  const prints = (value.length - count) / printLength
  return prints === count || prints === 2 * count + 1
}

/** Whether two belong to the same lines, whichever of them are marked. */
export const areOfSameLines = (a: LineMarks, b: LineMarks): boolean =>
  a.slice(countOf(a)) === b.slice(countOf(b))

/** Of a file that was looked at as it is: that tells of no changed line. */
export const isWithoutChanges = (marks: LineMarks): boolean => /^=*[^\0-\xff]/.test(marks)

const known = new WeakMap<FileChange, MarkedLines>()

/** Of a change, none of them marked. */
export function linesOf(change: FileChange): MarkedLines {
  const found = known.get(change)
  if (found) return found
  const { path, modes = '', after } = change
  const [old, now] = [splitLines(change.before), splitLines(after)]
  let signs = ''
  const prints: string[] = []
  const forms: string[] = []
  const add = (lines: readonly string[], sign: string) => {
    signs += sign.repeat(lines.length)
    for (const line of lines) {
      // A file that is saved with other line ends has the same lines.
      prints.push(printOf(line.replace(/\r$/, '')))
      forms.push(printOf(line.replace(/[\s;,'"`]+/g, '')))
    }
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
  const lines = {
    signs,
    prints: prints.join(''),
    forms: forms.join(''),
    places: placesIn(signs),
    file: printOf([path, modes, after].join('\n')),
  }
  known.set(change, lines)
  return lines
}

/** Whether nothing at all has changed in the file since. */
export const isOfFileNow = (marks: LineMarks, change: FileChange): boolean =>
  marks !== '' && marks.endsWith(linesOf(change).file!)

/** Letters that any storage keeps as they are. */
function printOf(text: string): string {
  const hash = hashOf(text)
  return String.fromCharCode(0x100 + ((hash >>> 16) % 0xd000), 0x100 + ((hash & 0xffff) % 0xd000))
}

/** A print as a number. */
const numberAt = (prints: string, at: number) => (prints.charCodeAt(at) << 16) | prints.charCodeAt(at + 1)
export const blankLine = numberAt(printOf(''), 0)

/** The prints of each side, as numbers. */
export function numbersOf(
  { places, ...lines }: MarkedLines,
  kind: 'prints' | 'forms',
): Record<Side, Int32Array> {
  const ofSide = (side: Side) =>
    Int32Array.from(places[side], (place) => numberAt(lines[kind]!, place * printLength))
  return { old: ofSide('old'), new: ofSide('new') }
}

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
  const { signs, places } = linesOf(change)
  const next = [...(marks ? marks.slice(0, countOf(marks)) : signs)]
  for (const { side, line } of lines) mark(next, places[side][line - 1], side, isOn)
  return marksOf(next, change)
}

export function mark(signs: string[], place: number | undefined, side: Side, isOn: boolean): void {
  if (place === undefined) return
  const others = said(signs[place]) & ~flags[side].mark
  signs[place] = letters[isOn ? others | flags[side].mark : others]!
}

export function marksOf(signs: readonly string[], change: FileChange): LineMarks {
  const { prints, forms, file } = linesOf(change)
  return [...signs, prints, forms, file].join('')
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
