import { isRecord, type JsonObject } from '../../../base/record'
import { isStandardMethod } from '../../../openapi/path-item'
import type { PatchOp } from '../cards'

/** Models write "GET" where a path has the key "get", and no tool would find that operation. */
export function withPlainMethods(change: PatchOp): PatchOp {
  const { path, value } = change
  if (!['paths', 'webhooks'].includes(path[0]!) || path.length > 2 || !isRecord(value)) return change
  return { ...change, value: path.length === 1 ? mapValues(value, plainItem) : plainItem(value) }
}

const mapValues = (object: JsonObject, map: (value: unknown) => unknown): JsonObject =>
  Object.fromEntries(Object.entries(object).map(([key, value]) => [key, map(value)]))

function plainItem(item: unknown): unknown {
  if (!isRecord(item)) return item
  const plainKey = (key: string) =>
    isStandardMethod(key) && !Object.hasOwn(item, key.toLowerCase()) ? key.toLowerCase() : key
  return Object.fromEntries(Object.entries(item).map(([key, value]) => [plainKey(key), value]))
}
