import { changedSide, isMark, type MarkedLines, mark } from './line-marks'

/**
 * A line that has gone leaves nothing that could be unread, and neither does one that was moved or has come back. Where no
 * open line tells of such a change, those beside it are open again. So whatever has changed in a file, not all of it is
 * marked.
 *
 * @param signs of the lines now, with the marks that have come along
 * @param found for each line of the new side then its place now, or -1
 */
export function openSilentChanges(
  signs: string[],
  then: MarkedLines,
  now: MarkedLines,
  found: Int32Array,
): void {
  const places = now.places.new
  const lineThen = new Int32Array(places.length).fill(-1)
  for (const [line, at] of found.entries()) if (at >= 0) lineThen[at] = line

  const open = (place: number) => mark(signs, place, changedSide(signs[place])!, false)
  const isOpen = (place: number) => {
    const side = changedSide(signs[place])
    return side !== undefined && !isMark(signs[place], side)
  }
  const changed = [...signs.keys()].filter((place) => changedSide(signs[place]))
  let below = 0
  const openNearest = (place: number) => {
    while (changed[below]! < place) below++
    const near = [changed[below - 1], changed[below]].filter((one) => one !== undefined)
    if (near.length > 0) open(near.reduce((a, b) => (place - a <= b - place ? a : b)))
  }

  /** Between two lines that have not stood beside each other. */
  function lookBetween(from: number, to: number) {
    const between = Array.from({ length: to - from - 1 }, (_, index) => from + 1 + index)
    const isTold = between.some(isOpen)
    const back = between.filter((place) => !changedSide(signs[place]))
    const ends =
      back.length > 0 ? back.flatMap((place) => [place - 1, place + 1]) : [from, from + 1, to - 1, to]
    const beside = isTold && back.length === 0 ? [] : ends.filter((place) => changedSide(signs[place]))
    for (const place of beside) open(place)
    if (!isTold && beside.length === 0) openNearest(to)
  }

  let isSame = true
  let last = { line: -1, at: -1, place: -1 }
  for (let at = 0; at <= places.length; at++) {
    const line = at < places.length ? lineThen[at]! : then.places.new.length
    if (line < 0) continue
    const place = places[at] ?? signs.length
    const isNext = line === last.line + 1 && at === last.at + 1
    if (!isNext) lookBetween(last.place, place)
    isSame &&= isNext
    last = { line, at, place }
  }
  // The name, the mode or the line ends.
  if (isSame && then.file !== undefined && then.file !== now.file) openNearest(0)
}
