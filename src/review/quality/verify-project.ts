import { i18n } from '../../locales/i18n'
import { type ChangeSet, changeSetOf, type DriftItem, testDrift } from '../model/change-set'
import type { Evidence, FileChange, ProjectSnapshot } from '../model/records'
import { type Verdict, verdictOf } from '../model/verdict'
import { contractEvidence } from './contract-evidence'

/** What the user has let pass. */
export interface Approvals {
  approvedPaths: string[]
  approvedTestPaths: string[]
}

export interface Verification {
  changeSet: ChangeSet
  drift: DriftItem[]
  evidence: Evidence[]
  /** Undefined when the checks were stopped: half of them prove nothing. */
  verdict?: Verdict
  breakerState: string | null
}

/** The changes that need an eye of their own: what others wrote, and tests. */
export function driftOf(
  snapshot: ProjectSnapshot,
  changes: FileChange[],
  { approvedPaths, approvedTestPaths }: Approvals,
): { changeSet: ChangeSet; drift: DriftItem[] } {
  const { changeSet, drift } = changeSetOf(snapshot.root, changes, approvedPaths)
  return { changeSet, drift: [...drift, ...testDrift(snapshot, changes, approvedTestPaths)] }
}

/** Runs the checks of a project, and looks at what its changes do to its API documents. */
export async function verifyProject(
  snapshot: ProjectSnapshot,
  changes: FileChange[],
  approvals: Approvals,
): Promise<Verification> {
  const found = driftOf(snapshot, changes, approvals)
  const answer = await window.runnerApi!.runChecks(['typecheck', 'test'])
  const breakerState = answer.breakerState ?? null
  if (answer.circuitOpen) {
    throw Object.assign(new Error(i18n.t('quality.circuitOpen')), { breakerState: breakerState ?? 'open' })
  }
  if (answer.canceled) return { ...found, evidence: answer.evidence ?? [], breakerState }
  if (!answer.evidence) throw new Error(answer.error || i18n.t('quality.verifyFailed'))
  const evidence = [...answer.evidence, ...(await contractEvidence(changes))]
  return { ...found, evidence, verdict: verdictOf(evidence, found.drift), breakerState }
}
