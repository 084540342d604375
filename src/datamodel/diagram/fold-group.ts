import { columnWidth, gap, type PlacedArrow, type PlacedCard } from './measures'

/** So many comparisons take a worker some tenths of a second. */
const mostWork = 6_000_000
/** A child to the left of its parent is read against the arrow. */
const backwards = 1.3

/**
 * Fills columns of like height with the cards, given in the order of their ranks, and lets cards change places as long
 * as that makes the lines between them shorter.
 */
export function foldGroup(
  cards: readonly PlacedCard[],
  arrows: readonly PlacedArrow[],
  count: number,
): PlacedCard[][] {
  const columns = pour(cards, count)
  const place = new Map<string, { column: number; y: number }>()
  const settle = (column: number) => {
    let y = 0
    for (const { id, height } of columns[column]!) {
      place.set(id, { column, y: y + height / 2 })
      y += height + gap
    }
    return y
  }
  const heights = columns.map((_, column) => settle(column))
  const wanted = heights.reduce((sum, height) => sum + height, 0) / count

  const linesOf = new Map<string, PlacedArrow[]>(cards.map(({ id }) => [id, []]))
  for (const arrow of arrows) for (const id of [arrow.parent, arrow.child]) linesOf.get(id)!.push(arrow)
  const lengthOf = ({ parent, child }: PlacedArrow) => {
    const [from, to] = [place.get(parent)!, place.get(child)!]
    const across = to.column - from.column
    // Side by side is nearest; one above the other the line has to turn back.
    const steps = across > 0 ? across : (1 - across) * backwards
    return steps * columnWidth + Math.abs(to.y - from.y)
  }
  let work = 0
  const cost = (changed: readonly number[]) => {
    const lines = new Set(changed.flatMap((column) => columns[column]!.flatMap(({ id }) => linesOf.get(id)!)))
    work += lines.size
    let sum = 0
    for (const line of lines) sum += lengthOf(line)
    for (const column of changed) sum += Math.max(0, heights[column]! - wanted) * 4
    return sum
  }

  const swap = (a: number, i: number, b: number, j: number) => {
    const [one, other] = [columns[a]![i]!, columns[b]![j]!]
    columns[a]![i] = other
    columns[b]![j] = one
    for (const column of new Set([a, b])) heights[column] = settle(column)
  }
  let isBetter = true
  while (isBetter && work < mostWork) {
    isBetter = false
    for (let a = 0; a < count; a++) {
      for (let b = a; b < count; b++) {
        const changed = a === b ? [a] : [a, b]
        for (let i = 0; i < columns[a]!.length; i++) {
          for (let j = a === b ? i + 1 : 0; j < columns[b]!.length; j++) {
            const before = cost(changed)
            swap(a, i, b, j)
            if (cost(changed) < before - 1) isBetter = true
            else swap(a, i, b, j)
          }
        }
      }
    }
  }
  return columns
}

function pour(cards: readonly PlacedCard[], count: number): PlacedCard[][] {
  const total = cards.reduce((sum, { height }) => sum + height + gap, 0)
  const columns: PlacedCard[][] = Array.from({ length: count }, () => [])
  let passed = 0
  for (const card of cards) {
    columns[Math.min(count - 1, Math.floor((passed * count) / total))]!.push(card)
    passed += card.height + gap
  }
  return columns
}
