import { isRecord, type JsonObject, listOf, recordOf } from '../../../base/record'
import { ownMember } from '../../../openapi/document'
import { dereference } from '../../../openapi/references/resolve-reference'
import { choicesOf } from '../../../openapi/schemas/parts-of'

/** The document before a change, and after it. */
export type BeforeAndAfter = readonly [before: JsonObject, after: JsonObject]

/** Schemas may lead in circles. */
const deepest = 8

/** What went out of a body that stays: headers, media types, and what their schemas lack. */
export function lostFromBody(before: unknown, after: unknown, documents: BeforeAndAfter): string[] {
  if (before === after || isSameReference(before, after)) return []
  const [old, now] = [dereference(before, documents[0]), dereference(after, documents[1])]
  const members = (name: string) => Object.entries(recordOf(ownMember(old, name)))
  const inNow = (name: string, key: string) => ownMember(ownMember(now, name), key)
  const headers = members('headers').flatMap(([key]) => (inNow('headers', key) === undefined ? key : []))
  const contents = members('content').flatMap(([type, media]) => {
    const left = inNow('content', type)
    if (left === undefined) return type
    return ['schema', 'itemSchema'].flatMap((name) =>
      lostFromSchema(ownMember(media, name), ownMember(left, name), documents),
    )
  })
  return [...new Set([...headers, ...contents])]
}

/** Properties and allowed values that a schema had, with the names that lead to them. */
export function lostFromSchema(
  before: unknown,
  after: unknown,
  documents: BeforeAndAfter,
  depth = 0,
): string[] {
  // What both name tells of itself.
  if (before === after || depth > deepest || isSameReference(before, after)) return []
  const [old, now] = [choicesOf(before, documents[0]), choicesOf(after, documents[1])]
  const inBoth = (name: string) => [member(old, name), member(now, name)] as const
  const properties = Object.assign({}, ...now.map((part) => recordOf(part.properties)))
  const gone = old
    .flatMap((part) => Object.entries(recordOf(part.properties)))
    .flatMap(([name, schema]) =>
      Object.hasOwn(properties, name)
        ? lostFromSchema(schema, properties[name], documents, depth + 1).map((part) => `${name} ${part}`)
        : name,
    )
  const [values, left] = inBoth('enum').map(listOf)
  // Without a list, every value is allowed.
  if (left!.length > 0)
    gone.push(...values!.filter((value) => !left!.includes(value)).map((value) => JSON.stringify(value)))
  return [...new Set([...gone, ...lostFromSchema(...inBoth('items'), documents, depth + 1)])]
}

const member = (parts: readonly JsonObject[], name: string): unknown =>
  parts.find((part) => part[name] !== undefined)?.[name]

const isSameReference = (one: unknown, other: unknown): boolean =>
  isRecord(one) && isRecord(other) && one.$ref !== undefined && one.$ref === other.$ref
