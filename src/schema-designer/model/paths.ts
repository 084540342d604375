import { fromMembers, memberNames, membersOf } from '../../base/members'
import { isRecord, type JsonObject } from '../../base/record'
import { moveKey } from './keys'

/** The keys that lead from a schema to a part of it; places in lists are written as "0", "1" and so on. */
export type SchemaPath = readonly string[]

/** What to change in an object: new values by key; undefined takes the key away. */
export type Patch = JsonObject

export const pathEquals = (a: SchemaPath, b: SchemaPath): boolean =>
  a.length === b.length && a.every((key, at) => key === b[at])

export function getAt(root: unknown, path: SchemaPath): unknown {
  let value = root
  for (const key of path) {
    if (Array.isArray(value)) value = value[indexIn(value, key)]
    else value = isRecord(value) && Object.hasOwn(value, key) ? value[key] : undefined
  }
  return value
}

/**
 * The root with another value at the path. What is not on the way to it is shared with the old root, and a change that
 * changes nothing gives the old root itself.
 */
export function setAt(root: unknown, path: SchemaPath, value: unknown): unknown {
  const [key, ...rest] = path
  if (key === undefined) return value ?? root
  const isList = Array.isArray(root)
  const index = isList ? indexIn(root, key) : -1
  if (isList && index < 0) return root
  const old = getAt(root, [key])
  const inner = typeof old === 'object' && old !== null ? old : {}
  const changed = rest.length === 0 ? value : setAt(inner, rest, value)
  if (changed === old) return root
  if (isList) return root.with(index, changed)
  return fromMembers((isRecord(root) ? membersOf(root) : new Map<string, unknown>()).set(key, changed))
}

export function removeAt(root: unknown, path: SchemaPath): unknown {
  const parentPath = path.slice(0, -1)
  const parent = getAt(root, parentPath)
  const key = path.at(-1)
  if (key === undefined) return root
  if (Array.isArray(parent)) {
    const index = indexIn(parent, key)
    return index < 0 ? root : setAt(root, parentPath, parent.toSpliced(index, 1))
  }
  return isRecord(parent) ? setAt(root, parentPath, patched(parent, { [key]: undefined })) : root
}

/** The root with the object at the path patched. */
export function mergeAt(root: unknown, path: SchemaPath, patch: Patch): unknown {
  const target = getAt(root, path)
  return setAt(root, path, patched(isRecord(target) ? target : {}, patch))
}

/** Present keys keep their place, new ones come last; what is required stands above the properties. */
export function patched(object: JsonObject, patch: Patch): JsonObject {
  const members = membersOf(object)
  let isChanged = false
  for (const [key, value] of membersOf(patch)) {
    if (members.get(key) === value && members.has(key) === (value !== undefined)) continue
    isChanged = true
    if (value === undefined) members.delete(key)
    else members.set(key, value)
  }
  if (!isChanged) return object
  const changed = fromMembers(members)
  const isNewList = Array.isArray(patch.required) && object.required === undefined
  const place = isNewList ? memberNames(changed).indexOf('properties') : -1
  return place < 0 ? changed : moveKey(changed, 'required', place)
}

/** The object that has the property, from the path of its `properties`. */
export const objectPathOf = (parentPath: SchemaPath): SchemaPath | undefined =>
  parentPath.at(-1) === 'properties' ? parentPath.slice(0, -1) : undefined

/** -1 for anything but the plain decimal number of a place in the list. */
function indexIn(list: unknown[], key: string): number {
  const index = /^(?:0|[1-9]\d*)$/.test(key) ? Number(key) : -1
  return index < list.length ? index : -1
}
