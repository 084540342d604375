/** So many lines are moved as a block, and not written alike by chance. */
const shortestBlock = 3

/**
 * Finds lines that were moved to where the order of the others has no place for them.
 *
 * @param places of the lines that have stayed in their order, for each line of `then`; -1 for the others
 */
export function withMoved(places: Int32Array, then: Int32Array, now: Int32Array): Int32Array {
  const found = places.slice()
  const isTaken = new Uint8Array(now.length)
  for (const place of places) if (place >= 0) isTaken[place] = 1
  const come = onlyOnce(now, (index) => !isTaken[index])
  for (const [line, first] of onlyOnce(then, (index) => places[index]! < 0)) {
    const way = (come.get(line) ?? first) - first
    const isMoved = (index: number) =>
      found[index] === -1 && isTaken[index + way] === 0 && then[index] === now[index + way]
    if (way === 0 || !isMoved(first)) continue
    let [from, to] = [first, first + 1]
    while (isMoved(from - 1)) from--
    while (isMoved(to)) to++
    if (to - from < shortestBlock && !isClosed(places, first, now.length)) continue
    for (let index = from; index < to; index++) {
      found[index] = index + way
      isTaken[index + way] = 1
    }
  }
  return found
}

/** Where each line stands that is there once among those that count. */
function onlyOnce(lines: Int32Array, counts: (index: number) => boolean): Map<number, number> {
  const all = new Map<number, number>()
  for (const [index, line] of lines.entries()) if (counts(index)) all.set(line, all.has(line) ? -1 : index)
  return new Map([...all].filter(([, index]) => index >= 0))
}

/** Whether nothing has come to where a line was: it was taken away, not edited. */
function isClosed(places: Int32Array, index: number, end: number): boolean {
  let [before, after] = [index, index]
  while (places[before] === -1) before--
  while (places[after] === -1) after++
  return (places[before] ?? -1) + 1 === (places[after] ?? end)
}
