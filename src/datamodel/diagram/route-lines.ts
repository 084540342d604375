import { aisle, cardWidth, columnWidth, gap, margin, type Position } from './measures'

export interface RoutedCard {
  id: string
  position: Position
  height: number
}

export interface RoutedLine {
  id: string
  parent: string
  child: string
  /** Where it leaves and reaches the cards, from their tops. */
  parentY: number
  childY: number
}

/** A part of an aisle, or of the room between two cards of a column, that a line runs through. */
interface Passage {
  /** "3" is the aisle before the column 3, "3/120" the room in that column at that height. */
  place: string
  at: number
  from: number
  to: number
}

const columnOf = ({ position }: RoutedCard): number => Math.round((position.x - margin) / columnWidth)

/**
 * Leads lines around the cards: up and down in the aisles between the columns, and across a column where it has room
 * between two cards. Lines of one parent run together until they part; others keep beside each other.
 */
export function routeLines(
  cards: readonly RoutedCard[],
  lines: readonly RoutedLine[],
): Map<string, Position[]> {
  const byId = new Map(cards.map((card) => [card.id, card]))
  const rooms = roomsOf(cards)
  const lanes = new Lanes()
  const routes = lines.map((line) => {
    const [parent, child] = [byId.get(line.parent)!, byId.get(line.child)!]
    const [from, to] = [columnOf(parent), columnOf(child)]
    const isForward = to > from
    // Who points to the left or to its own column is reached from the right.
    const first = to < from ? from : from + 1
    const last = isForward ? to : to + 1
    const step = isForward ? 1 : -1
    const start = parent.position.y + line.parentY
    const end = child.position.y + line.childY
    const passages: Passage[] = []
    let y = start
    for (let aisleNumber = first; aisleNumber !== last; aisleNumber += step) {
      const column = isForward ? aisleNumber : aisleNumber - 1
      const room = nearest(rooms.get(column) ?? [], y, end)
      passages.push({ place: `${aisleNumber}`, at: aisleX(aisleNumber), from: y, to: room })
      const x = margin + column * columnWidth
      passages.push({ place: `${column}/${room}`, at: room, from: x, to: x + cardWidth })
      y = room
    }
    passages.push({ place: `${last}`, at: aisleX(last), from: y, to: end })
    for (const passage of passages) lanes.take(passage, line.parent)
    const startX = parent.position.x + (to < from ? 0 : cardWidth)
    const endX = child.position.x + (isForward ? 0 : cardWidth)
    return { line, passages, start: { x: startX, y: start }, end: { x: endX, y: end } }
  })

  return new Map(
    routes.map(({ line, passages, start, end }) => {
      const points = [start]
      for (const passage of passages) {
        const at = passage.at + lanes.shift(passage, line.parent)
        const { x, y } = points.at(-1)!
        // Aisles are walked up and down, rooms across.
        points.push(passage.place.includes('/') ? { x, y: at } : { x: at, y })
      }
      points.push({ x: points.at(-1)!.x, y: end.y }, end)
      return [line.id, points]
    }),
  )
}

const aisleX = (number: number): number => margin + number * columnWidth - aisle / 2

/** The heights at which a line can cross each column. */
function roomsOf(cards: readonly RoutedCard[]): Map<number, number[]> {
  const columns = new Map<number, RoutedCard[]>()
  for (const card of cards) columns.set(columnOf(card), [...(columns.get(columnOf(card)) ?? []), card])
  return new Map(
    [...columns].map(([column, members]) => {
      const sorted = members.toSorted((a, b) => a.position.y - b.position.y)
      const above = sorted[0]!.position.y - gap / 2
      return [column, [above, ...sorted.map(({ position, height }) => position.y + height + gap / 2)]]
    }),
  )
}

const nearest = (rooms: readonly number[], from: number, to: number): number =>
  rooms.reduce(
    (best, room) => {
      const way = Math.abs(room - from) + Math.abs(to - room)
      return way < best.way ? { room, way } : best
    },
    { room: from, way: Number.POSITIVE_INFINITY },
  ).room

/** Gives the parents whose lines would lie upon each other lanes of their own. */
class Lanes {
  readonly #stretches = new Map<string, Map<string, { from: number; to: number }>>()
  readonly #lanes = new Map<string, { laneOf: Map<string, number>; count: number }>()

  take({ place, from, to }: Passage, parent: string): void {
    const stretches = this.#stretches.get(place) ?? new Map()
    this.#stretches.set(place, stretches)
    const known = stretches.get(parent) ?? { from, to }
    stretches.set(parent, { from: Math.min(known.from, from, to), to: Math.max(known.to, from, to) })
  }

  /** How far a lane is from the middle. */
  shift({ place }: Passage, parent: string): number {
    const { laneOf, count } = this.#lanes.get(place) ?? this.#assign(place)
    const room = place.includes('/') ? gap - 8 : aisle - 36
    return (laneOf.get(parent)! - (count - 1) / 2) * Math.min(10, room / count)
  }

  #assign(place: string) {
    const ends: number[] = []
    const laneOf = new Map<string, number>()
    const stretches = [...this.#stretches.get(place)!].sort(([, a], [, b]) => a.from - b.from)
    for (const [parent, { from, to }] of stretches) {
      const free = ends.findIndex((end) => end < from)
      const lane = free < 0 ? ends.length : free
      ends[lane] = to + gap
      laneOf.set(parent, lane)
    }
    const lanes = { laneOf, count: ends.length }
    this.#lanes.set(place, lanes)
    return lanes
  }
}
