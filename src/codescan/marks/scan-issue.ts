/*
 * Takes one operation of a document through a renewed look at its code, a model's proposals and
 * the writing of the result. Reading stores what it found under the issue's key, a run is built
 * from that, and finalizing the run writes the document before the live state is cleared. Each
 * change of a current run is also kept in the document records, from which it can be rebuilt
 * later. Confirming and editing by hand need no run: they write the operation with a new mark
 * directly.
 */
import { create } from 'zustand'
import { modelConnected } from '../../ai/ai-backend'
import { canonicalJson } from '../../base/canonical-json'
import { errorText } from '../../base/error-text'
import { fingerprint } from '../../base/fingerprint'
import { isRecord } from '../../base/record'
import { granted } from '../../bridge/answers'
import { onDocumentGone } from '../../documents/on-document-gone'
import { documentRecords } from '../../documents/records/document-records'
import { recordKey } from '../../documents/records/record-store'
import { i18n } from '../../locales/i18n'
import type { OpenApiDocument, Operation } from '../../openapi/document'
import { type EndpointLocation, moveOperation } from '../../openapi/move-operation'
import { formatOperationRef, isSameOperation } from '../../openapi/operation-ref'
import { templateNames } from '../../openapi/path-template'
import { findOperation } from '../../openapi/reading/operations'
import { replaceOperation } from '../../openapi/replace-operation'
import { codeScan } from '../code-scan-service'
import { type BegunReview, begunReview, createGapReview, type GapReviewRun } from '../gaps/gap-review'
import { definedIn } from '../model/in-document'
import { mergeReviewedOperations } from '../model/merge-reviewed-operations'
import { isReferredTo, withMoved } from '../model/moved-routes'
import type { GapReview, ScanOperation, ScanProject } from '../model/records'
import { referenceOf } from '../model/routes'
import { markOf, reviewMark, type ScanReviewMark, scanMark, statusFor } from '../model/scan-marks'
import { pathShape } from '../model/spelled-paths'
import { recomputeGaps, toScanOperation } from '../model/to-scan-operation'
import { referencesIn, withoutOperationAt } from '../model/unserved-operations'
import { folderOf } from '../scan/scanned-folders'
import { documentAt, type OperationPlace, writeOperation, writeValidOperation } from './write-operation'

/** An operation of a document that came from code, as somebody looks into it. */
export interface ScanIssue extends OperationPlace {
  /**
   * Document and operation are a snapshot from the moment of opening. Writing compares the
   * operation with the current one and refuses if they differ.
   */
  document: OpenApiDocument
  operation: Operation
}

/** What goes on about it, whether or not its dialog is open. */
export interface LiveIssue {
  isReading: boolean
  error: string
  /** The operation as its code tells it now. */
  found?: FoundHandler
  run?: GapReviewRun
}

interface FoundHandler {
  project: ScanProject
  review: GapReview
}

/**
 * `found` and `run` are spelled out as undefined because `patch` merges: without these keys,
 * leaving an issue would keep the old run.
 */
export const atRest: LiveIssue = { isReading: false, error: '', found: undefined, run: undefined }

export const useLiveIssues = create<Record<string, LiveIssue>>()(() => ({}))

/** Whatever is found out belongs to the operation as it is now: once it changes, there is something else to look into. */
export const issueKey = ({ documentId, method, path, operation }: ScanIssue): string =>
  `${documentId} ${formatOperationRef(method, path)} ${fingerprint(canonicalJson(operation) ?? '')}`

/**
 * The store merges at the top level, so the entries of other issues stay. A key that is not there
 * yet starts from `atRest`.
 */
const patch = (issue: ScanIssue, change: Partial<LiveIssue>) => {
  const key = issueKey(issue)
  useLiveIssues.setState((issues) => ({ [key]: { ...(issues[key] ?? atRest), ...change } }))
}

onDocumentGone((documentId) => {
  for (const [key, { run }] of Object.entries(useLiveIssues.getState())) {
    // The space belongs to the prefix: without it, closing `shop` would also end the runs of a
    // document called `shop2`.
    if (key.startsWith(`${documentId} `)) run?.end()
  }
})

/** Undefined when the document does not have the operation any more. */
export function openIssue(place: OperationPlace): ScanIssue | undefined {
  const document = documentAt(place)
  const operation = findOperation(document, place)?.operation
  return document && operation && { ...place, document, operation }
}

/** The document came from code, which may be here. */
export const hasCode = (document: OpenApiDocument): boolean => isRecord(document[scanMark])

/** The code may have other names for the variables of the path. */
const operationIn = (reviews: readonly GapReview[], place: EndpointLocation): GapReview | undefined =>
  reviews.find((each) => isSameOperation(each, place)) ??
  reviews.find((each) => pathShape(each.path) === pathShape(place.path))

/** Reads the operation's code anew. */
export async function readHandler(issue: ScanIssue): Promise<void> {
  const { document, operation, path, method } = issue
  patch(issue, { isReading: true, error: '' })
  try {
    // After a move the code still has the old route. An operation now at `/api/pets/{name}` with
    // `foundAt` `/pets/{name}` is looked up by the latter.
    const inCode = { method, path: markOf(operation)?.foundAt ?? path }
    const root = await folderOf(issue.documentId, document)
    // Thrown inside the `try`, so it ends up as the issue's error text instead of rejecting the
    // call.
    if (!root) throw new Error(i18n.t('scanFlow.rescanRequired'))
    const answer = await codeScan().runReview(root, undefined, undefined, [referenceOf(inCode)])
    const { project, gapReviews = [] } = granted(answer, i18n.t('codeScan.scanFailed'))
    const found = operationIn(gapReviews, inCode)
    if (!found) throw new Error(i18n.t('scanFlow.noEvidence'))
    const gaps = markOf(operation)?.gaps ?? []
    // Only the operation that was found stays in the project. It takes the document's path and the
    // gaps of its mark, and what `definedIn` returns overrides the project's own members.
    const known = {
      ...project,
      operations: project.operations
        .filter((each) => isSameOperation(each, found))
        .map((each) => ({ ...toScanOperation({ ...each, path }, operation, document), gaps })),
      ...definedIn(document),
    }
    patch(issue, { found: { project: known, review: { ...found, path } } })
  } catch (error) {
    patch(issue, { error: errorText(error) })
  }
  patch(issue, { isReading: false })
}

/** Lets a model look at the whole operation beside its code. */
export async function reviewIssue(issue: ScanIssue): Promise<void> {
  if (!(await modelConnected())) return
  await readHandler(issue)
  // The entry must exist here, since `readHandler` has patched this key.
  const { found } = useLiveIssues.getState()[issueKey(issue)]!
  if (!found) return
  // Not awaited: the caller gets control back while proposals are still coming in.
  void showReview(issue, found).proposeAll()
}

function showReview(issue: ScanIssue, found: FoundHandler, begun?: BegunReview): GapReviewRun {
  const { project, review } = found
  const run = createGapReview({
    project,
    begun,
    reviews: [{ ...review, request: { ...review.request, audit: true } }],
    // The order matters: if writing fails, `leaveIssue` is not reached, and the run and its record
    // remain.
    onFinalized: async (reviewed, operations) => {
      await takeOver(issue, project, reviewed, operations)
      leaveIssue(issue)
    },
  })
  run.store.subscribe(() => {
    // A run that was left or replaced must not write its record again. Nothing is kept before the
    // `patch` below either, as the run is not in the store until then.
    if (useLiveIssues.getState()[issueKey(issue)]?.run !== run) return
    const kept: KeptReview = { of: issueKey(issue), found, begun: begunReview(run) }
    documentRecords.keep(recordOfReview(issue), kept)
  })
  patch(issue, { found, run })
  return run
}

/** What a model has said outlives the application, as long as the operation is the same. */
interface KeptReview {
  /**
   * The record's own key names only the place, so this full issue key tells whether the operation
   * still has the same content.
   */
  of: string
  found: FoundHandler
  begun: BegunReview
}

const recordOfReview = ({ documentId, method, path }: OperationPlace) =>
  recordKey(documentId, 'form', `review ${formatOperationRef(method, path)}`)

/** Shows the review that was open when the application ended. */
export async function resumeIssue(issue: ScanIssue): Promise<void> {
  // The records have to be loaded first, because `get` answers at once.
  await documentRecords.fill(issue.documentId)
  const kept = documentRecords.get(recordOfReview(issue)) as KeptReview | undefined
  // A review of other content is passed over, and a run that is already live is not replaced by
  // its older copy.
  if (kept?.of === issueKey(issue) && !useLiveIssues.getState()[kept.of]?.run) {
    showReview(issue, kept.found, kept.begun)
  }
}

export function leaveIssue(issue: ScanIssue): void {
  // Ending comes first, while the run still counts as current. Should that change its store and so
  // keep a record once more, the last step removes it.
  useLiveIssues.getState()[issueKey(issue)]?.run?.end()
  patch(issue, atRest)
  const record = recordOfReview(issue)
  if (documentRecords.get(record)) documentRecords.keep(record, undefined)
}

function takeOver(
  issue: ScanIssue,
  project: ScanProject,
  reviewed: OpenApiDocument,
  operations: ScanOperation[],
): Promise<void> {
  // The review covers a single operation, so the first is the one. Without an address it stays
  // where it is.
  const { address = issue.path, gaps: open = [], served } = operations[0] ?? {}
  const { method } = issue
  const isReferred = () => isReferredTo(documentAt(issue) ?? {})
  // An operation that is not served is taken out only if nothing in the document refers to it;
  // otherwise it stays, with `path-dynamic` as its gap.
  if (served === false && !referencesIn(documentAt(issue) ?? {})(issue))
    return writeValidOperation(issue, issue.operation, (document) => withoutOperationAt(document, issue))
  const left = served === false ? ['path-dynamic'] : open
  // From `/pets/{name}` to `/pets` the count falls from 1 to 0. Such a move is refused while
  // `isReferred` holds.
  const hasLess = templateNames(address).length < templateNames(issue.path).length
  // Where another one stands, there is no place for it.
  const isFree =
    address === issue.path ||
    (!findOperation(documentAt(issue), { method, path: address }) && !(hasLess && isReferred()))
  const to = { method, path: isFree ? address : issue.path }
  // If the address is taken, the operation keeps its path and the gap stays open. The set avoids
  // naming it twice.
  const gaps = isFree ? left : [...new Set([...left, 'path-dynamic'])]
  const moved = (document: OpenApiDocument): OpenApiDocument =>
    hasLess
      ? { ...document, paths: withMoved(document.paths ?? {}, [{ method, from: issue.path, to: to.path }]) }
      : moveOperation(document, issue, to, findOperation(document, issue)!.operation)
  // Runs twice, for the check and for the real change, so it works on the document passed in.
  // Merging comes before moving, while the operation still stands at its old path.
  const write = (document: OpenApiDocument) => {
    const merged = mergeReviewedOperations(document, reviewed, project.operations, operations)
    const there = to.path === issue.path ? merged : moved(merged)
    const { operation } = findOperation(there, to)!
    return marked(there, { ...issue, ...to }, operation, {
      gaps,
      status: statusFor(gaps),
      aiReviewedAt: new Date().toISOString(),
      ...(to.path !== issue.path && { foundAt: markOf(operation)?.foundAt ?? issue.path }),
    })
  }
  // The check picks the part of the changed document at this path, so it needs the new one.
  return writeValidOperation(issue, issue.operation, write, to.path)
}

/** A person vouches for the operation, or does so no more. */
export function confirmIssue(issue: ScanIssue): void {
  const { operation } = issue
  // Works as a switch: confirming a `complete` operation again sets it back to `needs-review`.
  const status = markOf(operation)?.status === 'complete' ? 'needs-review' : 'complete'
  writeOperation(issue, operation, (document) =>
    marked(document, issue, operation, { status, confirmedAt: new Date().toISOString() }),
  )
}

/** A person has completed the operation by hand. */
export function saveIssue(issue: ScanIssue, edited: Operation): Promise<void> {
  const { path, method, document, operation } = issue
  const gaps = markOf(operation)?.gaps ?? []
  const unread: ScanOperation = { path, method, confidence: 'low', gaps, parameters: [], responses: [] }
  // The mark's gaps are set again after the spread, so they win over whatever the conversion
  // returns.
  const scanned = { ...toScanOperation(unread, operation, document), gaps }
  const left = recomputeGaps(scanned, edited, document)
  return writeValidOperation(issue, operation, (latest) =>
    marked(latest, issue, edited, { gaps: left, status: statusFor(left) }),
  )
}

/** Somebody has looked into it, and so into what the code says otherwise. */
function marked(
  document: OpenApiDocument,
  place: OperationPlace,
  operation: Operation,
  change: ScanReviewMark,
): OpenApiDocument {
  // Other members of the mark survive, such as `foundAt`, unless the change names them.
  const { differences: _, ...mark } = markOf(operation) ?? {}
  return replaceOperation(document, place, { ...operation, [reviewMark]: { ...mark, ...change } })
}
