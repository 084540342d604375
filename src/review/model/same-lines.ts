import { differences } from '../../base/differences'

/** More find little, and cost time. */
const mostRounds = 8

/** In a file that was sorted, most of it lies between two neighbours: looking through all of that would take for ever. */
const nearby = 200

/**
 * Finds each line of a text in another that was made of it: lines that are there once lead to it wherever they were moved,
 * and those around them go along. What is left is found in its order.
 *
 * @param blank what stands for an empty line
 * @returns for each line its place now, or -1
 */
export function sameLines(then: Int32Array, now: Int32Array, blank: number): Int32Array {
  const isSame = then.length === now.length && then.every((line, index) => line === now[index])
  if (isSame) return then.map((_, index) => index)
  const places = new Int32Array(then.length).fill(-1)
  const isTaken = new Uint8Array(now.length)
  const take = (index: number, place: number) => {
    places[index] = place
    isTaken[place] = 1
  }
  /** Takes the neighbours of what is found along, as far as they are the same. */
  const spread = (step: 1 | -1, isWithin: (line: number) => boolean) => {
    for (let index = step > 0 ? 1 : then.length - 2; 0 <= index && index < then.length; index += step) {
      const last = places[index - step]!
      const place = last + step
      const isFree = last >= 0 && places[index] === -1 && isTaken[place] === 0
      if (isFree && then[index] === now[place] && isWithin(then[step > 0 ? index - 1 : index]!))
        take(index, place)
    }
  }
  // When one of two like functions has found its place, the lines of the other are there only once.
  for (let round = 0; round < mostRounds; round++) {
    const come = onlyOnce(now, (place) => !isTaken[place])
    const pairs = [...onlyOnce(then, (index) => places[index] === -1)].filter(([line]) => come.has(line))
    if (pairs.length === 0) break
    for (const [line, index] of pairs) take(index, come.get(line)!)
    // First among those that no empty line divides: what opens a block is often the same as in the next one.
    for (const isWithin of [(line: number) => line !== blank, () => true]) {
      spread(1, isWithin)
      spread(-1, isWithin)
    }
  }

  for (let from = places.indexOf(-1); from >= 0; from = places.indexOf(-1, from)) {
    let to = from
    while (places[to] === -1) to++
    const free = freePlaces(isTaken, from > 0 ? places[from - 1]! : -1, places[to] ?? now.length)
    const rest = Int32Array.from(free, (place) => now[place]!)
    let [i, j] = [from, 0]
    for (const { old, now: other } of differences(then.subarray(from, to), rest)) {
      while (i < from + old[0]) take(i++, free[j++]!)
      ;[i, j] = [from + old[1], other[1]]
    }
    while (i < to && j < free.length) take(i++, free[j++]!)
    from = to
  }
  return places
}

/** What nobody has between two places, or beside each of them when they stand far apart or have changed their order. */
function freePlaces(isTaken: Uint8Array, before: number, after: number): number[] {
  const free: number[] = []
  if (before < after && after - before <= nearby) {
    for (let place = before + 1; place < after; place++) if (!isTaken[place]) free.push(place)
    return free
  }
  for (let place = before + 1; isTaken[place] === 0; place++) free.push(place)
  if (before + free.length + 1 === after) return free
  const behind: number[] = []
  for (let place = after - 1; isTaken[place] === 0; place--) behind.push(place)
  return free.concat(behind.reverse())
}

/** Where each line stands that is there once among those that count. */
function onlyOnce(lines: Int32Array, counts: (index: number) => boolean): Map<number, number> {
  const all = new Map<number, number>()
  for (const [index, line] of lines.entries()) if (counts(index)) all.set(line, all.has(line) ? -1 : index)
  for (const [line, index] of all) if (index < 0) all.delete(line)
  return all
}
