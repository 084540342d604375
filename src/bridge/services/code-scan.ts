import type { Answer, Opaque } from '../answers'
import { field, operationsOver, runsLong } from '../invoker'
import type { Line } from '../line'

export interface CodeScanRequests {
  'code-scan:select-folder': () => Answer<{ root?: string; previousSidecar?: unknown }>
  'code-scan:run': (ask: {
    root: string
    frameworks?: string[]
    ai?: Opaque
    review?: true
    reviewRoutes?: string[]
  }) => Answer<Opaque>
  'code-scan:propose-gap': (ask: { review: unknown; ai: unknown }) => Answer<Opaque>
  'code-scan:apply-gap': (ask: { operations: unknown; review: unknown; decision: unknown }) => Answer<Opaque>
  'code-scan:finalize-review': (ask: { project: unknown }) => Answer<Opaque>
  'code-scan:validate-document': (ask: { document: unknown }) => Answer<Opaque>
  'code-scan:read-sidecar': (ask: { root: string }) => Answer<Opaque>
  'code-scan:write-sidecar': (ask: { root: string; sidecar: unknown }) => Answer
  'code-scan:cancel': () => Answer
  'code-scan:merge': (ask: {
    current: unknown
    scanned: unknown
    previousSidecar: unknown
    sidecar: unknown
  }) => Answer<Opaque>
}

export interface CodeScanEvents {
  'code-scan:progress': { phase: string; detail?: string }
}

export function codeScanApi(line: Line) {
  const { invoker, subscriber } = operationsOver<CodeScanRequests, CodeScanEvents>(line, runsLong)
  return {
    selectFolder: invoker('code-scan:select-folder'),
    run: invoker('code-scan:run', (root: string, frameworks?: string[], ai?: Opaque) => ({
      root,
      frameworks,
      ...(ai && { ai }),
    })),
    runReview: invoker(
      'code-scan:run',
      (root: string, ai?: Opaque, frameworks?: string[], reviewRoutes?: string[]) => ({
        root,
        review: true,
        ...(reviewRoutes && { reviewRoutes }),
        ...(frameworks && { frameworks }),
        ...(ai && { ai }),
      }),
    ),
    proposeGap: invoker('code-scan:propose-gap', (review: unknown, ai: unknown) => ({ review, ai })),
    applyGap: invoker('code-scan:apply-gap', (operations: unknown, review: unknown, decision: unknown) => ({
      operations,
      review,
      decision,
    })),
    finalizeReview: invoker('code-scan:finalize-review', field('project')<unknown>),
    validateDocument: invoker('code-scan:validate-document', field('document')<unknown>),
    readSidecar: invoker('code-scan:read-sidecar', field('root')<string>),
    writeSidecar: invoker('code-scan:write-sidecar', (root: string, sidecar: unknown) => ({
      root,
      sidecar,
    })),
    cancel: invoker('code-scan:cancel'),
    merge: invoker(
      'code-scan:merge',
      (current: unknown, scanned: unknown, previousSidecar: unknown, sidecar: unknown) => ({
        current,
        scanned,
        previousSidecar,
        sidecar,
      }),
    ),
    onProgress: subscriber('code-scan:progress'),
  }
}
