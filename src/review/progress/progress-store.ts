import { create } from 'zustand'
import { isRecord, isText } from '../../base/record'
import type { ReviewFinding } from '../model/findings'
import { keepInMap, readStoredMap } from './stored-map'

const statuses = ['pending', 'running', 'done', 'failed'] as const

/** How far the review of one changed file is. */
export interface FileReviewState {
  status: (typeof statuses)[number]
  /** Of the batches that hold lines of it. */
  completed: number
  total: number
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
  /** Places of the batches in the plan. */
  completedBatches: number[]
}

export interface ReviewProgressStore extends Progress {
  /** The review on view; empty before the first. */
  key: string
  update(files: Record<string, FileReviewState>): void
  /** Notes a batch together with what it led to, so that neither can be lost without the other. */
  markBatch(index: number, files: Record<string, FileReviewState>): void
  /** Shows another review, as far as it had come. */
  activate(key: string): void
}

const storageKey = 'korrindal.review.sessions.v1'
const nothing: Progress = { files: {}, completedBatches: [] }

const isCount = (value: unknown): value is number => Number.isInteger(value) && (value as number) >= 0

const isFileState = (state: unknown): boolean =>
  isRecord(state) &&
  (statuses as readonly unknown[]).includes(state.status) &&
  isCount(state.completed) &&
  isCount(state.total) &&
  state.completed <= state.total &&
  Array.isArray(state.findings) &&
  state.findings.every((finding) => isRecord(finding) && isText(finding.id) && isText(finding.path))

const stored = readStoredMap<Progress>(
  storageKey,
  ({ files, completedBatches }) =>
    isRecord(files) &&
    Object.values(files).every(isFileState) &&
    Array.isArray(completedBatches) &&
    completedBatches.every(isCount),
)

export const useReviewProgressStore = create<ReviewProgressStore>()((set, get) => ({
  key: '',
  ...nothing,
  update: (files) => set({ files: { ...get().files, ...files } }),
  markBatch(index, files) {
    set({
      files: { ...get().files, ...files },
      completedBatches: [...new Set([...get().completedBatches, index])],
    })
  },
  activate(key) {
    if (key === get().key) return
    const { files, completedBatches } = stored.get(key) ?? nothing
    set({ key, files, completedBatches })
  },
}))

useReviewProgressStore.subscribe(({ key, files, completedBatches }) => {
  // Each saved file makes a new review. Those that nobody has begun must not push out others.
  if (!key || (Object.keys(files).length === 0 && !stored.has(key))) return
  keepInMap(storageKey, stored, key, { files: atRest(files), completedBatches })
})

/** Nothing runs any more when this is read again. */
const atRest = (files: Progress['files']): Progress['files'] =>
  Object.fromEntries(
    Object.entries(files).map(([path, state]) => [
      path,
      state.status === 'running' ? { ...state, status: 'pending', retryAt: undefined } : state,
    ]),
  )
