/** An agent reads every character that it gets. */
export const longestAnswer = 30_000

export const fromParameter = {
  type: 'integer',
  minimum: 0,
  description: 'Where to go on: the "next" of the answer before.',
}

/** An answer that goes on after this page. */
export interface Page<Item> {
  total: number
  items: Item[]
  /** Absent at the end. */
  next?: number
}

export const sizeOf = (value: unknown): number => JSON.stringify(value)?.length ?? 0

/** As many of the items as an answer has room for, but one at least. */
export function pageOf<Item>(
  all: readonly Item[],
  from: unknown = 0,
  { room = longestAnswer - 5_000, most = Number.POSITIVE_INFINITY } = {},
): Page<Item> {
  const items: Item[] = []
  const start = Number(from)
  let left = room
  for (const item of all.slice(start, start + most)) {
    left -= sizeOf(item) + 1
    if (left < 0 && items.length > 0) break
    items.push(item)
  }
  const next = start + items.length
  return { total: all.length, items, ...(next < all.length && { next }) }
}

/** The beginning of a text that takes no more room than this once it is written as JSON. */
export function startWithin(text: string, room: number): string {
  let start = text.slice(0, room)
  for (let size = sizeOf(start); size > room + 2; size = sizeOf(start)) {
    start = start.slice(0, Math.floor((start.length * room) / size))
  }
  return start
}

/** A text by its lines, with a word on how to get the rest. */
export function textPage(text: string, from: unknown = 0): string[] {
  const lines = text.split('\n')
  const { items, next } = pageOf(lines, from)
  const page = items.join('\n').slice(0, longestAnswer - 1000)
  return next === undefined
    ? [page]
    : [page, `Lines ${Number(from) + 1} to ${next} of ${lines.length}. Go on with "from": ${next}.`]
}
