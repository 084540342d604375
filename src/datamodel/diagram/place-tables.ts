import { Graph, layout } from '@dagrejs/dagre'
import { groupBy } from '../../openapi/import/group-by'
import { foldGroup } from './fold-group'
import {
  aisle,
  cardWidth,
  columnWidth,
  gap,
  margin,
  type PlacedArrow,
  type PlacedCard,
  type Position,
} from './measures'

/** Width by height of the place that shows the picture, as long as nobody has measured it. */
export const usualShape = 1.1

/**
 * Parents stand to the left of what points to them, as far as a picture of that shape has room for it. All cards stand in
 * columns. Each group of connected tables is laid out by itself, the largest first; the others fill what is left.
 */
export function placeTables(
  cards: readonly PlacedCard[],
  arrows: readonly PlacedArrow[],
  shape = usualShape,
): Map<string, Position> {
  const groups = connectedGroups(cards, arrows)
  const count = columnsFor(cards, shape)
  const pictures = [Math.max(1, Math.floor(count)), Math.ceil(count)].map((columns) =>
    fillColumns(groups, columns, shape),
  )
  // The one that can be shown larger.
  const sizes = pictures.map(({ columns, height }) => Math.max((columns * columnWidth) / shape, height))
  return pictures[sizes[1]! < sizes[0]! ? 1 : 0]!.positions
}

function fillColumns(groups: readonly Group[], wanted: number, shape: number) {
  const laid = groups.map((group) =>
    layGroup(group, Math.min(wanted, Math.ceil(columnsFor(group.cards, shape)) + 1)),
  )
  const ends = Array<number>(Math.max(wanted, ...laid.map(({ length }) => length))).fill(margin)
  const positions = new Map<string, Position>()
  for (const columns of laid) {
    const tops = Array.from({ length: ends.length - columns.length + 1 }, (_, start) =>
      Math.max(...ends.slice(start, start + columns.length)),
    )
    const top = Math.min(...tops)
    const start = tops.indexOf(top)
    for (const [index, column] of columns.entries()) {
      for (const { id, y, height } of column) {
        positions.set(id, { x: margin + (start + index) * columnWidth, y: top + y })
        ends[start + index] = Math.max(ends[start + index]!, top + y + height + gap)
      }
    }
  }
  return { positions, columns: ends.length, height: Math.max(...ends) }
}

/** How many make a picture of that shape. */
function columnsFor(cards: readonly PlacedCard[], shape: number): number {
  const area = columnWidth * lengthOf(cards)
  return Math.sqrt(area * shape) / columnWidth
}

const lengthOf = (cards: readonly PlacedCard[]): number =>
  cards.reduce((sum, { height }) => sum + height + gap, 0)

interface Group {
  cards: PlacedCard[]
  arrows: PlacedArrow[]
}

/** The largest first. */
function connectedGroups(cards: readonly PlacedCard[], arrows: readonly PlacedArrow[]): Group[] {
  const leaders = new Map(cards.map(({ id }) => [id, id]))
  const leaderOf = (id: string): string => {
    let leader = id
    while (leaders.get(leader) !== leader) leader = leaders.get(leader)!
    leaders.set(id, leader)
    return leader
  }
  for (const { parent, child } of arrows) leaders.set(leaderOf(child), leaderOf(parent))
  const lines = groupBy(arrows, ({ child }) => leaderOf(child))
  return [...groupBy(cards, ({ id }) => leaderOf(id))]
    .map(([leader, cards]) => ({ cards, arrows: lines.get(leader) ?? [] }))
    .sort((a, b) => b.cards.length - a.cards.length)
}

interface Place extends PlacedCard {
  y: number
}

/** Its columns from left to right. */
function layGroup({ cards, arrows }: Group, mostColumns: number): Place[][] {
  const graph = new Graph({ multigraph: true })
  graph.setGraph({ rankdir: 'LR', nodesep: gap, ranksep: aisle })
  for (const { id, height } of cards) graph.setNode(id, { width: cardWidth, height })
  for (const { id, parent, child } of arrows) graph.setEdge(parent, child, {}, id)
  layout(graph)

  const ranks: Place[][] = []
  for (const { id, height } of cards) {
    const { x, y } = graph.node(id)
    const rank = Math.round((x - cardWidth / 2) / columnWidth)
    ranks[rank] = [...(ranks[rank] ?? []), { id, height, y: y - height / 2 }]
  }
  for (const rank of ranks) rank.sort((a, b) => a.y - b.y)
  const bottom = Math.max(...ranks.flat().map(({ y, height }) => y + height))
  // A handful reads best in its ranks, whatever the shape.
  const isLoose = bottom > (2 * lengthOf(cards)) / mostColumns
  if (cards.length < 12 || (ranks.length <= mostColumns && !isLoose)) return ranks
  return foldGroup(ranks.flat(), arrows, mostColumns).map((column) => {
    let y = 0
    return column.map((card) => {
      const place = { ...card, y }
      y += card.height + gap
      return place
    })
  })
}
