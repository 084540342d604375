import { isRecord, isText } from '../../base/record'

const mostReviews = 20
const longestText = 2_000_000

/** The reviews under a key of the browser's storage, the one that was used last at the end. */
export function readStoredMap<Entry>(
  storageKey: string,
  isValid: (entry: Record<string, unknown>) => boolean,
): Map<string, Entry> {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(storageKey) ?? '[]')
    if (!Array.isArray(stored)) return new Map()
    return new Map(
      stored
        .slice(-mostReviews)
        .filter(
          (pair): pair is [string, Entry] =>
            Array.isArray(pair) &&
            pair.length === 2 &&
            isText(pair[0]) &&
            isRecord(pair[1]) &&
            isValid(pair[1]),
        ),
    )
  } catch {
    return new Map()
  }
}

/** Where room is short, the reviews that were used longest ago go first. */
export function writeStoredMap(storageKey: string, map: ReadonlyMap<string, unknown>): void {
  for (let pairs = [...map].slice(-mostReviews); pairs.length > 0; pairs = pairs.slice(1)) {
    const text = JSON.stringify(pairs)
    if (text.length > longestText && pairs.length > 1) continue
    try {
      localStorage.setItem(storageKey, text)
      return
    } catch {
      // Full: what is left may fit.
    }
  }
  try {
    localStorage.removeItem(storageKey)
  } catch {
    // Storage is switched off; the page goes on with what it holds in memory.
  }
}

/** Makes an entry the one that was used last. */
export function keepInMap<Entry>(storageKey: string, map: Map<string, Entry>, key: string, entry: Entry) {
  map.delete(key)
  map.set(key, entry)
  for (const oldest of [...map.keys()].slice(0, -mostReviews)) map.delete(oldest)
  writeStoredMap(storageKey, map)
}
