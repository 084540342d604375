import type { OpenApiDocument, Parameter } from '../../openapi/document'
import { listOperations } from '../../openapi/path-item'
import { templateNames } from '../../openapi/path-template'
import { findOperation } from '../../openapi/reading/operations'
import { isReferredTo, type MovedRoute, withMoved } from './moved-routes'
import type { ScanOperation, ScanResult } from './records'
import { referenceOf } from './routes'
import { markOf } from './scan-marks'
import { spelledAs, variablesIn } from './spelled-paths'

/** Where an operation answers: following the code may have led to another address. */
export const addressOf = ({ address, path }: ScanOperation): string => address ?? path

/** The operation at its address: a variable that this doesn't have is no parameter there. */
export function atAddress(operation: ScanOperation): ScanOperation {
  const path = addressOf(operation)
  if (path === operation.path) return operation
  const names = variablesIn(operation.path, path)
  const isGone = ({ in: place, name = '' }: Parameter) =>
    place === 'path' && names.has(name) && names.get(name) === undefined
  return { ...operation, path, parameters: operation.parameters.filter((one) => !isGone(one)) }
}

/** `/pets/{id}`, and neither another server, `//elsewhere/pets`, nor a way up. */
export const isPath = (text: string): boolean =>
  /^\/(?!\/)(?:[^{}?#\s\p{Cc}\\]|\{[^{}/?#\s\p{Cc}]+\})*$/u.test(text) &&
  !/(?:^|\/)\.{1,2}(?:\/|$)/.test(text)

/**
 * The address with the variables that the operation has; undefined where it can't be its address. Some of them may be
 * settings, which nobody sends.
 */
export function fittingAddress(path: string, address: unknown): string | undefined {
  if (typeof address !== 'string' || !isPath(address)) return undefined
  const names = templateNames(path)
  const others = templateNames(address)
  if (new Set(others).size < others.length) return undefined
  if (others.length < names.length && others.every((name) => names.includes(name))) return address
  if (others.length !== names.length) return undefined
  let at = 0
  return address.replace(/\{[^{}]*\}/g, () => `{${names[at++]}}`)
}

/** The result with each operation at the address that a review has found; one that has no place there stays open. */
export function atRightAddresses(result: ScanResult): ScanResult {
  const { project, document } = result
  if (project.operations.every(({ address }) => address === undefined)) return result
  const spelled = spelledAs(document)
  const taken = new Set(project.operations.map(referenceOf))
  const isReferred = isReferredTo(document)
  const moved: MovedRoute[] = []
  const operations = project.operations.map((operation) => {
    const { address, ...own } = operation
    if (address === undefined) return operation
    const { method, path: from } = own
    const to = spelled(address)
    const isFree =
      !findOperation(document, { method, path: to }) && !taken.has(referenceOf({ method, path: to }))
    if (isReferred || !isFree) return { ...own, gaps: [...new Set([...own.gaps, 'path-dynamic'])] }
    taken.add(referenceOf({ method, path: to }))
    moved.push({ method, from, to })
    return own
  })
  return withRoutesAt(moved, { ...result, project: { ...project, operations } })
}

/** What a scan has found, with the addresses that the document has for it since somebody has corrected them. */
export function asCorrectedIn(document: OpenApiDocument, result: ScanResult): ScanResult {
  return withRoutesAt(correctedIn(document), result)
}

/** An earlier snapshot in the same addresses. */
export const withCorrected = (document: OpenApiDocument, before: OpenApiDocument): OpenApiDocument => ({
  ...before,
  paths: withMoved(before.paths ?? {}, correctedIn(document)),
})

const correctedIn = (document: OpenApiDocument): MovedRoute[] =>
  Object.entries(document.paths ?? {}).flatMap(([to, item]) =>
    listOperations(item).flatMap(([method, operation]) => {
      const from = markOf(operation)?.foundAt
      return from === undefined ? [] : [{ method, from, to }]
    }),
  )

function withRoutesAt(moved: readonly MovedRoute[], result: ScanResult): ScanResult {
  if (moved.length === 0) return result
  const found = new Map(result.project.operations.map((operation) => [referenceOf(operation), operation]))
  const spelled = spelledAs(result.document)
  const own = moved
    .map((route) => ({ ...route, from: spelled(route.from) }))
    .filter(({ method, from, to }) => {
      const isThere = (path: string) => found.has(referenceOf({ method, path }))
      return isThere(from) && !isThere(spelled(to))
    })
  if (own.length === 0) return result
  const targets = new Map(own.map(({ method, from, to }) => [referenceOf({ method, path: from }), to]))
  const moving = <Route extends { method: string; path: string }>(route: Route): Route => {
    const to = targets.get(referenceOf(route))
    return to === undefined ? route : { ...route, path: to }
  }
  const { project, document, sidecar, gapReviews } = result
  const pathsOf = ({ paths = {} }: OpenApiDocument) => withMoved(paths, own)
  const before = sidecar.document as OpenApiDocument | undefined
  return {
    ...result,
    project: {
      ...project,
      operations: project.operations.map((operation) => {
        const { path: address } = moving(operation)
        if (address === operation.path) return operation
        const { address: _, ...there } = atAddress({ ...operation, address })
        return { ...there, foundAt: operation.foundAt ?? operation.path }
      }),
    },
    document: { ...document, paths: pathsOf(document) },
    sidecar: {
      ...sidecar,
      routes: sidecar.routes.map(moving),
      ...(before && { document: { ...before, paths: pathsOf(before) } }),
    },
    ...(gapReviews && { gapReviews: gapReviews.map(moving) }),
  }
}
