import { canonicalJson } from '../../base/canonical-json'
import { recordOf } from '../../base/record'
import type { OpenApiDocument, Operation, PathItem } from '../../openapi/document'
import { ownMember, setMember } from '../../openapi/document'
import { formatOperationRef, parseOperationRef } from '../../openapi/operation-ref'
import { getOperation, withOperation } from '../../openapi/path-item'
import type { CodePlace, ReportGap, ScanOperation } from './records'

/** Stands in a document that was made by a scan, and names the folder. */
export const scanMark = 'x-korrindal-scan'
/** Stands on each operation that a scan has found. */
export const reviewMark = 'x-korrindal-scan-review'

export interface ScanReviewMark {
  /** Still open, in the order of their names. */
  gaps?: string[]
  /** Where the handler is defined. */
  source?: CodePlace
  /** What a model concluded. */
  ai?: ScanOperation['review']
  /** "complete" when a person has confirmed the operation. */
  status?: 'needs-review' | 'no-gaps' | 'complete'
  aiReviewedAt?: string
  confirmedAt?: string
}

export const markOf = (operation: unknown): ScanReviewMark | undefined =>
  recordOf(operation)[reviewMark] as ScanReviewMark | undefined

export const statusFor = (gaps: readonly string[]) => (gaps.length > 0 ? 'needs-review' : 'no-gaps')

/**
 * The document with a mark on each operation that the scan knows. What a person has confirmed stays confirmed for as
 * long as the code says the same of it.
 *
 * @param previous the document before it was brought up to date
 */
export function mergeScanReview(
  document: OpenApiDocument,
  operations: readonly ScanOperation[],
  reportGaps: readonly ReportGap[] = [],
  previous?: OpenApiDocument,
): OpenApiDocument {
  const paths = { ...document.paths }
  for (const { method, path, gaps, origin, review } of withReportGaps(operations, reportGaps)) {
    const item = ownMember(paths, path) as PathItem | undefined
    const operation = getOperation(item, method)
    if (!operation) continue
    const before = getOperation(ownMember(previous?.paths, path), method) ?? operation
    const earlier = markOf(before)
    const open = [...new Set(gaps)].sort()
    const isSame =
      canonicalJson(earlier?.gaps) === canonicalJson(open) && contractOf(before) === contractOf(operation)
    const mark: ScanReviewMark = {
      ...(isSame && earlier),
      gaps: open,
      ...(origin && { source: origin }),
      ...(review && { ai: review }),
      status: isSame && earlier?.status === 'complete' ? 'complete' : statusFor(open),
    }
    setMember(paths, path, withOperation(item, method, { ...operation, [reviewMark]: mark }))
  }
  return { ...document, paths }
}

type Found = Pick<ScanOperation, 'method' | 'path' | 'gaps' | 'origin' | 'review'>

/** The report may tell of gaps, and of routes, that the operations do not. */
function withReportGaps(operations: readonly Found[], reportGaps: readonly ReportGap[]): Iterable<Found> {
  const found = new Map(operations.map((one) => [formatOperationRef(one.method, one.path), one]))
  for (const { route, gaps } of reportGaps) {
    const known = found.get(route) ?? parseOperationRef(route)
    if (known) found.set(route, { ...known, gaps: [...(found.get(route)?.gaps ?? []), ...gaps] })
  }
  return found.values()
}

const contractOf = ({ parameters, requestBody, responses, security }: Operation) =>
  canonicalJson({ parameters, requestBody, responses, security })
