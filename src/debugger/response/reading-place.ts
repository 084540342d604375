import type { DebugResponse } from '../../request/model/debug-response'
import type { Folds } from '../../request/model/preview/preview-tree'

/** Where somebody is in an answer, and what they have opened of it. */
export interface ReadingPlace {
  tab?: string
  /** Of its text, in pixels. */
  textTop?: number
  /** Of the tree that is made of it. */
  treeTop?: number
  folds?: Folds
}

const places = new WeakMap<DebugResponse, ReadingPlace>()

/** The view of an answer goes when another request is looked at, and finds its reader where they were. */
export function readingPlaceOf(answer: DebugResponse): ReadingPlace {
  const place = places.get(answer) ?? {}
  places.set(answer, place)
  return place
}

/** Whoever sends again watches the same place of the next answer. */
export function keepReadingPlace(before: DebugResponse, now: DebugResponse): void {
  const place = places.get(before)
  if (place && !places.has(now)) places.set(now, { ...place })
}
