import { type OpenApiDocument, ownMember, setMember } from '../../openapi/document'
import type { EndpointLocation } from '../../openapi/move-operation'
import { isSameOperation } from '../../openapi/operation-ref'
import { getOperation, listOperations, withoutOperation } from '../../openapi/path-item'
import { isReferredTo } from './moved-routes'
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
  if (unserved.some((one) => isNeeded(document, one))) {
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

/** Whether something may lead to an operation, by its address or, as links do, by its id. */
export function isNeeded(document: OpenApiDocument, { method, path }: EndpointLocation): boolean {
  if (isReferredTo(document)) return true
  const { operationId } = getOperation(ownMember(document.paths, path), method) ?? {}
  return (
    operationId !== undefined &&
    JSON.stringify(document).split(`"operationId":${JSON.stringify(operationId)}`).length > 2
  )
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
