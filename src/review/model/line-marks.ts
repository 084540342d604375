import { fingerprint } from '../../base/fingerprint'
import { differences } from './hunks'
import { sideOf, splitLines } from './lines'
import type { FileChange, Side } from './records'

/**
 * The lines of a change that somebody has dealt with, among prints of all others: enough to find each of them again after
 * the file was edited, between the same neighbours. For n lines there are n signs, and then n prints.
 */
export type LineMarks = string

const printLength = 2
const isMarkSign = (sign: string | undefined) => sign === 'd' || sign === 'a'
const marked = { old: 'd', new: 'a' } as const
const unmarked = { old: '-', new: '+' } as const

interface Lines {
  /** One for each line: "=" stayed, "-" and "+" went and came; "d" and "a" are the same with a mark. */
  signs: string
  prints: string
  /** Where the lines of each side stand among all. */
  places: Record<Side, number[]>
}

const sameLetters = { old: /[=\-d]/, new: /[=+a]/ }

function linesIn(signs: string, prints: string): Lines {
  const placesOf = (side: Side) =>
    Array.from(signs, (sign, place) => (sameLetters[side].test(sign) ? place : -1)).filter((at) => at >= 0)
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
    add(old.slice(from, from + gone.count), unmarked.old)
    add(now.slice(start, start + come.count), unmarked.new)
    at = start + come.count
  }
  add(now.slice(at), '=')
  const lines = linesIn(signs, prints.join(''))
  known.set(change, lines)
  return lines
}

/** Letters that any storage keeps as they are. */
function printOf(line: string): string {
  const hash = Number.parseInt(fingerprint(line), 16)
  return String.fromCharCode(0x100 + ((hash >>> 16) % 0xd000), 0x100 + ((hash & 0xffff) % 0xd000))
}

export const isLineMarks = (value: unknown): value is LineMarks =>
  typeof value === 'string' && value.length % (printLength + 1) === 0

const countOf = (marks: LineMarks) => marks.length / (printLength + 1)

/** @param marks of this very change; empty for none */
export function isMarked(marks: LineMarks, change: FileChange, side: Side, line: number): boolean {
  return isMarkSign(marks[linesOf(change).places[side][line - 1]!])
}

/** Marks lines of one side that have changed, or takes their marks away. */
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
    if (place !== undefined && next[place] !== '=') next[place] = (isOn ? marked : unmarked)[side]
  }
  return next.join('') + prints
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
  const found = { old: placesIn(then, now, 'old'), new: placesIn(then, now, 'new') }

  /** Where a changed line of that state is now; undefined when it was edited, or is no change any more. */
  function lineNow(side: Side, line: number): number | undefined {
    const at = found[side][line - 1] ?? -1
    if (at < 0) return undefined
    const [places, isSame] = [
      now.places[side],
      (index: number) => printAt(now, side, index) === printAt(now, side, at),
    ]
    if (now.signs[places[at]!] !== '=') return at + 1
    // A block between equal lines may be seen a little higher or lower than before.
    for (const hunk of change.hunks) {
      const { start, count } = sideOf(hunk, side)
      const twin = [at - count, at + count].find((index) => start <= index + 1 && index + 1 < start + count)
      if (twin !== undefined && isSame(twin)) return twin + 1
    }
    return undefined
  }

  function* stillMarked() {
    for (const side of ['old', 'new'] as const) {
      for (const [index, place] of then.places[side].entries()) {
        const line = then.signs[place] === marked[side] && lineNow(side, index + 1)
        if (line) yield { side, line }
      }
    }
  }
  return { lineNow, marks: withMarks('', change, stillMarked()) }
}

const printAt = ({ prints, places }: Lines, side: Side, index: number): string => {
  const at = places[side][index]! * printLength
  return prints.slice(at, at + printLength)
}

/** For each line of one side its place in a later state, or -1. */
function placesIn(then: Lines, now: Lines, side: Side): Int32Array {
  const numbersOf = (lines: Lines) =>
    Int32Array.from(lines.places[side], (place) => {
      const at = place * printLength
      return (lines.prints.charCodeAt(at) << 16) | lines.prints.charCodeAt(at + 1)
    })
  const [a, b] = [numbersOf(then), numbersOf(now)]
  const places = new Int32Array(a.length).fill(-1)
  let [i, j] = [0, 0]
  for (const { old, now: to } of differences(a, b)) {
    while (i < old[0]) places[i++] = j++
    ;[i, j] = [old[1], to[1]]
  }
  while (i < a.length) places[i++] = j++
  return places
}
