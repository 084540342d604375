import type { JsonObject } from '../base/record'

export const maxDepth = 200
/** What aliases may add, in characters. */
const maxRepeated = 20_000_000
/** For values that come without their text; the largest published documents are smaller. */
const assumedLength = 80_000_000

/**
 * Refuses what can't be written out as a tree: YAML aliases can close a circle, and a few lines of them can stand for
 * gigabytes. Whatever passes may be walked by plain recursion.
 *
 * @param textLength the length of the text that the value was read from: without aliases it never holds more
 * @param known what has passed already; the parts that both share are not walked again
 */
export function assertTree(root: unknown, textLength = assumedLength, known?: unknown): void {
  let left = textLength + maxRepeated
  const take = (value: unknown, before: unknown, ownLength: number, depth: number) => {
    left -= typeof value === 'string' ? ownLength + value.length : ownLength
    if (left < 0) throw new Error('The aliases of the document expand to too much data.')
    if (typeof value !== 'object' || value === null || value === before) return
    const old = (typeof before === 'object' ? before : undefined) as JsonObject | null | undefined
    if (depth > maxDepth) {
      throw new Error(`The document contains itself or is nested over ${maxDepth} levels deep.`)
    }
    if (Array.isArray(value)) for (const [at, item] of value.entries()) take(item, old?.[at], 2, depth + 1)
    else for (const name in value) take((value as JsonObject)[name], old?.[name], name.length + 2, depth + 1)
  }
  take(root, known, 0, 1)
}
