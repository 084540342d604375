import { isRecord, recordOf } from '../../base/record'
import { type OpenApiDocument, ownMember } from '../../openapi/document'
import { renameSchema } from '../../openapi/edit/rename-schema'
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
  let [now, then] = [theirs, before]
  for (const name of new Set([...inCode.keys(), ...byHand.keys()])) {
    const [called, own] = [inCode, byHand].map((names) => names.get(name) ?? name) as [string, string]
    const isClear =
      Object.hasOwn(schemasOf(ours), own) &&
      !Object.hasOwn(schemasOf(ours), called) &&
      Object.hasOwn(schemasOf(now), called) &&
      !Object.hasOwn(schemasOf(now), own)
    if (!isClear) continue
    now = renameSchema(now, called, own)
    if (own !== name) then = renameSchema(then, name, own)
  }
  return [now, then]
}

/** The schemas that have another name in `after`: the same places refer to it, and it has the same members. */
function renamedSchemas(before: OpenApiDocument, after: OpenApiDocument): Map<string, string> {
  const [old, now] = [schemasOf(before), schemasOf(after)]
  const isGone = (name: string) => !Object.hasOwn(now, name)
  const isNew = (name: string) => !Object.hasOwn(old, name)
  const found = new Map<string, string>()
  if (!Object.keys(old).some(isGone) || !Object.keys(now).some(isNew)) return found
  const seen = new Set<string>()
  const compare = (one: unknown, other: unknown): void => {
    if (isReference(one) && isReference(other)) {
      const [from, to] = [one, other].map(({ $ref }) => referredSchema($ref))
      if (from === undefined || to === undefined || seen.has(from)) return
      const [schema, next] = [ownMember(old, from), ownMember(now, to)]
      const isRenamed = isGone(from) && isNew(to) && isAlike(schema, next)
      if (from !== to && !isRenamed) return
      seen.add(from)
      if (isRenamed && ![...found.values()].includes(to)) found.set(from, to)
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
  const [own, others] = [one, other].map((schema) => Object.keys(recordOf(recordOf(schema).properties)))
  const shared = own!.filter((name) => others!.includes(name))
  return shared.length * 2 >= Math.min(own!.length, others!.length)
}
