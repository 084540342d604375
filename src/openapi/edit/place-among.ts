/** Room for later ones: whoever comes between two needs no other number changed. */
const gap = 10

/**
 * The orders with which siblings stand as they are listed, after one of them was moved. All others keep theirs, as far
 * as they have one: those without stand behind all that have, so only what comes to stand above the moved one needs it.
 */
export function placeAmong(orders: readonly (number | undefined)[], moved: number): (number | undefined)[] {
  const known = orders.with(moved, undefined)
  const last = Math.max(
    moved,
    known.findLastIndex((order) => order !== undefined),
  )
  let above: number | undefined
  return known.map((order, index) => {
    if (index > last) return undefined
    const isAbove = (one: number | undefined) =>
      one !== undefined && (above === undefined || one > above || (one === above && index !== moved + 1))
    if (!isAbove(order)) {
      const below = known.slice(index + 1).find((one) => one !== undefined && one > (above ?? -Infinity))
      order = between(above, below)
    }
    above = order
    return order
  })
}

function between(above: number | undefined, below: number | undefined): number {
  if (above === undefined) return below === undefined ? 0 : below - gap
  if (below === undefined) return above + gap
  const middle = Math.floor((above + below) / 2)
  // Numbers of earlier times have no room between them.
  return middle > above ? middle : (above + below) / 2
}
