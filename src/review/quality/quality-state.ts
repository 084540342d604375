import type { ChangeSet, DriftItem } from '../model/change-set'
import type { Evidence, FileChange, ProjectRevision, ProjectSnapshot, TestDraft } from '../model/records'
import type { Verdict, VerificationMetrics } from '../model/verdict'
import type { Remediation } from './request-repair'
import type { FileReview, QualityFinding } from './review-file'

export interface QualityState {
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
export interface QualityActions {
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

/** How the actions of one kind reach the store. */
export interface QualityAccess {
  get: () => QualityStore
  set: (change: Partial<QualityState> | ((state: QualityStore) => Partial<QualityState>)) => void
}

/** What belongs to one reading of a project. */
export const unread = {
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

export const initial: QualityState = {
  ...unread,
  revisions: [],
  selectedRevisionId: '',
  changes: [],
  running: false,
  scanning: false,
  progress: 0,
  total: 0,
  drafts: [],
  writingTests: false,
  installNeeded: false,
  drift: [],
  verifying: false,
  requestingRemediation: false,
}
