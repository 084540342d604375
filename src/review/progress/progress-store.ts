import { create } from 'zustand'
import { inSteps, type Steps } from '../../base/steps'
import type { ReviewFinding } from '../model/findings'
import { areOfSameLines, withMarks } from '../model/line-marks'
import type { FileChange, ProjectFile, ReviewWorkspace } from '../model/records'
import { carriedOver } from './carried-over'
import { type FileReviewState, type KeptReview, mostStates } from './file-review-state'
import { promptVersion } from './review-language'
import { joinLate, keepReviewRecord, readReviewRecord, reviewRecords } from './review-records'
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

/** Another branch changes thousands of files at once. The first of them are followed at once, the others in steps. */
const mostAtOnce = 100
let late = new Map<string, FileChange>()
let following: Promise<unknown> = Promise.resolve()

/** Settles when it is known of all files how far their review had come. */
export const allFollowed = (): Promise<unknown> => following

export const useReviewProgressStore = create<ReviewProgressStore>()((set, get) => ({
  root: '',
  language: '',
  files: {},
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
    const all = [...changes, ...others]
    const isKnown = (change: FileChange) =>
      isSame && shown.get(change.path) === change && !late.has(change.path)
    const known = all.flatMap((change) => {
      const state = isKnown(change) && files[change.path]
      return state ? [[change.path, state]] : []
    })
    late = new Map(all.filter((change) => !isKnown(change)).map((change) => [change.path, change]))
    shown = new Map(all.map((change) => [change.path, change]))
    set({ ...owner, files: Object.fromEntries(known) })
    follow([...late.keys()].slice(0, mostAtOnce))
    if (late.size > 0) following = inSteps(followRest(late))
  },
}))

/** Finds out how far the review of these files had come. */
function follow(paths: readonly string[]): void {
  const { root, language, files } = useReviewProgressStore.getState()
  const dispositionOf = dispositionsIn(root)
  const found = paths.flatMap((path) => {
    const change = late.get(path)
    late.delete(path)
    const state = change && carriedOver(change, statesOf({ root, language }, path), dispositionOf)
    return state ? [[path, state]] : []
  })
  if (found.length > 0) useReviewProgressStore.setState({ files: { ...files, ...Object.fromEntries(found) } })
}

function* followRest(mine: typeof late): Steps<void> {
  // What was shown since has a list of its own.
  while (mine === late && mine.size > 0) {
    follow([...mine.keys()].slice(0, 10))
    yield
  }
}

/** What is known of a file. Whoever goes on with its review can't wait. */
export function reviewStateOf(path: string): FileReviewState | undefined {
  if (late.has(path)) follow([path])
  return useReviewProgressStore.getState().files[path]
}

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

joinLate<KeptReview[]>('reviewed', (known, late) => [...late, ...known].slice(-mostStates))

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

/**
 * How many batches a review needs is no news: the next run counts them anew. Nor is it that one is to come, which a
 * review says of thousands of files as it begins.
 */
const hasNews = (before: FileReviewState | undefined, now: FileReviewState): boolean =>
  (before?.judged ?? '') !== now.judged ||
  (before ? before.findings !== now.findings : now.findings.length > 0) ||
  before?.error !== now.error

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
