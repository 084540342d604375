import { type Collection, type Place, placeOf, readCollection } from './read-collection'

/**
 * Finds the lines, from 1, on which the values at the end of keys begin; or as near to them as the text can be read.
 * What one search has read serves the next ones.
 */
export function lineFinder(text: string): (keys: readonly string[]) => number {
  const root: Place = { start: 0, end: text.length, holder: 'root', layout: 'block', indent: '' }
  const read = new Map<number, Collection | undefined>()
  const collectionAt = (place: Place) => {
    if (!read.has(place.start)) read.set(place.start, readCollection(text, place))
    return read.get(place.start)
  }
  const lineEnds: number[] = []
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) lineEnds.push(at)

  return (keys) => {
    let place = root
    let offset = 0
    for (const key of keys) {
      const collection = collectionAt(place)
      const entry = collection?.entries.find((each, index) => (each.key ?? String(index)) === key)
      if (!collection || !entry) break
      offset = entry.start
      place = placeOf(collection, entry)
    }
    const above = lineEnds.findIndex((end) => end >= offset)
    return (above < 0 ? lineEnds.length : above) + 1
  }
}
