import {
  blankLine,
  changedLines,
  changedSide,
  isMark,
  isMarked,
  isOfFileNow,
  isWithoutChanges,
  type LineMarks,
  linesIn,
  linesOf,
  type MarkedLines,
  mark,
  markedLines,
  marksOf,
  numbersOf,
  withMarks,
} from './line-marks'
import { sideOf } from './lines'
import type { FileChange, Side } from './records'
import { sameLines } from './same-lines'
import { openSilentChanges } from './silent-changes'

/** Takes marks along to a later state of the change, or an earlier one. */
export function followLines(marks: LineMarks, change: FileChange) {
  const [then, now] = [linesIn(marks), linesOf(change)]
  const numbers = numbersOf(now, 'prints')
  const found = findLines(numbersOf(then, 'prints'), numbers)
  const signs = [...now.signs]
  /** Lines that had changed then, too, and so may have been marked. */
  const known = { old: new Set<number>(), new: new Set<number>() }
  for (const side of ['old', 'new'] as const) {
    for (const [index, place] of then.places[side].entries()) {
      const at = found[side][index]!
      if (at < 0) continue
      if (changedSide(then.signs[place])) known[side].add(at + 1)
      if (!isMark(then.signs[place], side)) continue
      const placeNow = now.places[side][at]!
      mark(signs, placeNow, side, true)
      const twin = now.signs[placeNow] === '=' && twinOf(change, numbers[side], side, at + 1)
      if (twin) mark(signs, now.places[side][twin - 1], side, true)
    }
  }
  openSilentChanges(signs, then, now, found.new)
  return {
    marks: marksOf(signs, change),
    knows: ({ side, line }: Line): boolean => known[side].has(line),
    lineNow: lineFinder(then, now),
  }
}

export interface Line {
  side: Side
  line: number
}

interface FollowedState<State> {
  state: State
  lineNow: ReturnType<typeof lineFinder>
  /** Whether what it says of a line counts. */
  tells: (line: Line) => boolean
}

/**
 * Follows several states of a file. Where they say different things, the first one counts, but for one that is of this
 * very text.
 */
export function followStates<State>(
  states: readonly State[],
  marksIn: (state: State) => LineMarks,
  change: FileChange,
): { marks: LineMarks; followed: FollowedState<State>[] } {
  const isExact = (state: State) =>
    Number(isOfFileNow(marksIn(state), change) && !isWithoutChanges(marksIn(state)))
  const sorted = states.toSorted((a, b) => isExact(b) - isExact(a))
  /** Which state has told of a line, by its place among all. */
  const tellers = new Map<string, number>()
  const keyOf = ({ side, line }: Line) => `${side} ${line}`
  const lines = [...changedLines(change)]
  let marks = ''
  let first: LineMarks | undefined
  const followed = sorted.map((state, index) => {
    const { marks: own, knows, lineNow } = followLines(marksIn(state), change)
    const tells = (line: Line) => (tellers.get(keyOf(line)) ?? index) >= index
    marks = withMarks(marks, change, [...markedLines(own, change)].filter(tells))
    for (const line of lines) if (knows(line) && tells(line)) tellers.set(keyOf(line), index)
    first ??= own
    return { state, lineNow, tells }
  })
  // Each part was seen in some state, but all of it in none.
  const isPatched =
    first && !isExact(sorted[0]!) && lines.every(({ side, line }) => isMarked(marks, change, side, line))
  return { marks: isPatched ? first! : marks, followed }
}

type Numbers = Record<Side, Int32Array>

/** Where the lines of one state stand in the other, or -1. */
const findLines = (then: Numbers, now: Numbers): Numbers => ({
  old: sameLines(then.old, now.old, blankLine),
  new: sameLines(then.new, now.new, blankLine),
})

/** A block between equal lines may be seen a little higher or lower than before. */
function twinOf({ hunks }: FileChange, numbers: Int32Array, side: Side, line: number): number | undefined {
  return hunks
    .flatMap((hunk) => {
      const { start, count } = sideOf(hunk, side)
      return [line - count, line + count].filter((twin) => start <= twin && twin < start + count)
    })
    .find((twin) => numbers[twin - 1] === numbers[line - 1])
}

/** Where a line of an earlier state stands now. */
interface LineNow {
  line: number
  /** Of one that is gone or was edited, the place alone is left. What is settled was committed or taken back. */
  is: 'there' | 'settled' | 'gone'
}

/** Finds the lines of that state, also where a formatter was at work. */
function lineFinder(then: MarkedLines, now: MarkedLines) {
  let lines: ReturnType<typeof find> | undefined
  function find() {
    const kind = then.forms ? 'forms' : 'prints'
    const found = findLines(numbersOf(then, kind), numbersOf(now, kind))
    const placesOf = (side: Side) =>
      new Set(Array.from(found[side], (at) => (at < 0 ? -1 : now.places[side][at]!)))
    return { found, known: { old: placesOf('old'), new: placesOf('new') } }
  }
  return (side: Side, line: number): LineNow => {
    // Most files have no finding to look for.
    lines ??= find()
    const { found, known } = lines
    const at = found[side][line - 1] ?? -1
    if (at < 0) {
      const before = found[side].subarray(0, line - 1).findLast((one) => one >= 0) ?? -1
      return { line: Math.max(1, Math.min(before + 2, now.places[side].length)), is: 'gone' }
    }
    const place = now.places[side][at]!
    // It is no change, or none any more. If its other version was there before, or stands alone among changes, nobody has taken
    // anything back or committed it: the two were only compared with others.
    const isChange =
      now.signs[place] !== '=' ||
      then.signs[then.places[side][line - 1]!] === '=' ||
      known[side === 'old' ? 'new' : 'old'].has(place) ||
      !now.signs.slice(Math.max(0, place - 1), place + 2).includes('==')
    return { line: at + 1, is: isChange ? 'there' : 'settled' }
  }
}
