import { isRecord, type JsonObject, recordOf } from '../../base/record'
import { fragmentTo } from '../../openapi/json-pointer'
import { pageOf, sizeOf } from './answer-size'

/** A part of the document, and the keys that lead to it. */
export interface Part {
  name: string
  value: unknown
  keys: readonly string[]
}

/** From here on a part that is cut still tells something. */
const usefulRoom = 1000

const referenceTo = (keys: readonly string[]) => ({ $ref: `#${fragmentTo(keys)}` })

/** Whether nothing of the part at these keys was written. */
export const isReferenceTo = (keys: readonly string[], written: unknown): boolean =>
  recordOf(written).$ref === referenceTo(keys).$ref

/** What a part takes at least: a reference, unless it is shorter itself. */
export const leastOf = ({ name, value, keys }: Part): number =>
  name.length + 4 + Math.min(sizeOf(value), sizeOf(referenceTo(keys)))

const leastOfAll = (parts: readonly Part[]): number => parts.reduce((sum, part) => sum + leastOf(part), 0)

/** Parts by their names. Short ones go first: one that is long must not push out all others. */
export function partsWithin(parts: readonly Part[], room: number): JsonObject {
  const fitted = new Map<string, unknown>(parts.map(({ name }) => [name, undefined]))
  let left = room
  let reserved = leastOfAll(parts)
  const bySize = parts.map((part) => ({ part, size: sizeOf(part.value) })).sort((a, b) => a.size - b.size)
  for (const [at, { part }] of bySize.entries()) {
    reserved -= leastOf(part)
    const share = left / (parts.length - at)
    const { name, value, keys } = part
    const written = partWithin(value, keys, (share > usefulRoom ? share : left - reserved) - name.length - 4)
    fitted.set(name, written)
    left -= sizeOf(written) + name.length + 4
  }
  return Object.fromEntries(fitted)
}

/** A part as far as there is room. What is too long in it becomes a reference to where it stands: get_schema reads these. */
export function partWithin(value: unknown, keys: readonly string[], room: number): unknown {
  if (sizeOf(value) <= room) return value
  const inner = partsOf(value, keys)
  if (inner.length === 0 || leastOfAll(inner) > room) return referenceTo(keys)
  const parts = partsWithin(inner, room)
  return Array.isArray(value) ? Object.values(parts) : parts
}

const partsOf = (value: unknown, keys: readonly string[]): Part[] =>
  Array.isArray(value) || isRecord(value)
    ? Object.entries(value).map(([name, part]) => ({ name, value: part, keys: [...keys, name] }))
    : []

/** The same for a part that somebody asks for by name: where even its outline is too long, it comes in pages. */
export function pagedPart(value: unknown, keys: readonly string[], from: number, room: number) {
  if (typeof value === 'string' && value.length > room) {
    const next = from + room
    return { value: value.slice(from, next), total: value.length, ...(next < value.length && { next }) }
  }
  const inner = partsOf(value, keys)
  if (from === 0 && (sizeOf(value) <= room || leastOfAll(inner) <= room)) {
    return { value: partWithin(value, keys, room) }
  }
  const outlined = inner.map((part): [string, unknown] => [
    part.name,
    partWithin(part.value, part.keys, room / 10),
  ])
  const { items, ...page } = pageOf(outlined, from, { room })
  return { value: Array.isArray(value) ? items.map(([, item]) => item) : Object.fromEntries(items), ...page }
}
