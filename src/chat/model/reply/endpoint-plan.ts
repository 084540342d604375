import { isRecord } from '../../../base/record'
import type { EndpointLocation } from '../../../openapi/move-operation'
import { isSameOperation } from '../../../openapi/operation-ref'
import { isMethodToken, isStandardMethod, listOperationMethods } from '../../../openapi/path-item'
import { findOperation } from '../../../openapi/reading/operations'
import type { PatchOp } from '../cards'

const mostPlanned = 500

/** An operation that the assistant is to design. */
export interface PlannedEndpoint extends EndpointLocation {
  /** It was there already, and was only changed: its being there is no success. */
  edited?: true
}

const isPlanned = (value: unknown): value is EndpointLocation =>
  isRecord(value) &&
  isMethodToken(value.method) &&
  typeof value.path === 'string' &&
  value.path.startsWith('/')

/** The endpoints that a model means to design: all of them, or none where its list can't be trusted. */
export const readPlan = (value: unknown): EndpointLocation[] =>
  Array.isArray(value) && value.length <= mostPlanned && value.every(isPlanned) ? value : []

/** The endpoints that a proposal writes to. */
export function touchedEndpoints({ op, path: keys, value }: PatchOp): EndpointLocation[] {
  const [section, path, key, method] = keys
  if (op === 'remove' || section !== 'paths') return []
  const all = (item: unknown, of: string) =>
    listOperationMethods(item).map((each) => ({ method: each, path: of }))
  if (path === undefined) return isRecord(value) ? Object.keys(value).flatMap((of) => all(value[of], of)) : []
  if (key === undefined) return all(value, path)
  if (isStandardMethod(key)) return [{ method: key.toLowerCase(), path }]
  return key === 'additionalOperations' && isMethodToken(method)
    ? [{ method: method.toLowerCase(), path }]
    : []
}

/** Each endpoint once, where it came first, as it was said last. */
export function mergeEndpointPlans(
  first: readonly PlannedEndpoint[],
  second: readonly PlannedEndpoint[] = [],
): PlannedEndpoint[] {
  const merged = new Map<string, PlannedEndpoint>()
  for (const planned of [...first, ...second]) {
    const method = planned.method.toLowerCase()
    merged.set(`${method} ${planned.path}`, { ...planned, method })
  }
  return [...merged.values()]
}

/**
 * The plan once a proposal is applied. It gains what the proposal writes to and loses what was taken out of the document:
 * the assistant would bring that back.
 */
export function planAfter(
  plan: readonly PlannedEndpoint[],
  ops: readonly PatchOp[],
  before: unknown,
  after: unknown,
): PlannedEndpoint[] {
  const written = ops
    .flatMap(touchedEndpoints)
    .map((place): PlannedEndpoint => (findOperation(before, place) ? { ...place, edited: true } : place))
  // What was planned is not merely edited.
  return mergeEndpointPlans(plan, [...written, ...plan]).filter(
    (planned) => findOperation(after, planned) || !findOperation(before, planned),
  )
}

/** The plan once proposals were taken back: whoever undoes an endpoint wants it no more. */
export function planWithout(
  plan: readonly PlannedEndpoint[],
  ops: readonly PatchOp[],
  document: unknown,
): PlannedEndpoint[] {
  const touched = ops.flatMap(touchedEndpoints)
  const isGone = (planned: PlannedEndpoint) =>
    touched.some((place) => isSameOperation(place, planned)) && !findOperation(document, planned)
  return plan.filter((planned) => !isGone(planned))
}

/** Whether the document has the operation, with responses. */
export const isImplemented = (document: unknown, planned: EndpointLocation): boolean => {
  const responses = findOperation(document, planned)?.operation.responses
  return isRecord(responses) && Object.keys(responses).length > 0
}

export const countImplementedPlanEndpoints = (plan: readonly EndpointLocation[], document: unknown): number =>
  plan.filter((planned) => isImplemented(document, planned)).length
