import { Graph, layout } from '@dagrejs/dagre'

interface PlacedCard {
  id: string
  height: number
}

interface PlacedArrow {
  id: string
  parent: string
  child: string
}

export type Position = { x: number; y: number }

export const cardWidth = 224
const margin = 16
/** Between cards one above the other, and between ranks side by side. */
const gap = 28
const rankGap = 96
const columnWidth = cardWidth + rankGap
/** A taller group folds its ranks into several columns each. */
const tallestGroup = 3000
/** Width by height of the place that shows the picture, beside the steps. */
const shape = 1.2

/**
 * Parents stand to the left of what points to them. Each group of connected tables is laid out by itself, and the
 * groups fill a picture of that shape: hundreds of tables below each other could not be read.
 */
export function placeTables(cards: PlacedCard[], arrows: PlacedArrow[]): Map<string, Position> {
  const groups = connectedGroups(cards, arrows).map((group) => layGroup(group.cards, group.arrows))
  const area = groups.reduce((sum, { columns, height }) => sum + columns * columnWidth * (height + gap), 0)
  const count = Math.max(
    Math.round(Math.sqrt(area * shape) / columnWidth),
    ...groups.map(({ columns }) => columns),
  )
  const ends = Array<number>(count).fill(margin)
  const positions = new Map<string, Position>()
  for (const { columns, height, places } of groups) {
    const tops = Array.from({ length: count - columns + 1 }, (_, start) =>
      Math.max(...ends.slice(start, start + columns)),
    )
    const top = Math.min(...tops)
    const start = tops.indexOf(top)
    ends.fill(top + height + gap, start, start + columns)
    for (const { id, x, y } of places) {
      positions.set(id, { x: margin + start * columnWidth + x, y: top + y })
    }
  }
  return positions
}

interface Group {
  cards: PlacedCard[]
  arrows: PlacedArrow[]
}

/** The largest first. */
function connectedGroups(cards: PlacedCard[], arrows: PlacedArrow[]): Group[] {
  const leaders = new Map(cards.map(({ id }) => [id, id]))
  const leaderOf = (id: string): string => {
    let leader = id
    while (leaders.get(leader) !== leader) leader = leaders.get(leader)!
    leaders.set(id, leader)
    return leader
  }
  for (const { parent, child } of arrows) leaders.set(leaderOf(child), leaderOf(parent))
  const groups = new Map<string, Group>()
  const groupOf = (id: string) => {
    const leader = leaderOf(id)
    const group = groups.get(leader) ?? { cards: [], arrows: [] }
    groups.set(leader, group)
    return group
  }
  for (const card of cards) groupOf(card.id).cards.push(card)
  for (const arrow of arrows) groupOf(arrow.child).arrows.push(arrow)
  return [...groups.values()].sort((a, b) => b.cards.length - a.cards.length)
}

interface LaidGroup {
  columns: number
  height: number
  places: Place[]
}

function layGroup(cards: PlacedCard[], arrows: PlacedArrow[]): LaidGroup {
  const graph = new Graph({ multigraph: true })
  graph.setGraph({ rankdir: 'LR', nodesep: gap, ranksep: rankGap })
  for (const { id, height } of cards) graph.setNode(id, { width: cardWidth, height })
  for (const { id, parent, child } of arrows) graph.setEdge(parent, child, {}, id)
  layout(graph)

  const placed = cards.map(({ id, height }) => {
    const { x, y } = graph.node(id)
    return { id, height, x: x - cardWidth / 2, y: y - height / 2 }
  })
  const height = endOf(placed)
  const isTall = height > tallestGroup
  const columns = isTall ? foldedRanks(placed) : ranksOf(placed)
  if (!isTall) return { columns: columns.length, height, places: placed }
  const places = columns.flatMap((column, index) => {
    let y = 0
    return column.map((card) => {
      const place = { ...card, x: index * columnWidth, y }
      y += card.height + gap
      return place
    })
  })
  return { columns: columns.length, height: endOf(places), places }
}

type Place = PlacedCard & Position

const endOf = (places: Place[]): number => Math.max(...places.map(({ y, height }) => y + height))

function ranksOf(places: Place[]): Place[][] {
  const ranks: Place[][] = []
  for (const place of places) {
    const rank = Math.round(place.x / columnWidth)
    ranks[rank] = [...(ranks[rank] ?? []), place]
  }
  return ranks
}

function foldedRanks(places: Place[]): Place[][] {
  const length = (cards: Place[]) => cards.reduce((sum, { height }) => sum + height + gap, 0)
  const wanted = Math.sqrt((length(places) * columnWidth) / shape)
  return ranksOf(places).flatMap((rank) => {
    const count = Math.ceil(length(rank) / wanted)
    const perColumn = length(rank) / count
    const columns: Place[][] = Array.from({ length: count }, () => [])
    let passed = 0
    for (const place of rank.sort((a, b) => a.y - b.y)) {
      columns[Math.min(count - 1, Math.floor(passed / perColumn))]!.push(place)
      passed += place.height + gap
    }
    return columns
  })
}
