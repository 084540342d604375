import { create } from 'zustand'
import { isRecord, isText } from '../../base/record'
import type { ReviewFinding } from '../model/findings'
import type { JudgedLines } from '../model/judged-lines'
import type { ReviewWorkspace } from '../model/records'
import { carriedOver } from './carried-over'
import { lastReview } from './review-key'
import { keepInMap, readStoredMap } from './stored-map'

const statuses = ['pending', 'running', 'done', 'failed'] as const

/** How far the review of one changed file is. */
export interface FileReviewState {
  status: (typeof statuses)[number]
  /** Of the batches that hold lines of it. */
  completed: number
  total: number
  judged: JudgedLines
  findings: ReviewFinding[]
  /** Why it failed last. */
  error?: string
  /** The HTTP status of that failure. */
  errorStatus?: number
  /** When the model is asked again, in milliseconds since 1970. */
  retryAt?: number
}

interface Progress {
  files: Record<string, FileReviewState>
}

export interface ReviewProgressStore extends Progress {
  /** The review on view; empty before the first. */
  key: string
  update(files: Record<string, FileReviewState>): void
  /** Shows another review, as far as it had come, or as far as the last one of these lines had. */
  activate(key: string, workspace: ReviewWorkspace): void
}

const storageKey = 'korrindal.review.sessions.v1'

const isCount = (value: unknown): value is number => Number.isInteger(value) && (value as number) >= 0

const isFileState = (state: unknown): boolean =>
  isRecord(state) &&
  (statuses as readonly unknown[]).includes(state.status) &&
  isCount(state.completed) &&
  isCount(state.total) &&
  state.completed <= state.total &&
  isRecord(state.judged) &&
  Object.values(state.judged).every(isCount) &&
  Array.isArray(state.findings) &&
  state.findings.every((finding) => isRecord(finding) && isText(finding.id) && isText(finding.path))

const stored = readStoredMap<Progress>(
  storageKey,
  ({ files }) => isRecord(files) && Object.values(files).every(isFileState),
)

export const useReviewProgressStore = create<ReviewProgressStore>()((set, get) => ({
  key: '',
  files: {},
  update(changed) {
    const files = { ...get().files, ...changed }
    set({ files })
    keepInMap(storageKey, stored, get().key, { files: atRest(files) })
  },
  activate(key, workspace) {
    if (key === get().key) return
    // Each saved file makes a new review. It is stored when somebody goes on with it: others need the place.
    const files = stored.get(key)?.files ?? carriedOver(lastReview(stored, key)?.files ?? {}, workspace)
    set({ key, files })
  },
}))

/** Nothing runs any more when this is read again. */
const atRest = (files: Progress['files']): Progress['files'] =>
  Object.fromEntries(
    Object.entries(files).map(([path, state]) => [
      path,
      state.status === 'running' ? { ...state, status: 'pending', retryAt: undefined } : state,
    ]),
  )
