import type { Entry } from '../../openapi/text/entry'
import { findEntry, rootPlace } from '../../openapi/text/find-place'
import { readCollection } from '../../openapi/text/read-collection'
import { notationOf } from './editor-mode'
import { TextLines } from './text-lines'
import type { TextRange } from './text-range'

export interface LocateRequest {
  text: string
  /** The keys that lead to each place, positions in lists included. */
  paths: readonly (readonly string[])[]
}

/** Finds what keys lead to, in texts of any length. */
export function entryFinder(text: string): (keys: readonly string[]) => Entry | undefined {
  const root = rootPlace(text)
  const isJson = notationOf(text, 'yaml') === 'json'
  // Many lie in the same few objects, some of them megabytes long.
  const known = new Map<number, ReturnType<typeof readCollection>>()
  const read: typeof readCollection = (_, place, trustsLines) => {
    if (!known.has(place.start)) known.set(place.start, readCollection(text, place, trustsLines))
    return known.get(place.start)
  }
  return (keys) => findEntry(text, root, keys, isJson, read)?.entry
}

/** Where keys and list items stand; null for what the text does not have. */
export function locate({ text, paths }: LocateRequest, find = entryFinder(text)): (TextRange | null)[] {
  const lines = new TextLines(text)
  return paths.map((keys) => {
    const entry = find(keys)
    if (!entry) return null
    // A reference is wrong as a whole, of all else the name says enough.
    const isWhole = entry.key === undefined || entry.key === '$ref'
    const start = lines.positionAt(entry.start)
    const end = lines.positionAt(isWhole ? entry.end : entry.value - 1)
    const isOneLine = end.line === start.line && end.column > start.column
    return { ...start, endLine: start.line, endColumn: isOneLine ? end.column : start.column + 1 }
  })
}
