import { create } from 'zustand'
import { errorText } from '../base/error-text'
import { granted } from '../bridge/answers'
import type { Scan } from '../bridge/services/quality'
import { i18n } from '../locales/i18n'
import { type ChangeSet, changeSetOf, type DriftItem } from './model/change-set'
import type { Evidence, FileChange, ProjectRevision, ProjectSnapshot, TestDraft } from './model/records'
import { evidenceMetrics, type Verdict, type VerificationMetrics, verdictOf } from './model/verdict'
import type { Remediation } from './quality/request-repair'
import type { FileReview, QualityFinding } from './quality/review-file'
import type { Verification } from './quality/verify-project'
import { noteRecentProject } from './recent-projects'

interface QualityState {
  snapshot?: ProjectSnapshot
  revisions: ProjectRevision[]
  selectedRevisionId: string
  /** Those of the working tree, or of the selected revision. */
  changes: FileChange[]
  /** What a model is busy with. */
  activity?: 'review' | 'tests'
  running: boolean
  scanning: boolean
  /** Of all reviewed files, in their order. */
  findings: QualityFinding[]
  reviews: Record<string, FileReview>
  /** Files reviewed so far, and files to review. */
  progress: number
  total: number
  drafts: TestDraft[]
  writingTests: boolean
  /** The written tests use packages that the project lacks. */
  installNeeded: boolean
  changeSet?: ChangeSet
  drift: DriftItem[]
  verifying: boolean
  verificationProgress?: { title: string; completed: number; total: number }
  evidence: Evidence[]
  approvedPaths: string[]
  approvedTestPaths: string[]
  verdict?: Verdict
  metrics?: VerificationMetrics
  breakerState: string | null
  remediations: Remediation[]
  requestingRemediation: boolean
  /** The last failure; empty when there was none. */
  error: string
}

/** Each action ends without an exception: what went wrong stands in `error`. */
interface QualityActions {
  /** Lets the user choose a project, or takes the one at `path`. True when there is a project to review. */
  choose(path?: string): Promise<boolean>
  /** Reads the project again. */
  refresh(): Promise<void>
  selectRevision(id: string): void
  /** Lets a model judge the changed files and all that depends on them; `entryPath` joins them. */
  review(entryPath?: string): Promise<void>
  /** Lets a model write new tests, which land in `drafts`. */
  propose(): Promise<void>
  /** Writes the drafts into the project after the user has agreed. */
  writeTests(): Promise<void>
  /** Ends what a model is busy with. */
  cancel(): void
  /** Runs the checks of the project after the user has agreed. */
  runVerification(): Promise<void>
  cancelVerification(): Promise<void>
  approveDrift(path: string): Promise<void>
  approveTestChange(path: string): Promise<void>
  requestRemediation(evidenceId: string): Promise<void>
  applyRemediation(id: string): Promise<void>
  rollbackRemediation(id: string): Promise<void>
}

export type QualityStore = QualityState & QualityActions

/** What belongs to one reading of a project. */
const unread = {
  findings: [],
  reviews: {},
  evidence: [],
  approvedPaths: [],
  approvedTestPaths: [],
  remediations: [],
  metrics: undefined,
  breakerState: null,
  verdict: undefined,
  error: '',
} satisfies Partial<QualityState>

const initial: QualityState = {
  ...unread,
  ...{ revisions: [], selectedRevisionId: '', changes: [], running: false, scanning: false },
  ...{ progress: 0, total: 0, drafts: [], writingTests: false, installNeeded: false, drift: [] },
  ...{ verifying: false, requestingRemediation: false },
}

/** The local project under review, and what is known of its quality. */
export const useQualityStore = create<QualityStore>()((set, get) => {
  /** What a model is asked for. One thing at a time. */
  let operation: AbortController | undefined

  const begin = (): AbortController => {
    operation?.abort()
    operation = new AbortController()
    return operation
  }

  /** Does long work; a failure of what was given up is none. */
  async function operate(
    start: Partial<QualityState>,
    work: (signal: AbortSignal) => Promise<void>,
  ): Promise<void> {
    const own = begin()
    set({ ...start, error: '' })
    try {
      await work(own.signal)
    } catch (error) {
      if (!own.signal.aborted) set({ error: errorText(error) })
    }
    if (operation !== own) return
    operation = undefined
    set({ activity: undefined, running: false, requestingRemediation: false })
  }

  const take = ({ snapshot, changes, revisions }: Scan) => {
    const last = revisions.at(-1)
    set({
      ...unread,
      ...changeSetOf(snapshot.root, changes),
      ...{ snapshot, revisions, selectedRevisionId: last?.id ?? '' },
      changes: changes.length > 0 ? changes : (last?.changes ?? []),
    })
  }

  /** The project as it is now. */
  async function scanned(problem: string): Promise<Scan> {
    const answer = await window.qualityApi?.scan()
    if (!answer) throw new Error(i18n.t('quality.desktopRequired'))
    return granted(answer, i18n.t(problem))
  }

  const takeVerification = ({ evidence, ...rest }: Verification) =>
    set({ ...rest, evidence, metrics: evidenceMetrics(evidence) })

  const verified = async ({ snapshot, changes }: Scan): Promise<Verification> => {
    const { verifyProject } = await import('./quality/verify-project')
    return verifyProject(snapshot, changes, get())
  }

  async function approve(approvals: Partial<QualityState>): Promise<void> {
    const { snapshot, changes, evidence, verdict } = get()
    if (!snapshot) return
    set(approvals)
    const { driftOf } = await import('./quality/verify-project')
    const found = driftOf(snapshot, changes, get())
    set({ ...found, verdict: evidence.length > 0 ? verdictOf(evidence, found.drift) : verdict })
  }

  const markRemediation = (id: string, status: Remediation['status']) =>
    set({ remediations: get().remediations.map((one) => (one.id === id ? { ...one, status } : one)) })

  /** Changes a file, and looks what that has led to. */
  async function repair(id: string, change: 'applyRemediation' | 'revertRemediation'): Promise<void> {
    const remediation = get().remediations.find((one) => one.id === id)
    if (!remediation || get().verifying) return
    set({ verifying: true, error: '' })
    try {
      const answer = await window.qualityApi?.[change](remediation.patch)
      if (!answer) throw new Error(i18n.t('quality.desktopRequired'))
      if (granted(answer).canceled) return
      const isApplied = change === 'applyRemediation'
      markRemediation(id, isApplied ? 'applied' : 'rolled-back')
      const scan = await scanned('quality.verifyFailed')
      set({ snapshot: scan.snapshot, changes: scan.changes })
      const found = await verified(scan)
      // Checks that were stopped say nothing new.
      if (!found.verdict) return
      takeVerification(found)
      if (isApplied && found.verdict.status === 'pass') markRemediation(id, 'reverified')
    } catch (error) {
      set({ error: errorText(error) })
    } finally {
      set({ verifying: false })
    }
  }

  return {
    ...initial,

    async choose(path) {
      if (get().running || get().scanning) return false
      set({ scanning: true, error: '' })
      try {
        const answer = await window.qualityApi?.choose(path)
        if (!answer) throw new Error(i18n.t('quality.desktopRequired'))
        const { snapshot, changes = [], revisions = [] } = granted(answer)
        if (!snapshot) return false
        noteRecentProject(snapshot.root)
        take({ snapshot, changes, revisions })
        set({ drafts: [] })
        return true
      } catch (error) {
        set({ error: errorText(error) })
        return false
      } finally {
        set({ scanning: false })
      }
    },

    async refresh() {
      if (get().running) return
      set({ scanning: true, error: '' })
      try {
        take(await scanned('quality.chooseFirst'))
        set({ progress: 0, total: 0 })
      } catch (error) {
        set({ error: errorText(error) })
      } finally {
        set({ scanning: false })
      }
    },

    selectRevision(id) {
      const revision = get().revisions.find((one) => one.id === id)
      if (revision) set({ selectedRevisionId: id, changes: revision.changes })
    },

    async review(entryPath) {
      const { snapshot, changes, running } = get()
      if (running || !snapshot) return
      const start = { findings: [], reviews: {}, progress: 0, total: 0 }
      await operate({ running: true, activity: 'review', ...start }, async (signal) => {
        const { reviewProject } = await import('./quality/review-project')
        await reviewProject(snapshot, changes, {
          ...{ entryPath, signal },
          onScope: (total) => set({ total }),
          onReview: (path, review) =>
            set(({ findings, reviews, progress }) => ({
              findings: [...findings, ...review.findings],
              reviews: { ...reviews, [path]: review },
              progress: progress + 1,
            })),
        })
      })
    },

    async propose() {
      const { snapshot, running } = get()
      if (running || !snapshot) return
      await operate({ running: true, activity: 'tests', drafts: [] }, async (signal) => {
        const { proposeTests } = await import('./quality/propose-tests')
        const drafts = await proposeTests(snapshot, signal)
        signal.throwIfAborted()
        set({ drafts, error: drafts.length > 0 ? '' : i18n.t('quality.noDrafts') })
      })
    },

    async writeTests() {
      if (get().running || get().writingTests) return
      set({ writingTests: true, error: '' })
      try {
        const answer = await window.qualityApi?.writeTests(get().drafts)
        if (!answer) throw new Error(i18n.t('quality.desktopRequired'))
        const { canceled, installNeeded = false } = granted(answer)
        if (canceled) return
        set({ drafts: [], installNeeded })
        await get().refresh()
      } catch (error) {
        set({ error: errorText(error) })
      } finally {
        set({ writingTests: false })
      }
    },

    cancel: () => operation?.abort(),

    async runVerification() {
      const { snapshot, verifying, running } = get()
      if (!snapshot || verifying || running) return
      const runner = window.runnerApi
      if (!runner) return set({ error: i18n.t('quality.desktopRequired') })
      const nothing = { evidence: [], verdict: undefined, metrics: undefined, installNeeded: false }
      set({ ...nothing, verifying: true, verificationProgress: undefined, error: '' })
      const unfollow = runner.onVerificationProgress((verificationProgress) => set({ verificationProgress }))
      try {
        const scan = await scanned('quality.verifyFailed')
        set({ snapshot: scan.snapshot, changes: scan.changes })
        const found = await verified(scan)
        if (found.verdict) takeVerification(found)
      } catch (error) {
        const message = errorText(error)
        const { breakerState = get().breakerState } = Object(error) as { breakerState?: string }
        const isLate = /timed out/i.test(message)
        set({ breakerState, error: isLate ? i18n.t('quality.verificationTimeout') : message })
      } finally {
        unfollow()
        set({ verifying: false, verificationProgress: undefined })
      }
    },

    async cancelVerification() {
      if (!get().verifying) return
      const answer = await window.qualityApi?.cancelVerification().catch(() => undefined)
      if (!answer?.success && !answer?.canceled) set({ error: i18n.t('quality.verifyFailed') })
    },

    approveDrift: (path) => approve({ approvedPaths: [...get().approvedPaths, path] }),
    approveTestChange: (path) => approve({ approvedTestPaths: [...get().approvedTestPaths, path] }),

    async requestRemediation(evidenceId) {
      const { snapshot, evidence, remediations, requestingRemediation, running } = get()
      const item = evidence.find(({ id }) => id === evidenceId)
      const isKnown = remediations.some((one) => one.evidenceId === evidenceId)
      if (!snapshot || !item || isKnown || requestingRemediation || running) return
      await operate({ requestingRemediation: true }, async (signal) => {
        const { requestRepair } = await import('./quality/request-repair')
        const proposed = await requestRepair(item, snapshot.files, signal)
        signal.throwIfAborted()
        if (proposed) set({ remediations: [...get().remediations, proposed] })
        else set({ error: i18n.t('quality.noRemediation') })
      })
    },

    applyRemediation: (id) => repair(id, 'applyRemediation'),
    rollbackRemediation: (id) => repair(id, 'revertRemediation'),
  }
})
