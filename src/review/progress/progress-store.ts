import { create } from 'zustand'
import type { ReviewFinding } from '../model/findings'
import { areOfSameLines, withMarks } from '../model/line-marks'
import type { FileChange, ProjectFile, ReviewWorkspace } from '../model/records'
import { carriedOver } from './carried-over'
import { type FileReviewState, type KeptReview, mostStates } from './file-review-state'
import { promptVersion } from './review-language'
import { keepReviewRecord, readReviewRecord, reviewRecords } from './review-records'
import { dispositionsIn } from './triage'

/** What a review belongs to. */
export interface ReviewOwner {
  root: string
  /** In which findings are written. */
  language: string
}

export interface ReviewProgressStore extends ReviewOwner {
  files: Record<string, FileReviewState>
  update(files: Record<string, FileReviewState>): void
  /**
   * Shows other changes, as far as the review of these lines had come.
   *
   * @param files of the whole project: some may have been reviewed as they are
   */
  activate(owner: ReviewOwner, workspace: ReviewWorkspace, files?: readonly ProjectFile[]): void
}

/** The changes on view. Those that stay the same stay the same objects, and so does what is known of them. */
let shown = new Map<string, FileChange>()

export const useReviewProgressStore = create<ReviewProgressStore>()((set, get) => ({
  ...{ root: '', language: '', files: {} },
  update(changed) {
    const { root, language, files } = get()
    set({ files: { ...files, ...changed } })
    for (const [path, state] of Object.entries(changed)) {
      if (hasNews(files[path], state)) keep({ root, language }, path, state)
    }
  },
  activate(owner, { changes }, projectFiles = []) {
    const changed = new Set(changes.map(({ path }) => path))
    const found = reviewRecords(owner.root, 'found')
    const others = projectFiles.filter(({ path }) => found.has(path) && !changed.has(path)).map(asItIs)
    const { root, language, files } = get()
    const isSame = root === owner.root && language === owner.language
    const states = [...changes, ...others].map((change) => {
      if (isSame && shown.get(change.path) === change) return [change.path, files[change.path]] as const
      return [
        change.path,
        carriedOver(change, statesOf(owner, change.path), dispositionsIn(owner.root)),
      ] as const
    })
    shown = new Map([...changes, ...others].map((change) => [change.path, change]))
    set({
      ...owner,
      files: Object.fromEntries(states.filter(([, state]) => state)) as ReviewProgressStore['files'],
    })
  },
}))

/** Puts a finding away whose line has changed. What the user has decided of it counts again when the line comes back. */
export function closeFinding(finding: ReviewFinding): void {
  const { path } = finding
  const { files, update } = useReviewProgressStore.getState()
  const state = files[path]
  if (!state) return
  const findings = state.findings.filter((one) => one !== finding)
  const closed = [...(state.closed ?? []), { ...finding, isClosed: true }]
  update({ [path]: { ...state, findings, closed } })
}

const keptOf = (root: string, path: string) =>
  (readReviewRecord(root, 'reviewed', path) ?? []) as KeptReview[]

const isOf = ({ language }: ReviewOwner, state: KeptReview) =>
  state.language === language && state.prompt === promptVersion

/** What was kept of a file, the newest first. */
function statesOf(owner: ReviewOwner, path: string): FileReviewState[] {
  const found = readReviewRecord(owner.root, 'found', path) as FileReviewState | undefined
  const states = keptOf(owner.root, path).filter((state) => isOf(owner, state))
  return [...states.reverse(), ...(found ? [found] : [])]
}

const unchanged = new WeakMap<ProjectFile, FileChange>()

/** A file as a change that changes nothing. */
function asItIs(file: ProjectFile): FileChange {
  const { path, content } = file
  const known = unchanged.get(file)
  const change = known ?? { path, status: 'modified', before: content, after: content, hunks: [] }
  unchanged.set(file, change)
  return change
}

/** Keeps what a review of a whole file has found, whether or not it has changed, and shows it. */
export function keepFound(owner: ReviewOwner, file: ProjectFile, findings: ReviewFinding[]): void {
  const change = asItIs(file)
  const { path } = file
  const judged = withMarks('', change, [])
  const state: FileReviewState = { status: 'done', completed: 0, total: 0, judged, findings }
  keepReviewRecord(owner.root, 'found', path, state)
  const { root, files } = useReviewProgressStore.getState()
  if (root !== owner.root) return
  const now = carriedOver(shown.get(path) ?? change, statesOf(owner, path), dispositionsIn(root))
  if (now) useReviewProgressStore.setState({ files: { ...files, [path]: now } })
}

/** How many batches a review needs is no news: the next run counts them anew. */
const hasNews = (before: FileReviewState | undefined, now: FileReviewState): boolean =>
  (before?.judged ?? '') !== now.judged || before?.findings !== now.findings || before?.error !== now.error

function keep(owner: ReviewOwner, path: string, state: FileReviewState): void {
  const isReplaced = (one: KeptReview) =>
    isOf(owner, one) && (one.judged === '' || areOfSameLines(one.judged, state.judged))
  const others = keptOf(owner.root, path).filter((one) => !isReplaced(one))
  // Nothing runs any more when this is read again.
  const status = state.status === 'running' ? 'pending' : state.status
  const next: KeptReview = {
    ...state,
    status,
    retryAt: undefined,
    prompt: promptVersion,
    language: owner.language,
  }
  keepReviewRecord(owner.root, 'reviewed', path, [...others, next].slice(-mostStates))
}
