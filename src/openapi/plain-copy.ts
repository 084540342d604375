import { assertTree } from './tree-limits'

/** The value as a text would hold it: a copy of its own, without members that are undefined. */
export function plainCopy<T>(value: T): T {
  assertTree(value, 0)
  return JSON.parse(JSON.stringify(value ?? null))
}
