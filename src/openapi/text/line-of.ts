import { type Place, placeOf, readCollection } from './read-collection'

/** The line, from 1, on which the value at the end of the keys begins; or as near to it as the text can be read. */
export function lineOf(text: string, keys: readonly string[]): number {
  let place: Place = { start: 0, end: text.length, holder: 'root', layout: 'block', indent: '' }
  let offset = 0
  for (const key of keys) {
    const collection = readCollection(text, place)
    const entry = collection?.entries.find((each, index) => (each.key ?? String(index)) === key)
    if (!collection || !entry) break
    offset = entry.start
    place = placeOf(collection, entry)
  }
  return text.slice(0, offset).split('\n').length
}
