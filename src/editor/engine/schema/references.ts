/*
 * Finds the schema that a reference string means within one root document. The part before "#"
 * picks a schema by its `$id`, or the root when it is empty; the part behind it is a JSON pointer
 * or the name of an anchor. Ids and anchors come from an index that one walk over the root builds
 * at the first lookup. The index is kept by the identity of the root object, so a root that is
 * changed in place keeps its old index.
 */
import { isRecord, type JsonObject } from '../../../base/record'
import { resolveLocalPointer } from '../../../openapi/references/local-reference'
import type { JsonSchema } from './json-schema'

interface SchemaIndex {
  byId: Map<string, JsonObject>
  byAnchor: Map<string, JsonObject>
}

const indexes = new WeakMap<JsonObject, SchemaIndex>()

/** The schema that a reference leads to; undefined when it leads nowhere or to another document. */
export function lookUpReference(reference: string, root: JsonObject): JsonSchema | undefined {
  // An empty string leads nowhere, while "#" has an empty address and an empty fragment and so
  // leads to the root itself.
  if (reference === '') return undefined
  const hash = reference.indexOf('#')
  const address = hash === -1 ? reference : reference.slice(0, hash)
  const fragment = hash === -1 ? '' : reference.slice(hash + 1)
  const { byId, byAnchor } = indexOf(root)
  const target = address === '' ? root : (byId.get(resolveId(address, textOf(root.$id))) ?? byId.get(address))
  if (!target || fragment === '') return target
  if (!fragment.startsWith('/')) {
    // The bare name is the fallback; under it stands the schema that the walk met last with that
    // anchor, whatever its id.
    return byAnchor.get(`${address}#${fragment}`) ?? byAnchor.get(`#${fragment}`)
  }
  const found = resolveLocalPointer(`#${fragment}`, target)
  return isRecord(found) || typeof found === 'boolean' ? found : undefined
}

function indexOf(root: JsonObject): SchemaIndex {
  const known = indexes.get(root)
  if (known) return known
  const index: SchemaIndex = { byId: new Map(), byAnchor: new Map() }
  const seen = new Set<unknown>()
  const visit = (value: unknown, base: string) => {
    // Ends the walk on objects that contain themselves. A shared object is indexed once, with the
    // base of its first visit.
    if (typeof value !== 'object' || value === null || seen.has(value)) return
    seen.add(value)
    let ownBase = base
    if (isRecord(value)) {
      const id = textOf(value.$id)
      if (id) {
        ownBase = resolveId(id, base)
        index.byId.set(ownBase, value)
      }
      const anchor = textOf(value.$anchor) || textOf(value.$dynamicAnchor)
      if (anchor) {
        index.byAnchor.set(`${ownBase}#${anchor}`, value)
        index.byAnchor.set(`#${anchor}`, value)
      }
    }
    for (const member of Object.values(value)) visit(member, ownBase)
  }
  visit(root, '')
  indexes.set(root, index)
  return index
}

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '')

const resolveId = (id: string, base: string): string =>
  base !== '' && URL.canParse(id, base) ? new URL(id, base).href : id
