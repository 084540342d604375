/*
 * Connects the page to the host's reading and checking of a project. The host sends deltas, and a
 * `ProjectCopy` held by `qualityApi` turns them into full snapshots, changes and workspaces before
 * callers see them. Requests that read the project tell the host what that copy knows already, so
 * the answers fit it. Running checks has its own small API, which shares the channels and the
 * patience but needs no copy.
 */
import type { Delta, Pieces } from '../../review/model/delta'
import {
  type KnownStates,
  ProjectCopy,
  type SnapshotDelta,
  type WorkspaceDelta,
} from '../../review/model/project-copy'
import type {
  Evidence,
  FileChange,
  FilePatch,
  ProjectRevision,
  ProjectSnapshot,
  ReviewScope,
  ReviewWorkspace,
  ScanProgress,
  TestDraft,
} from '../../review/model/records'
import { type Answer, granted } from '../answers'
import { field, operationsOver, runsLong, waitsForPerson } from '../invoker'
import type { Line } from '../line'

export type CheckName = 'typecheck' | 'test'

/**
 * Travels between host and page only; `complete` makes a `Scan` of it. The revisions come whole
 * and are passed on as they are.
 */
interface ScanDelta {
  snapshot: SnapshotDelta
  /** What has changed since the last commit. */
  changes: Delta
  /** What the last commits have changed, the newest last. */
  revisions: ProjectRevision[]
}

interface CheckResults {
  evidence: Evidence[]
  /** Nothing ran: the checks rest after several that could not be run. */
  circuitOpen?: boolean
  breakerState?: string
}

export interface WorkspaceChoice {
  scope: ReviewScope
  /** Takes the code as it is for the beginning of a new round. */
  reset?: boolean
  /** An ended round; empty for what is going on. */
  roundId?: string
}

/** What the host says of a project is only what its page does not know yet. */
export interface QualityRequests {
  'quality:choose': (ask: {
    recentPath?: string
    /** What the page will ask for next. */
    scope?: ReviewScope
    /**
     * Must describe the same copy that the answer is applied to, or the delta has the wrong base.
     */
    known: KnownStates
  }) => Answer<Partial<ScanDelta>>
  'quality:scan': (ask: { known: KnownStates }) => Answer<ScanDelta>
  'quality:review-workspace': (ask: WorkspaceChoice & { known: KnownStates }) => Answer<{
    snapshot: SnapshotDelta
    reviewWorkspace: WorkspaceDelta
  }>
  'quality:take-pieces': (ask: { name: string }) => Answer<Pieces>
  'quality:write-tests': (ask: { drafts: TestDraft[] }) => Answer<{ installNeeded?: boolean }>
  'quality:reveal-file': (ask: { relativePath: string }) => Answer
  'quality:cancel-verification': () => Answer
  'quality:apply-remediation': (ask: { patch: FilePatch }) => Answer
  'quality:revert-remediation': (ask: { patch: FilePatch }) => Answer
  'quality:run-checks': (ask: { checks: CheckName[] }) => Answer<CheckResults>
}

/** The changes of a project that is being opened, long before all else is read. */
export interface FirstChanges {
  root: string
  workspace: Omit<ReviewWorkspace, 'graph'>
}

export interface QualityEvents {
  'quality:first-changes': FirstChanges
  'quality:workspace-changed': { root: string }
  'quality:scan-progress': ScanProgress
  'quality:verification-progress': { title: string; completed: number; total: number }
}

/**
 * By channel. Those not listed, "quality:scan" among them, get no setting from here.
 */
const patience = {
  'quality:choose': waitsForPerson,
  'quality:write-tests': waitsForPerson,
  'quality:apply-remediation': waitsForPerson,
  'quality:revert-remediation': waitsForPerson,
  'quality:run-checks': runsLong,
}

/** A project as it was read. */
export interface Scan {
  snapshot: ProjectSnapshot
  changes: FileChange[]
  revisions: ProjectRevision[]
}

/**
 * Each call creates its own `ProjectCopy`, so two APIs on one line share nothing of what they
 * know.
 */
export function qualityApi(line: Line) {
  const { invoker, subscriber } = operationsOver<QualityRequests, QualityEvents>(line, patience)
  const takePieces = invoker('quality:take-pieces', field('name')<string>)
  // The copy asks by name for pieces that it needs, and this callback fetches them over the same
  // line. `granted` unwraps the answer, as the copy wants the pieces alone.
  const copy = new ProjectCopy(async (name) => granted(await takePieces(name)))
  // `copy.known` is read inside the function that builds the payload, hence anew for each request.
  // Taken once outside, it could miss what earlier answers have added.
  const choose = invoker('quality:choose', (recentPath?: string, scope?: ReviewScope) => ({
    recentPath,
    scope,
    known: copy.known,
  }))
  const scan = invoker('quality:scan', () => ({ known: copy.known }))
  const reviewWorkspace = invoker('quality:review-workspace', (choice: WorkspaceChoice) => ({
    ...choice,
    known: copy.known,
  }))

  const complete = async ({ snapshot, changes, revisions }: ScanDelta): Promise<Scan> => {
    // Both calls start before either is awaited, the snapshot's first, so the changes needn't wait
    // for the snapshot to be finished.
    const parts = [copy.snapshot(snapshot), copy.changes(changes)] as const
    return { snapshot: await parts[0], changes: await parts[1], revisions }
  }

  return {
    async choose(recentPath?: string, scope?: ReviewScope): Promise<Answer<Partial<Scan>>> {
      const answer = await choose(recentPath, scope)
      // A success may come without a snapshot; then there is nothing to complete and the answer
      // passes as it is. With one, the cast relies on the host sending changes and revisions too.
      // The completed fields are spread last so that they replace the deltas of the same names.
      return answer.success && answer.snapshot
        ? { ...answer, ...(await complete(answer as ScanDelta)) }
        : (answer as Answer<Partial<Scan>>)
    },
    async scan(): Promise<Answer<Scan>> {
      const answer = await scan()
      return answer.success ? { ...answer, ...(await complete(answer)) } : answer
    },
    async reviewWorkspace(
      choice: WorkspaceChoice,
    ): Promise<Answer<{ snapshot: ProjectSnapshot; reviewWorkspace: ReviewWorkspace }>> {
      const answer = await reviewWorkspace(choice)
      // A failure returns before the copy is touched, so what is known stays as it was.
      if (!answer.success) return answer
      // Awaited first, unlike in `complete`, because the workspace is built from the finished
      // snapshot.
      const snapshot = await copy.snapshot(answer.snapshot)
      return { ...answer, snapshot, reviewWorkspace: await copy.workspace(snapshot, answer.reviewWorkspace) }
    },
    writeTests: invoker('quality:write-tests', field('drafts')<TestDraft[]>),
    revealFile: invoker('quality:reveal-file', field('relativePath')<string>),
    cancelVerification: invoker('quality:cancel-verification'),
    applyRemediation: invoker('quality:apply-remediation', field('patch')<FilePatch>),
    revertRemediation: invoker('quality:revert-remediation', field('patch')<FilePatch>),
    onWorkspaceChanged: subscriber('quality:workspace-changed'),
    onFirstChanges: subscriber('quality:first-changes'),
    onScanProgress: subscriber('quality:scan-progress'),
  }
}

/**
 * Only runs checks and reports their progress; cancelling them is in `qualityApi`.
 */
export function runnerApi(line: Line) {
  const { invoker, subscriber } = operationsOver<QualityRequests, QualityEvents>(line, patience)
  return {
    runChecks: invoker('quality:run-checks', field('checks')<CheckName[]>),
    onVerificationProgress: subscriber('quality:verification-progress'),
  }
}
