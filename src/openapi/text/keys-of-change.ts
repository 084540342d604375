import { isOrderKnown } from '../../base/members'
import type { JsonObject } from '../../base/record'

/**
 * The keys that lead to the innermost object or list with all changes in it, where unchanged parts are shared. Nothing
 * unless both values are objects, or lists, with something in them: an empty one looks the same everywhere.
 */
export function keysOfChange(before: unknown, after: unknown): string[] | undefined {
  if (!isCollection(before) || !isCollection(after) || Array.isArray(before) !== Array.isArray(after)) {
    return undefined
  }
  const names = Object.keys(before)
  if (names.length === 0) return undefined
  // Members like "10" may have moved, which these names don't tell.
  if (isOrderKnown(after) || names.join('\n') !== Object.keys(after).join('\n')) return []
  const [key, ...more] = names.filter((name) => before[name] !== after[name])
  if (key === undefined || more.length > 0) return []
  const inner = keysOfChange(before[key], after[key])
  return inner ? [key, ...inner] : []
}

const isCollection = (value: unknown): value is JsonObject => typeof value === 'object' && value !== null
