import { create } from 'zustand'
import { modelConnected } from '../../ai/ai-backend'
import { createAiChatClient } from '../../ai/create-chat-client'
import { errorText } from '../../base/error-text'
import { inSteps } from '../../base/steps'
import { planReviewBatches } from '../model/batches'
import { nameOfTarget } from '../model/judged-lines'
import type { ProjectSnapshot, ReviewWorkspace } from '../model/records'
import { useReviewProgressStore } from '../progress/progress-store'
import { findingLanguage, reviewKey } from '../progress/review-key'
import { ProgressWriter } from './progress-writer'
import { reviewBatch } from './review-batch'
import { statusOf } from './review-failure'
import { ReviewTaskPool } from './review-task-pool'

interface LiveReview {
  running: boolean
  /** The user has stopped it, and its last request still ends. */
  stopping: boolean
  /** What ended it before it could ask for anything; empty when nothing did. */
  error: string
  /** Which lines the model judges now. */
  place?: { path: string; line: number }
}

const atRest: LiveReview = { running: false, stopping: false, error: '', place: undefined }

/** The review that is going on, whatever is on the screen. How far it is stands in the progress store. */
export const useLiveReview = create<LiveReview>()(() => atRest)

/** With these answers every further request would fail, too: who asks is unknown, has nothing left, or asks too often. */
const endings = [401, 402, 429]

let current: AbortController | undefined

export function stopReview(): void {
  if (!current) return
  useLiveReview.setState({ stopping: true })
  current.abort()
}

/** Asks for all batches that are not done yet, one after another. */
export async function startReview(snapshot: ProjectSnapshot, workspace: ReviewWorkspace): Promise<void> {
  if (current) return
  const stop = new AbortController()
  current = stop
  const key = reviewKey(snapshot, workspace)
  useReviewProgressStore.getState().activate(key, workspace)
  // Other code, or another language: what is found now would belong to nobody.
  const unfollow = useReviewProgressStore.subscribe((state) => state.key !== key && stop.abort())
  useLiveReview.setState({ ...atRest, running: true })
  try {
    if (await modelConnected()) await reviewAll(snapshot, workspace, stop.signal)
  } catch (error) {
    if (!stop.signal.aborted) useLiveReview.setState({ error: errorText(error) })
  } finally {
    unfollow()
    current = undefined
    useLiveReview.setState({ running: false, stopping: false, place: undefined })
  }
}

async function reviewAll(
  snapshot: ProjectSnapshot,
  workspace: ReviewWorkspace,
  signal: AbortSignal,
): Promise<void> {
  const language = findingLanguage()
  const { files } = useReviewProgressStore.getState()
  const batches = await inSteps(
    planReviewBatches(
      snapshot,
      workspace,
      (target, change) => nameOfTarget(change, target) in (files[change.path]?.judged ?? {}),
    ),
  )
  const progress = new ProgressWriter(workspace, batches)
  let pool: ReviewTaskPool | undefined
  const client = createAiChatClient((createTransport) => {
    pool = new ReviewTaskPool(createTransport)
    return pool
  })
  try {
    for (const batch of batches) {
      if (signal.aborted) return
      const { path, from } = batch[0]!
      useLiveReview.setState({ place: { path, line: from } })
      progress.begin(batch)
      try {
        const onRetryAt = (retryAt: number) => progress.wait(batch, retryAt)
        const findings = await reviewBatch(snapshot, workspace, batch, {
          ...{ client, language, signal, onRetryAt },
        })
        progress.complete(batch, findings)
      } catch (error) {
        if (signal.aborted) return progress.pause(batch)
        progress.fail(batch, error)
        if (endings.includes(statusOf(error) ?? 0)) return
      }
    }
  } finally {
    await pool?.finish()
  }
}
