/*
 * Places seventy generated tables, routes the lines between them and checks the result by geometry
 * instead of fixed coordinates. Layout may thus change freely as long as lines stay clear of cards
 * and end at the rows asked for.
 */
import { expect, test } from 'vitest'
import { cardWidth } from './measures'
import { placeTables } from './place-tables'
import { routeLines } from './route-lines'

/** A shop's hubs and chains, as a picture of a database has them. */
const cards = Array.from({ length: 70 }, (_, index) => ({ id: `t${index}`, height: 54 + (index % 9) * 20 }))
/**
 * `index` is one behind the card's number: t8 has index 7 and gets the parents t1 (7 / 6) and t4
 * (49 % 5). Cards from t55 on stay unconnected.
 */
const arrows = cards.slice(1, 55).flatMap(({ id }, index) =>
  [Math.floor(index / 6), (index * 7) % 5].map((parent) => ({
    id: `${id}->${parent}`,
    parent: `t${parent}`,
    child: id,
  })),
)

test('lines run around the cards, from a row of one to a row of the other', () => {
  const positions = placeTables(cards, arrows, 1)
  const placed = cards.map((card) => ({ ...card, position: positions.get(card.id)! }))
  // t2 gets itself as a parent (7 % 5 = 2), and the diagram draws no such line.
  const lines = arrows
    .filter(({ parent, child }) => parent !== child)
    .map((arrow) => ({ ...arrow, parentY: 44, childY: 30 }))
  const routes = routeLines(placed, lines)
  const hidden = lines.flatMap(({ id }) => {
    const points = routes.get(id)!
    return points.slice(1).flatMap((to, index) => {
      const from = points[index]!
      const [left, right] = [Math.min(from.x, to.x), Math.max(from.x, to.x)]
      const [top, bottom] = [Math.min(from.y, to.y), Math.max(from.y, to.y)]
      // Strict comparisons let a line start or end on a card's edge.
      return placed
        .filter(
          ({ position: { x, y }, height }) =>
            left < x + cardWidth && right > x && top < y + height && bottom > y,
        )
        .map((card) => `${id} runs behind ${card.id}`)
    })
  })
  expect(hidden).toEqual([])
  for (const { id, parent, child } of lines) {
    const [start, end] = [routes.get(id)![0]!, routes.get(id)!.at(-1)!]
    // The two heights differ, so mixed-up ends would show.
    expect(start.y - positions.get(parent)!.y).toBe(44)
    expect(end.y - positions.get(child)!.y).toBe(30)
  }
})
