import { isRecord } from '../../base/record'
import { valueAt } from '../json-pointer'
import { parseYaml } from '../parse-spec'
import type { Entry } from './entry'
import { rootPlace } from './find-place'
import { type Collection, type Place, placeOf, readCollection } from './read-collection'
import { sameValue } from './same-value'
import { memberNames } from './write-value'

/** Shorter pieces are parsed whole. */
const shortPiece = 2000

/**
 * Whether a large text holds `after`, given that it held `before` and that all they share was left alone: reads only
 * what changed. False also where it can't tell.
 */
export function holdsChange(text: string, before: unknown, after: unknown): boolean {
  return holds(text, rootPlace(text), before, after)
}

function holds(text: string, place: Place, before: unknown, after: unknown): boolean {
  const collection = readCollection(text, place)
  if (!collection || typeof after !== 'object' || after === null) return false
  const keys = isRecord(after) ? memberNames(after) : Object.keys(after)
  const { kind, entries } = collection
  if (entries.length !== keys.length || (kind === 'list') !== Array.isArray(after)) return false
  return entries.every((entry, index) => {
    const key = kind === 'list' ? String(index) : entry.key!
    const wanted = valueAt(after, [key])
    const old = valueAt(before, [key])
    if (wanted === undefined) return false
    if (wanted === old) return true
    const isLong = entry.end - entry.start > shortPiece
    return (
      (isLong && holds(text, placeOf(collection, entry), old, wanted)) ||
      isEntry(text, collection, entry, wanted)
    )
  })
}

function isEntry(
  text: string,
  { kind, layout, indent }: Collection,
  { key, start, end }: Entry,
  value: unknown,
) {
  const source = text.slice(start, end)
  const [open, close] = layout === 'block' ? [indent, '\n'] : kind === 'list' ? ['[', ']'] : ['{', '}']
  try {
    const read = parseYaml(open + source + close)
    return sameValue(valueAt(read, [key ?? '0']), value, false)
  } catch {
    return false // It may hold an alias.
  }
}
