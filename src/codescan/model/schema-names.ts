/*
 * Pairs schemas of two documents by walking their paths in step and noting where a reference leads
 * to a schema under another name. Each side is compared with the earlier state this way, and the
 * code's new and earlier documents are then rewritten to use the user's names. A rename that can't
 * be settled without a clash is left as it is.
 */
import { isRecord, recordOf } from '../../base/record'
import { type OpenApiDocument, ownMember } from '../../openapi/document'
import { fragmentKeys, fragmentTo } from '../../openapi/json-pointer'
import { isReference } from '../../openapi/references/resolve-reference'
import { referredSchema } from './named-schemas'

const schemasOf = ({ components }: OpenApiDocument) => recordOf(components?.schemas)

/**
 * What the code says now and said before, with the names that the user's document has for its schemas: others may refer
 * to these, whatever the code calls its classes lately.
 */
export function inOwnNames(
  ours: OpenApiDocument,
  theirs: OpenApiDocument,
  before: OpenApiDocument,
): [theirs: OpenApiDocument, before: OpenApiDocument] {
  const [inCode, byHand] = [renamedSchemas(before, theirs), renamedSchemas(before, ours)]
  const [now, then] = [new Map<string, string>(), new Map<string, string>()]
  for (const name of new Set([...inCode.keys(), ...byHand.keys()])) {
    // With `Pet` before, `Animal` in the code and `Pet` kept by the user, `called` is `Animal` and
    // `own` is `Pet`, so `Animal` turns back into `Pet`.
    const [called, own] = [inCode, byHand].map((names) => names.get(name) ?? name) as [string, string]
    // Each name must exist on its own side only, or renaming would merge two schemas. This also
    // drops a pair where both sides chose the same name.
    const isClear =
      Object.hasOwn(schemasOf(ours), own) &&
      !Object.hasOwn(schemasOf(ours), called) &&
      Object.hasOwn(schemasOf(theirs), called) &&
      !Object.hasOwn(schemasOf(theirs), own)
    if (!isClear) continue
    now.set(called, own)
    if (own !== name) then.set(name, own)
  }
  return [withNames(theirs, now), withNames(before, then)]
}

/** The document with other names for some of its schemas: a program may rename hundreds at once. */
function withNames(document: OpenApiDocument, names: ReadonlyMap<string, string>): OpenApiDocument {
  if (names.size === 0) return document
  const nameOf = (name: string) => names.get(name) ?? name
  // One pass over the text looks up each reference once, so swapped names don't chain. Whatever
  // follows the name in a pointer is kept.
  const text = JSON.stringify(document).replace(
    /"#(\/components\/schemas\/[^"]+)"/g,
    (own, pointer: string) => {
      const keys = fragmentKeys(pointer)
      const name = names.get(keys[2]!)
      return name === undefined ? own : JSON.stringify(`#${fragmentTo(keys.with(2, name))}`)
    },
  )
  const renamed = JSON.parse(text) as OpenApiDocument
  const schemas = Object.entries(schemasOf(renamed)).map(([name, schema]) => [nameOf(name), schema])
  return { ...renamed, components: { ...renamed.components, schemas: Object.fromEntries(schemas) } }
}

/** The schemas that have another name in `after`: the same places refer to it, and it has the same members. */
function renamedSchemas(before: OpenApiDocument, after: OpenApiDocument): Map<string, string> {
  const [old, now] = [schemasOf(before), schemasOf(after)]
  const isGone = (name: string) => !Object.hasOwn(now, name)
  const isNew = (name: string) => !Object.hasOwn(old, name)
  const found = new Map<string, string>()
  if (!Object.keys(old).some(isGone) || !Object.keys(now).some(isNew)) return found
  const [seen, taken] = [new Set<string>(), new Set<string>()]
  const compare = (one: unknown, other: unknown): void => {
    if (isReference(one) && isReference(other)) {
      const [from, to] = [one, other].map(({ $ref }) => referredSchema($ref))
      if (from === undefined || to === undefined || seen.has(from)) return
      const [schema, next] = [ownMember(old, from), ownMember(now, to)]
      const isRenamed = isGone(from) && isNew(to) && isAlike(schema, next)
      // Returns before the name is marked as seen, so another place that refers to it may still
      // find its match.
      if (from !== to && !isRenamed) return
      // Marked before descending, or a schema that refers to itself would never end.
      seen.add(from)
      if (isRenamed && !taken.has(to)) {
        taken.add(to)
        found.set(from, to)
      }
      compare(schema, next)
    } else if (Array.isArray(one) && Array.isArray(other)) {
      for (const [index, item] of one.entries()) compare(item, other[index])
    } else if (isRecord(one) && isRecord(other)) {
      for (const [name, value] of Object.entries(one)) compare(value, ownMember(other, name))
    }
  }
  compare(before.paths, after.paths)
  return found
}

function isAlike(one: unknown, other: unknown): boolean {
  // Half of the smaller set of property names must be shared: with 4 and 3 names, 2 are enough and
  // 1 isn't. Without properties on one side, the place alone decides.
  const [own, others] = [one, other].map((schema) => Object.keys(recordOf(recordOf(schema).properties)))
  const shared = own!.filter((name) => others!.includes(name))
  return shared.length * 2 >= Math.min(own!.length, others!.length)
}
