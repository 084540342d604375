import { type Place, placeOf, readCollection } from './read-collection'

/** The whole document, behind a byte-order mark, directives and "---". */
export function rootPlace(text: string): Place {
  const start = /^\uFEFF?(?:(?:[%#].*|[ \t]*)\r?\n)*---(?=\s|$)|^\uFEFF?/.exec(text)![0].length
  return { start, end: text.length, holder: 'root', layout: 'block', indent: '' }
}

/**
 * Where the keys lead to from a place.
 *
 * @param trustsLines see `readFlow`
 */
export function findPlace(
  text: string,
  from: Place,
  keys: readonly string[],
  trustsLines = false,
): Place | undefined {
  let place = from
  for (const key of keys) {
    const collection = readCollection(text, place, trustsLines)
    const entry =
      collection?.kind === 'list'
        ? collection.entries[Number(key)]
        : collection?.entries.findLast((member) => member.key === key)
    if (!collection || !entry) return undefined
    place = placeOf(collection, entry)
  }
  return place
}
