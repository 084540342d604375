import { create } from 'zustand'
import { isRecord } from '../../base/record'
import type { ReviewWorkspace } from '../model/records'
import { carriedOver } from './carried-over'
import { type FileReviewState, isFileReviewState } from './file-review-state'
import { reviewsLike } from './review-key'
import { keepInMap, readStoredMap } from './stored-map'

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

/** Of one project. Edits that were taken back find their findings there. */
const mostStates = 4

const stored = readStoredMap<Progress>(
  storageKey,
  ({ files }) => isRecord(files) && Object.values(files).every(isFileReviewState),
)

export const useReviewProgressStore = create<ReviewProgressStore>()((set, get) => ({
  key: '',
  files: {},
  update(changed) {
    const files = { ...get().files, ...changed }
    set({ files })
    const { key } = get()
    // While an agent writes, one review passes through many states. They must not push out others.
    for (const old of reviewsLike(stored, key).slice(mostStates)) stored.delete(old.key)
    keepInMap(storageKey, stored, key, { files: atRest(files) })
  },
  activate(key, workspace) {
    if (key === get().key) return
    // Each saved file makes a new review. It is stored when somebody goes on with it: others need the place.
    const reviews = reviewsLike(stored, key)
    const last = reviews.find(({ isSame }) => isSame)?.entry.files ?? {}
    const failed = Object.fromEntries(Object.entries(last).filter(([, { status }]) => status === 'failed'))
    const own = stored.get(key)?.files ?? {}
    const known = carriedOver(
      { ...failed, ...own },
      reviews.map(({ entry }) => entry.files),
      workspace,
    )
    set({ key, files: { ...own, ...known } })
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
