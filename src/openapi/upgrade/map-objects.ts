import type { JsonObject } from '../../base/record'
import { type ReferenceContext, referenceContext } from '../references/context'

/**
 * Rebuilds a document, or a part of it, from the inside out: `change` sees each object with its members done and
 * answers what takes its place. Examples, extensions and other plain data stay as they are, and so does every part
 * without a change. `path` holds the keys that lead to the object, during the call only.
 */
export function mapObjects(
  root: JsonObject,
  change: (node: JsonObject, context: ReferenceContext, path: readonly string[]) => JsonObject,
  start: ReferenceContext = 'document',
): JsonObject {
  const path: string[] = []
  const visit = (value: object, context: ReferenceContext): unknown => {
    let node = value as JsonObject
    for (const key of Object.keys(value)) {
      const member = (value as JsonObject)[key]
      if (typeof member !== 'object' || member === null) continue
      const inner = referenceContext(context, key, member)
      if (inner === 'literal') continue
      path.push(key)
      const changed = visit(member, inner)
      path.pop()
      if (changed === member) continue
      if (node === value) node = (Array.isArray(value) ? [...value] : { ...value }) as JsonObject
      node[key] = changed
    }
    return Array.isArray(node) ? node : change(node, context, path)
  }
  return visit(root, start) as JsonObject
}
