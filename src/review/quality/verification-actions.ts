/*
 * Runs the checks of a project and keeps their outcome in the quality store, together with the
 * approvals and repairs that bear on the verdict. `verify` scans, checks and stores; `verifying`
 * wraps it with the busy flag, the progress and the handling of errors. A repair changes the file
 * first and then goes the same way. Approvals run no checks: they work out the drift again and
 * judge the evidence that is already there.
 */
import { errorText } from '../../base/error-text'
import { granted } from '../../bridge/answers'
import { i18n } from '../../locales/i18n'
import { evidenceMetrics, verdictOf } from '../model/verdict'
import { scanned } from './project-actions'
import type { QualityAccess, QualityActions, QualityState } from './quality-state'
import type { Remediation } from './request-repair'

type VerificationActions = Pick<
  QualityActions,
  | 'runVerification'
  | 'cancelVerification'
  | 'approveDrift'
  | 'approveTestChange'
  | 'applyRemediation'
  | 'rollbackRemediation'
>

/**
 * State is read through `get()` again after a wait, because the store may have changed in the
 * meantime.
 */
export function verificationActions({ get, set }: QualityAccess): VerificationActions {
  /** Looks at the project as it is now; answers whether it got to a verdict. */
  async function verify(): Promise<boolean> {
    const { snapshot, changes } = await scanned('quality.verifyFailed')
    // Stored before the checks start, so the scanned project stays even when they are stopped or
    // fail.
    set({ snapshot, changes })
    const { verifyProject } = await import('./verify-project')
    const found = await verifyProject(snapshot, changes, get())
    // Checks that were stopped say nothing new.
    if (!found.verdict) return false
    // The metrics come from the same evidence as the verdict, and both land in one update.
    set({ ...found, metrics: evidenceMetrics(found.evidence) })
    return true
  }

  /** Follows the checks while they run. */
  async function verifying(work: () => Promise<void>): Promise<void> {
    set({ verifying: true, verificationProgress: undefined, error: '' })
    const unfollow = window.runnerApi?.onVerificationProgress((verificationProgress) =>
      set({ verificationProgress }),
    )
    try {
      await work()
    } catch (error) {
      const message = errorText(error)
      // `Object()` lets even a thrown null be destructured. An error without a breaker state,
      // unlike the one `verifyProject` throws for an open circuit, leaves the stored state as it
      // is.
      const { breakerState = get().breakerState } = Object(error) as { breakerState?: string }
      // A timeout is known by its wording alone, so a message phrased otherwise is shown as it
      // came.
      const isLate = /timed out/i.test(message)
      set({ breakerState, error: isLate ? i18n.t('quality.verificationTimeout') : message })
    } finally {
      unfollow?.()
      // Also runs after a failure; a flag left at true would block later checks and repairs.
      set({ verifying: false, verificationProgress: undefined })
    }
  }

  async function approve(approvals: Partial<QualityState>): Promise<void> {
    const { snapshot, changes, evidence, verdict } = get()
    if (!snapshot) return
    // Must come before `driftOf`, which reads the approvals from the store.
    set(approvals)
    const { driftOf } = await import('./verify-project')
    const found = driftOf(snapshot, changes, get())
    // Without evidence there is nothing to judge, so the earlier verdict stays.
    set({ ...found, verdict: evidence.length > 0 ? verdictOf(evidence, found.drift) : verdict })
  }

  const mark = (id: string, status: Remediation['status']) =>
    set(({ remediations }) => ({
      remediations: remediations.map((one) => (one.id === id ? { ...one, status } : one)),
    }))

  /** Changes a file, and looks what that has led to. */
  async function change(id: string, how: 'applyRemediation' | 'revertRemediation'): Promise<void> {
    const remediation = get().remediations.find((one) => one.id === id)
    if (!remediation || get().verifying) return
    await verifying(async () => {
      const answer = await window.qualityApi?.[how](remediation.patch)
      if (!answer) throw new Error(i18n.t('quality.desktopRequired'))
      if (granted(answer).canceled) return
      const isApplied = how === 'applyRemediation'
      // Marked before the checks, so a repair whose checks fail still counts as applied and not as
      // proposed.
      mark(id, isApplied ? 'applied' : 'rolled-back')
      // `verify` has to finish first, since it stores the verdict that is read here. A rollback
      // stays `rolled-back` even when the checks pass.
      if ((await verify()) && isApplied && get().verdict?.status === 'pass') mark(id, 'reverified')
    })
  }

  return {
    async runVerification() {
      const { snapshot, running } = get()
      if (!snapshot || running || get().verifying) return
      if (!window.runnerApi) return set({ error: i18n.t('quality.desktopRequired') })
      // Old results go first: a run that is stopped stores none, and would otherwise leave them
      // standing as its own.
      set({ evidence: [], verdict: undefined, metrics: undefined, installNeeded: false })
      await verifying(async () => void (await verify()))
    },

    async cancelVerification() {
      if (!get().verifying) return
      const answer = await window.qualityApi?.cancelVerification().catch(() => undefined)
      // A rejected call counts as a failure too. The busy flag is left to the running check, which
      // resets it when it ends.
      if (!answer?.success && !answer?.canceled) set({ error: i18n.t('quality.verifyFailed') })
    },

    approveDrift: (path) => approve({ approvedPaths: [...get().approvedPaths, path] }),
    approveTestChange: (path) => approve({ approvedTestPaths: [...get().approvedTestPaths, path] }),
    applyRemediation: (id) => change(id, 'applyRemediation'),
    rollbackRemediation: (id) => change(id, 'revertRemediation'),
  }
}
