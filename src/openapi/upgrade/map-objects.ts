import { isRecord, type JsonObject } from '../../base/record'
import type { Steps } from '../../base/steps'
import { setMember } from '../document'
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
  startPath: readonly string[] = [],
): JsonObject {
  const path = [...startPath]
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

/** The same for who can wait: operations and schemas are done one by one. */
export function* mapObjectsInSteps(
  root: JsonObject,
  change: Parameters<typeof mapObjects>[1],
  start: ReferenceContext = 'document',
  path: readonly string[] = [],
): Steps<JsonObject> {
  const changed = { ...root }
  for (const [key, member] of Object.entries(root)) {
    const context = referenceContext(start, key, member)
    if (context === 'literal' || typeof member !== 'object' || member === null) continue
    yield
    const inner = [...path, key]
    const isOpened = isRecord(member) && inner.length < (inner[0] === 'components' ? 3 : 2)
    const done = isOpened
      ? yield* mapObjectsInSteps(member, change, context, inner)
      : mapObjects(member as JsonObject, change, context, inner)
    setMember(changed, key, done)
  }
  return change(changed, start, path)
}
