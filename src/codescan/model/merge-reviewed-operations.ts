/*
 * Carries the edits of a review over into a base document. For an operation that was scanned,
 * reviewed and is in both documents, it compares the scan's record with the reviewed one field by
 * field, and takes a field from the reviewed document where the two records differ. Parameters,
 * bodies and responses are laid over what the base has, so details that the review does not
 * mention survive. Components are united afterwards, and a contradiction there throws.
 */
import { canonicalJson } from '../../base/canonical-json'
import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import type {
  Components,
  MediaType,
  OpenApiDocument,
  Operation,
  Parameter,
  RequestBody,
  Response,
} from '../../openapi/document'
import { ownMember, setMember } from '../../openapi/document'
import { getOperation, withOperation } from '../../openapi/path-item'
import { isReference } from '../../openapi/references/resolve-reference'
import { responseEntries } from './media-lists'
import type { ScanOperation } from './records'

/**
 * Brings what a review has changed into the document: nothing that it left alone, and no operation that the document
 * does not have.
 */
export function mergeReviewedOperations(
  base: OpenApiDocument,
  reviewed: OpenApiDocument,
  scanned: readonly ScanOperation[],
  reviewedOperations: readonly ScanOperation[],
): OpenApiDocument {
  const keyOf = ({ method, path }: ScanOperation) => `${method.toLowerCase()} ${path}`
  const before = new Map(scanned.map((operation) => [keyOf(operation), operation]))
  // A copy, because `setMember` below writes into it and the caller's `base.paths` must keep its
  // entries.
  const paths = { ...base.paths }
  for (const operation of reviewedOperations) {
    const { method, path } = operation
    const old = before.get(keyOf(operation))
    const current = getOperation(ownMember(paths, path), method)
    const wanted = getOperation(ownMember(reviewed.paths, path), method)
    // An operation missing from the earlier scan, the base or the reviewed document is passed
    // over, so nothing is added here.
    if (!old || !current || !wanted) continue
    setMember(
      paths,
      path,
      withOperation(paths[path], method, mergeOperation(current, wanted, old, operation)),
    )
  }
  const components = mergeComponents(base.components, reviewed.components)
  return { ...base, paths, ...(Object.keys(components).length > 0 && { components }) }
}

function mergeOperation(
  current: Operation,
  wanted: Operation,
  before: ScanOperation,
  after: ScanOperation,
): Operation {
  const merged = { ...current }
  // The records decide whether a field changed; the value itself comes from the reviewed document.
  // If `before.summary` equals `after.summary`, the base keeps its own summary, even where the
  // reviewed document has another.
  const take = <Name extends keyof ScanOperation & string>(name: Name, value: () => unknown) => {
    if (JSON.stringify(before[name]) === JSON.stringify(after[name])) return
    const taken = value()
    // A field that the review has emptied is removed, not left behind as an undefined member.
    if (taken === undefined) delete merged[name]
    else merged[name] = taken
  }
  take('summary', () => wanted.summary)
  take('operationId', () => wanted.operationId)
  take('tags', () => wanted.tags)
  take('security', () => wanted.security)
  take('servers', () => wanted.servers)
  take('parameters', () => wanted.parameters && overlaidParameters(current.parameters, wanted.parameters))
  take('requestBody', () => wanted.requestBody && overlaidBody(current.requestBody, wanted.requestBody))
  take('responses', () => {
    const own = recordOf(current.responses)
    const known = new Set(responseEntries(own).map(([status]) => status))
    // The statuses are the wanted ones, and members of the base that are no status stay. With 200,
    // 404 and `x-note` in the base and 200 and 201 wanted, the result has 200, 201 and `x-note`.
    return {
      ...mapOf(wanted.responses, (response, status) =>
        overlaidBody(ownMember(own, status) as Response, response),
      ),
      ...Object.fromEntries(Object.entries(own).filter(([name]) => !known.has(name))),
    }
  })
  return merged
}

const mapOf = <Value, Result>(
  map: Record<string, Value> | undefined,
  change: (value: Value, name: string) => Result,
): Record<string, Result> =>
  Object.fromEntries(Object.entries(map ?? {}).map(([name, value]) => [name, change(value, name)]))

const overlaidParameters = (current: unknown, wanted: Parameter[]): Parameter[] =>
  wanted.map((parameter) => {
    // Name and place together identify a parameter: `id` in the path and `id` in the query are
    // two.
    const same = listOf(current).find(
      (one) => isRecord(one) && one.name === parameter.name && one.in === parameter.in,
    )
    return { ...recordOf(same), ...parameter }
  })

/** A request's or a response's: its media types are the wanted ones, each keeping what else it had. */
function overlaidBody<Body extends RequestBody | Response>(current: Body | undefined, wanted: Body): Body {
  if (isReference(current) || isReference(wanted)) return wanted
  const { content: had, ...rest } = recordOf(current)
  // Media types that are not wanted are dropped; without wanted content, the old content goes as
  // well.
  const content =
    wanted.content &&
    mapOf(wanted.content, (media: MediaType, type) => ({ ...recordOf(ownMember(had, type)), ...media }))
  return { ...rest, ...wanted, ...(content && { content }) } as Body
}

function mergeComponents(base: Components | undefined, reviewed: Components | undefined): Components {
  const components: JsonObject = { ...base }
  for (const [section, entries] of Object.entries(reviewed ?? {})) {
    const merged: JsonObject = { ...recordOf(components[section]) }
    for (const [name, value] of Object.entries(recordOf(entries))) {
      // A review may have found out more of how callers sign in.
      const known =
        section === 'securitySchemes' ? { ...recordOf(value), ...recordOf(merged[name]) } : merged[name]
      // A sign-in scheme may gain members but not change any: `{type: 'http'}` accepts `{type:
      // 'http', scheme: 'bearer'}`, whereas another `type` throws. In other sections an existing
      // entry has to be equal.
      if (Object.hasOwn(merged, name) && canonicalJson(known) !== canonicalJson(value)) {
        throw new Error(`Conflicting OpenAPI component: ${section}/${name}`)
      }
      setMember(merged, name, value)
    }
    components[section] = merged
  }
  return components
}
