/**
 * Keeps highlighted HTML in memory, dropping the oldest entries until both the entry count and the
 * summed lengths have room.
 */
const mostEntries = 64
const mostUnits = 1_000_000
const longestEntry = 250_000

/** Coloured code of the whole page, first in, first out. */
const entries = new Map<string, string>()
let units = 0

/**
 * JSON keeps the two parts distinct, so no two pairs share a key.
 */
export const codeKey = (code: string, language: string): string => JSON.stringify([code, language])

export const cachedHtml = (key: string): string | undefined => entries.get(key)

export function cacheHtml(key: string, html: string): void {
  const size = key.length + html.length
  if (size > longestEntry) return
  // Dropping the same key first keeps `units` from counting it twice.
  drop(key)
  for (const oldest of entries.keys()) {
    if (entries.size < mostEntries && units + size <= mostUnits) break
    drop(oldest)
  }
  entries.set(key, html)
  units += size
}

function drop(key: string) {
  const html = entries.get(key)
  if (html === undefined) return
  entries.delete(key)
  units -= key.length + html.length
}
