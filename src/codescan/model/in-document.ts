import { type OpenApiDocument, ownMember } from '../../openapi/document'
import { getOperation } from '../../openapi/path-item'
import type { MergedScan } from './merge-scan'
import type { ScanComponent, ScanOperation, ScanResult } from './records'
import { referenceOf } from './routes'
import { type EarlierScan, markOf, mergeScanReview } from './scan-marks'
import { componentsOf, reportOf } from './scan-result'
import { spelledAs } from './spelled-paths'
import { toScanOperation } from './to-scan-operation'

/** An operation of the code, at its path there, as the document has it; undefined where it has none. */
export function asInDocument(scanned: ScanOperation, document: OpenApiDocument): ScanOperation | undefined {
  const operation = getOperation(ownMember(document.paths, scanned.path), scanned.method)
  if (!operation) return undefined
  const { gaps, differences } = { ...scanned, ...markOf(operation) }
  return {
    ...toScanOperation(scanned, operation, document),
    gaps,
    ...(differences && { differences }),
  }
}

/** What a document defines for all its operations, whatever the code says of it. */
export function definedIn(document: OpenApiDocument, known: readonly ScanComponent[] = []) {
  const { schemas: _, securitySchemes, ...definitions } = document.components ?? {}
  return { components: componentsOf(document, known), securitySchemes, definitions }
}

/**
 * What a scan has found as the document says it that it has gone into: whoever corrects it begins with what stands
 * there. Beside it the operations that the code has and the document has not.
 */
export function inDocument(
  result: ScanResult,
  { document: merged, differences }: MergedScan,
  earlier: EarlierScan,
): { result: ScanResult; leftOut: ScanOperation[] } {
  const { project, report, gapReviews } = result
  const spelled = spelledAs(merged)
  const found = project.operations.map((operation): ScanOperation => {
    const own = { ...operation, path: spelled(operation.path) }
    return { ...own, differences: differences[referenceOf(own)] }
  })
  const unchanged = new Set(
    project.operations.flatMap((operation, index) =>
      earlier.unchanged.has(referenceOf(operation)) ? [referenceOf(found[index]!)] : [],
    ),
  )
  const document = mergeScanReview(merged, found, { ...earlier, unchanged })
  const operations = found.map((operation) => asInDocument(operation, document))
  const known = {
    ...project,
    operations: operations.filter((operation) => operation !== undefined),
    ...definedIn(document, project.components),
  }
  return {
    result: {
      ...result,
      document,
      project: known,
      report: reportOf(known, report),
      gapReviews: gapReviews?.map((review) => ({ ...review, path: spelled(review.path) })),
    },
    leftOut: project.operations.filter((_, index) => !operations[index]),
  }
}
