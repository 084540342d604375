import type { Answer } from '../answers'
import { type Ask, field, operationsOver, runsLong, same, waitsForPerson } from '../invoker'
import type { Line } from '../line'

type Snapshot = { root: string; files: unknown[]; [field: string]: unknown }

export interface QualityRequests {
  'quality:choose': (ask: { recentPath?: string }) => Answer<{
    snapshot?: Snapshot
    changes?: unknown[]
    revisions?: unknown
  }>
  'quality:scan': () => Answer<{ snapshot: Snapshot; changes: unknown[]; revisions?: unknown }>
  'quality:review-workspace': (ask: { scope: string; reset?: boolean; roundId?: string }) => Answer<{
    snapshot: Snapshot
    reviewWorkspace: { roundId: string; changes: { path: string; [field: string]: unknown }[] }
  }>
  'quality:write-tests': (ask: { drafts: unknown[] }) => Answer<{ installNeeded?: boolean }>
  'quality:reveal-file': (ask: { relativePath: string }) => Answer
  'quality:cancel-verification': () => Answer
  'quality:apply-remediation': (ask: { patch: unknown }) => Answer
  'quality:revert-remediation': (ask: { patch: unknown }) => Answer
  'quality:run-checks': (ask: { checks: string[] }) => Answer<{
    evidence: unknown
    circuitOpen?: boolean
    breakerState?: unknown
  }>
  'quality:run-check': (ask: { check: string }) => Answer<{ evidence: unknown }>
}

export interface QualityEvents {
  'quality:workspace-changed': { root: string }
  'quality:scan-progress': { phase: string; completed: number; total: number | null }
  'quality:verification-progress': unknown
}

const patience = {
  'quality:choose': waitsForPerson,
  'quality:write-tests': waitsForPerson,
  'quality:apply-remediation': waitsForPerson,
  'quality:revert-remediation': waitsForPerson,
  'quality:run-check': runsLong,
  'quality:run-checks': runsLong,
}

export function qualityApi(line: Line) {
  const { invoker, subscriber } = operationsOver<QualityRequests, QualityEvents>(line, patience)
  return {
    choose: invoker('quality:choose', (recentPath?: string) => ({ recentPath })),
    scan: invoker('quality:scan'),
    reviewWorkspace: invoker(
      'quality:review-workspace',
      same<Ask<QualityRequests, 'quality:review-workspace'>>,
    ),
    writeTests: invoker('quality:write-tests', field('drafts')<unknown[]>),
    revealFile: invoker('quality:reveal-file', field('relativePath')<string>),
    cancelVerification: invoker('quality:cancel-verification'),
    applyRemediation: invoker('quality:apply-remediation', field('patch')<unknown>),
    revertRemediation: invoker('quality:revert-remediation', field('patch')<unknown>),
    onWorkspaceChanged: subscriber('quality:workspace-changed'),
    onScanProgress: subscriber('quality:scan-progress'),
  }
}

export function runnerApi(line: Line) {
  const { invoker, subscriber } = operationsOver<QualityRequests, QualityEvents>(line, patience)
  return {
    runChecks: invoker('quality:run-checks', field('checks')<string[]>),
    runCheck: invoker('quality:run-check', field('check')<string>),
    onVerificationProgress: subscriber('quality:verification-progress'),
  }
}
