import { canonicalJson } from '../../base/canonical-json'
import { recordOf } from '../../base/record'
import type { OpenApiDocument, Operation, PathItem } from '../../openapi/document'
import { ownMember, setMember } from '../../openapi/document'
import { getOperation, withOperation } from '../../openapi/path-item'
import type { CodePlace, ScanOperation } from './records'
import { referenceOf } from './routes'

/** Stands in a document that was made by a scan, and names the folder. */
export const scanMark = 'x-korrindal-scan'
/** Stands on each operation that a scan has found. */
export const reviewMark = 'x-korrindal-scan-review'

export interface ScanReviewMark {
  /** Still open, in the order of their names. */
  gaps?: string[]
  /** Where the code says something else, which nobody has looked into yet: "responses.200 (application/json)". */
  differences?: string[]
  /** Where the handler is defined. */
  source?: CodePlace
  /** The path that following the code leads to, where that is not the right one. */
  foundAt?: string
  /** The fingerprint of what the code said when the operation was last brought up to date. */
  code?: string
  /** What a model concluded. */
  ai?: ScanOperation['review']
  /** "complete" when a person has confirmed the operation. */
  status?: 'needs-review' | 'no-gaps' | 'complete'
  aiReviewedAt?: string
  confirmedAt?: string
}

export const markOf = (operation: unknown): ScanReviewMark | undefined =>
  recordOf(operation)[reviewMark] as ScanReviewMark | undefined

export const statusFor = (gaps: readonly string[], differences: readonly string[] = []) =>
  gaps.length + differences.length > 0 ? 'needs-review' : 'no-gaps'

export interface EarlierScan {
  /** The document that is brought up to date. */
  document: OpenApiDocument
  /** References of the operations whose code says the same as it did then. */
  unchanged: ReadonlySet<string>
}

/**
 * The document with a mark on each operation that the scan knows. What people and models have found out since an
 * earlier scan stays for as long as the code says the same.
 */
export function mergeScanReview(
  document: OpenApiDocument,
  operations: readonly ScanOperation[],
  earlier?: EarlierScan,
): OpenApiDocument {
  const paths = { ...document.paths }
  for (const scanned of operations) {
    const { method, path, origin, foundAt, review, differences = [] } = scanned
    const item = ownMember(paths, path) as PathItem | undefined
    const operation = getOperation(item, method)
    if (!operation) continue
    const before = getOperation(ownMember(earlier?.document.paths, path), method) ?? operation
    const known = markOf(before)
    // The same code leaves the same open, but somebody may have closed it in the document, or found more.
    const isKnown = known?.gaps && earlier?.unchanged.has(referenceOf(scanned))
    const gaps = [...new Set(isKnown ? known.gaps : scanned.gaps)].sort()
    const isSame =
      canonicalJson([known?.gaps, known?.differences ?? []]) === canonicalJson([gaps, differences]) &&
      contractOf(before) === contractOf(operation)
    const mark: ScanReviewMark = {
      ...(isSame && known),
      gaps,
      ...(differences.length > 0 && { differences }),
      ...(origin && { source: origin }),
      ...(foundAt && { foundAt }),
      ...(review && { ai: review }),
      status: isSame && known?.status === 'complete' ? 'complete' : statusFor(gaps, differences),
    }
    setMember(paths, path, withOperation(item, method, { ...operation, [reviewMark]: mark }))
  }
  return { ...document, paths }
}

const contractOf = ({ parameters, requestBody, responses, security }: Operation) =>
  canonicalJson({ parameters, requestBody, responses, security })
