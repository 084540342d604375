import { type Exchange, editsOf, type Step } from './history-step'

/** Of a long day, only so much is worth the time. */
const mostWork = 1_000_000

/**
 * Puts the last step below all those that it has nothing to do with, as if it had been done before them: whoever takes
 * back what they have typed leaves alone what another program has changed elsewhere meanwhile.
 */
export function sinkLast(steps: Step[]): void {
  let sunk = steps.pop()!
  let place = steps.length
  for (let work = 0; place > 0 && work < mostWork; ) {
    let start = place - 1
    // What is taken back together stays together.
    while (start > 0 && steps[start]!.isContinued) start--
    const above: Step[] = []
    let under: Step | undefined = sunk
    for (let at = place - 1; at >= start && under; at--) {
      work += under.exchanges.length + steps[at]!.exchanges.length
      const swapped = inOtherOrder(steps[at]!, under)
      if (swapped) above.unshift(swapped[1])
      under = swapped?.[0]
    }
    if (!under) break
    steps.splice(start, above.length, ...above)
    sunk = under
    place = start
  }
  steps.splice(place, 0, sunk)
}

/** Two steps as if the second had been the first; undefined where they touch the same place. */
function inOtherOrder(first: Step, second: Step): [Step, Step] | undefined {
  const [moved, kept]: Exchange[][] = [[], []]
  const edits = editsOf(second.exchanges)
  let next = 0
  /** What each of them has made the text longer by, above the place that is looked at. */
  let [own, other] = [0, 0]
  const keepUntil = (offset: number) => {
    for (; next < first.exchanges.length; next++) {
      const exchange = first.exchanges[next]!
      if (exchange.start + exchange.inserted.length >= offset) break
      kept!.push({ ...exchange, start: exchange.start + other })
      own += exchange.inserted.length - exchange.removed.length
    }
  }
  for (const [index, { offset, length, content }] of edits.entries()) {
    keepUntil(offset)
    const touched = first.exchanges[next]
    if (touched && touched.start <= offset + length) return undefined
    moved!.push({ ...second.exchanges[index]!, start: offset - own + other })
    other += content.length - length
  }
  keepUntil(Number.POSITIVE_INFINITY)
  // Where the cursor stood has moved as well.
  const { beside, isContinued } = first
  return [
    { exchanges: moved! },
    { exchanges: kept!, ...(beside && { beside }), ...(isContinued && { isContinued }) },
  ]
}
