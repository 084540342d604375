/*
 * Gives the page its side of code scanning: choosing a folder, scanning it into an OpenAPI
 * document, settling gaps with a model's help, validating, merging and storing the sidecar. The
 * request map ties each channel to its payload and answer, and the API builds those payloads from
 * positional arguments. Progress comes as an event beside the answer of the scan. No state is kept
 * here, so callers carry roots, sidecars and operations from one step to the next.
 */
import type { MergedScan } from '../../codescan/model/merge-scan'
import type {
  GapDecision,
  GapResolution,
  GapReview,
  ScanAiSettings,
  ScanDiagnostic,
  ScanFailureReason,
  ScanOperation,
  ScanPhase,
  ScanProject,
  ScanResult,
  ScanSidecar,
} from '../../codescan/model/records'
import type { OpenApiDocument } from '../../openapi/document'
import type { Answer, Failure } from '../answers'
import { field, operationsOver, runsLong } from '../invoker'
import type { Line } from '../line'

/** A document, and whether it passed the validation. */
type Checked = Answer<{ document: OpenApiDocument; documentValid: boolean }>

export interface CodeScanRequests {
  'code-scan:select-folder': () => Answer<{ root?: string; previousSidecar?: ScanSidecar | null }>
  /** The first of these folders that is there. */
  'code-scan:find-folder': (ask: { folders: string[] }) => Answer<{ root?: string }>
  /** A folder within one that was chosen. */
  'code-scan:select-service': (ask: {
    root: string
    folder: string
  }) => Answer<{ root: string; previousSidecar: ScanSidecar | null }>
  'code-scan:run': (ask: {
    root: string
    /**
     * An empty list still travels, since only absent values are left out and [] is truthy:
     * run('/a', []) sends { root: '/a', frameworks: [] }, but run('/a') sends { root: '/a' }.
     */
    frameworks?: string[]
    ai?: ScanAiSettings
    /**
     * Present only from `runReview`; `run` leaves it out. This is how one channel serves both.
     */
    review?: true
    reviewRoutes?: string[]
  }) => Answer<ScanResult>
  'code-scan:propose-gap': (ask: {
    review: GapReview
    ai: ScanAiSettings
  }) =>
    | Answer<{ resolution: GapResolution }>
    | (Failure & { reason: ScanFailureReason; diagnostic?: ScanDiagnostic; resolution?: undefined })
  'code-scan:apply-gap': (ask: {
    operations: ScanOperation[]
    review: GapReview
    decision: GapDecision
  }) => Answer<{ operation: ScanOperation; applied: boolean }>
  'code-scan:finalize-review': (ask: { project: ScanProject }) => Checked
  'code-scan:validate-document': (ask: { document: OpenApiDocument }) => Checked
  'code-scan:write-sidecar': (ask: { root: string; sidecar: ScanSidecar }) => Answer
  'code-scan:cancel': () => Answer
  'code-scan:merge': (ask: {
    /**
     * Both documents have the same type, and so have both sidecars. The compiler can't notice a
     * swapped pair, so the order of arguments to `merge` matters.
     */
    current: OpenApiDocument
    scanned: OpenApiDocument
    previousSidecar: ScanSidecar
    sidecar: ScanSidecar
  }) => Answer<MergedScan>
}

export interface CodeScanEvents {
  'code-scan:progress': { phase: ScanPhase; detail?: string }
}

export function codeScanApi(line: Line) {
  // One patience for the whole API, not a map by channel: even short requests such as cancelling
  // are under `runsLong`.
  const { invoker, subscriber } = operationsOver<CodeScanRequests, CodeScanEvents>(line, runsLong)
  // Mind the order of arguments: `run` takes frameworks before the AI settings, `runReview` takes
  // them after. The optional ones are added by conditional spreads, so an absent one leaves no key
  // in the payload.
  return {
    selectFolder: invoker('code-scan:select-folder'),
    selectService: invoker('code-scan:select-service', (root: string, folder: string) => ({ root, folder })),
    findFolder: invoker('code-scan:find-folder', field('folders')<string[]>),
    run: invoker('code-scan:run', (root: string, frameworks?: string[], ai?: ScanAiSettings) => ({
      root,
      ...(frameworks && { frameworks }),
      ...(ai && { ai }),
    })),
    runReview: invoker(
      'code-scan:run',
      (root: string, ai?: ScanAiSettings, frameworks?: string[], reviewRoutes?: string[]) => ({
        root,
        review: true,
        ...(reviewRoutes && { reviewRoutes }),
        ...(frameworks && { frameworks }),
        ...(ai && { ai }),
      }),
    ),
    proposeGap: invoker('code-scan:propose-gap', (review: GapReview, ai: ScanAiSettings) => ({ review, ai })),
    applyGap: invoker(
      'code-scan:apply-gap',
      (operations: ScanOperation[], review: GapReview, decision: GapDecision) => ({
        operations,
        review,
        decision,
      }),
    ),
    finalizeReview: invoker('code-scan:finalize-review', field('project')<ScanProject>),
    validateDocument: invoker('code-scan:validate-document', field('document')<OpenApiDocument>),
    writeSidecar: invoker('code-scan:write-sidecar', (root: string, sidecar: ScanSidecar) => ({
      root,
      sidecar,
    })),
    cancel: invoker('code-scan:cancel'),
    merge: invoker(
      'code-scan:merge',
      (
        current: OpenApiDocument,
        scanned: OpenApiDocument,
        previousSidecar: ScanSidecar,
        sidecar: ScanSidecar,
      ) => ({ current, scanned, previousSidecar, sidecar }),
    ),
    onProgress: subscriber('code-scan:progress'),
  }
}
