import type { Entry } from './entry'
import { type Collection, type Place, placeOf, readCollection } from './read-collection'

/** The whole document, behind a byte-order mark, directives and "---". */
export function rootPlace(text: string): Place {
  const start = /^\uFEFF?(?:(?:[%#].*|[ \t]*)\r?\n)*---(?=\s|$)|^\uFEFF?/.exec(text)![0].length
  return { start, end: text.length, holder: 'root', layout: 'block', indent: '' }
}

export interface FoundEntry {
  collection: Collection
  entry: Entry
}

/**
 * The entry that the keys lead to from a place; there must be one key at least.
 *
 * @param trustsLines see `readFlow`
 * @param read may remember what it has read
 */
export function findEntry(
  text: string,
  from: Place,
  keys: readonly string[],
  trustsLines = false,
  read = readCollection,
): FoundEntry | undefined {
  let place = from
  let found: FoundEntry | undefined
  for (const key of keys) {
    const collection = read(text, place, trustsLines)
    const entry =
      collection?.kind === 'list'
        ? collection.entries[Number(key)]
        : collection?.entries.findLast((member) => member.key === key)
    if (!collection || !entry) return undefined
    found = { collection, entry }
    place = placeOf(collection, entry)
  }
  return found
}

/** Where the keys lead to from a place. */
export function findPlace(
  text: string,
  from: Place,
  keys: readonly string[],
  trustsLines = false,
): Place | undefined {
  if (keys.length === 0) return from
  const found = findEntry(text, from, keys, trustsLines)
  return found && placeOf(found.collection, found.entry)
}
