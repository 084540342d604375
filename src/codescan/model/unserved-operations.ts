import { type OpenApiDocument, ownMember, setMember } from '../../openapi/document'
import type { EndpointLocation } from '../../openapi/move-operation'
import { isSameOperation } from '../../openapi/operation-ref'
import { getOperation, listOperations, withoutOperation } from '../../openapi/path-item'
import { hasPathReference } from './moved-routes'
import type { ScanResult } from './records'

/**
 * The result without the operations that nobody can call, as a review has found out. It is as if a person had taken
 * them out: the code has them, and later scans don't bring them back. Where something may refer to them they stay, and
 * are open.
 */
export function withoutUnserved(result: ScanResult): ScanResult {
  const { project, document, gapReviews } = result
  const unserved = project.operations.filter(({ served }) => served === false)
  if (unserved.length === 0) return result
  if (unserved.some(referencesIn(document))) {
    const operations = project.operations.map(({ served, ...one }) =>
      served === false ? { ...one, gaps: ['path-dynamic'] } : one,
    )
    return { ...result, project: { ...project, operations } }
  }
  return {
    ...result,
    project: { ...project, operations: project.operations.filter((one) => !unserved.includes(one)) },
    document: unserved.reduce(withoutOperationAt, document),
    ...(gapReviews && {
      gapReviews: gapReviews.filter((review) => !unserved.some((one) => isSameOperation(one, review))),
    }),
  }
}

/** Tells whether something may lead to an operation: by its address or, as links do, by its id. */
export function referencesIn(document: OpenApiDocument): (operation: EndpointLocation) => boolean {
  // The text of a large document is made and read once for all of them.
  const text = JSON.stringify(document)
  if (hasPathReference(text)) return () => true
  const ids = new Set<string>()
  const repeated = new Set<string>()
  for (const [, id = ''] of text.matchAll(/"operationId":"((?:[^"\\]|\\.)*)"/g))
    (ids.has(id) ? repeated : ids).add(id)
  return ({ method, path }) => {
    const { operationId } = getOperation(ownMember(document.paths, path), method) ?? {}
    return operationId !== undefined && repeated.has(JSON.stringify(operationId).slice(1, -1))
  }
}

/** A path without any other operation goes with it. */
export function withoutOperationAt(
  document: OpenApiDocument,
  { method, path }: EndpointLocation,
): OpenApiDocument {
  const { [path]: item, ...others } = document.paths ?? {}
  if (!item) return document
  const left = withoutOperation(item, method)
  if (listOperations(left).length === 0) return { ...document, paths: others }
  const paths = { ...document.paths }
  setMember(paths, path, left)
  return { ...document, paths }
}
