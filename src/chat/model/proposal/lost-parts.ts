import { isRecord, isText, type JsonObject, listOf, recordOf } from '../../../base/record'
import { ownMember } from '../../../openapi/document'
import type { EndpointLocation } from '../../../openapi/move-operation'
import { formatOperationRef } from '../../../openapi/operation-ref'
import { isStandardMethod } from '../../../openapi/path-item'
import { operationsOf } from '../../../openapi/reading/operations'
import { type BeforeAndAfter, lostFromBody, lostFromSchema } from './lost-from-schema'

/** What a document had before a change and has no more, in words for a list. */
export interface LostParts {
  /** Operations as "METHOD /path", and components by their names. */
  whole: string[]
  /** What went out of something that stays: "GET /pets 404", "Pet nickname", "info description". */
  parts: string[]
}

/**
 * Finds what a change takes away. A value takes the place of all that stood there: whoever writes a path anew with one
 * operation deletes the others, and need not say so.
 */
export function lostParts(before: unknown, after: unknown): LostParts {
  const members = (name: string) => [ownMember(before, name), ownMember(after, name)] as const
  const documents: BeforeAndAfter = [recordOf(before), recordOf(after)]
  const operations = operationsLost(documents)
  const components = componentsLost(...members('components'), documents)
  const others = Object.keys(recordOf(before)).filter((name) => name !== 'paths' && name !== 'components')
  return {
    whole: [...operations.whole, ...components.whole],
    parts: [
      ...operations.parts,
      ...components.parts,
      ...others.flatMap((name) => {
        if (ownMember(after, name) === undefined) return name
        return name === 'security' ? signInLost(...members(name)) : below(name, missingFrom(...members(name)))
      }),
    ],
  }
}

const below = (holder: string, names: string[]) => names.map((name) => `${holder} ${name}`)

function operationsLost(documents: BeforeAndAfter): LostParts {
  const [before, after] = documents
  const lost: LostParts = { whole: [], parts: [] }
  const [old, left] = [before, after].map((document) => recordOf(ownMember(document, 'paths')))
  if (ownMember(before, 'paths') === ownMember(after, 'paths')) return lost
  const refOf = ({ method, path }: EndpointLocation) => formatOperationRef(method, path)
  const kept = new Map(operationsOf(after).map((placed) => [refOf(placed), placed.operation]))
  for (const placed of operationsOf(before)) {
    const ref = refOf(placed)
    const now = kept.get(ref)
    if (now) lost.parts.push(...below(ref, missingWithin(placed.operation, now, documents)))
    else lost.whole.push(ref)
  }
  for (const [path, item] of Object.entries(old!)) {
    const now = ownMember(left, path)
    const ofAll = now === undefined ? [] : missingWithin(recordOf(item), recordOf(now), documents)
    lost.parts.push(
      ...below(
        path,
        ofAll.filter((name) => !isStandardMethod(name)),
      ),
    )
  }
  return lost
}

function componentsLost(before: unknown, after: unknown, documents: BeforeAndAfter): LostParts {
  const lost: LostParts = { whole: [], parts: [] }
  if (before === after) return lost
  for (const [kind, members] of Object.entries(recordOf(before))) {
    const left = ownMember(after, kind)
    lost.whole.push(...missingFrom(members, left))
    if (members === left) continue
    const lostFrom = kind === 'schemas' ? lostFromSchema : lostFromBody
    for (const [name, member] of Object.entries(recordOf(members))) {
      const now = ownMember(left, name)
      if (now !== undefined) lost.parts.push(...below(name, lostFrom(member, now, documents)))
    }
  }
  return lost
}

/** What an operation or a path lacks, its lists, and the bodies that it has. */
function missingWithin(before: JsonObject, after: JsonObject, documents: BeforeAndAfter): string[] {
  if (before === after) return []
  const { requestBody, responses } = after
  return [
    ...missingFrom(before, after),
    ...['parameters', 'responses'].flatMap((name) => missingInside(before[name], after[name])),
    // Without a list of its own, that of the document counts.
    ...(after.security ? signInLost(before.security ?? documents[0].security, after.security) : []),
    ...(requestBody ? below('requestBody', lostFromBody(before.requestBody, requestBody, documents)) : []),
    ...Object.entries(recordOf(before.responses)).flatMap(([status, response]) => {
      const now = ownMember(responses, status)
      return now === undefined ? [] : below(status, lostFromBody(response, now, documents))
    }),
  ]
}

/** A list that is empty, or that has an empty choice, lets everybody in. */
const isOpen = (ways: readonly unknown[]): boolean =>
  ways.length === 0 || ways.some((way) => Object.keys(recordOf(way)).length === 0)

/** Who opens what was closed takes away every way to sign in. */
function signInLost(before: unknown, after: unknown): string[] {
  const [old, left] = [listOf(before), listOf(after)]
  const lost = missingFrom(old, isOpen(left) && !isOpen(old) ? [] : left)
  return below('security', lost.filter(Boolean))
}

/** Of something that is gone as a whole, its holder tells. */
const missingInside = (before: unknown, after: unknown): string[] =>
  after === undefined ? [] : missingFrom(before, after)

/** The members of an object, or the items of a list, that are gone. */
function missingFrom(before: unknown, after: unknown): string[] {
  if (before === after) return []
  if (isRecord(before)) return Object.keys(before).filter((name) => ownMember(after, name) === undefined)
  const left = new Set(listOf(after).map(nameOfItem))
  return listOf(before)
    .map(nameOfItem)
    .filter((name) => !left.has(name))
}

/** Items may have moved in their list. */
function nameOfItem(item: unknown): string {
  if (!isRecord(item)) return String(item)
  const { name, url, $ref } = item
  return [name, url, $ref].find(isText) ?? Object.keys(item).join(' ')
}
