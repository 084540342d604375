import { create } from 'zustand'
import { modelConnected } from '../../ai/ai-backend'
import { createAiChatClient } from '../../ai/create-chat-client'
import { errorText } from '../../base/error-text'
import { inSteps } from '../../base/steps'
import { planReviewBatches } from '../model/batches'
import { isMarked } from '../model/line-marks'
import type { ProjectSnapshot, ReviewWorkspace } from '../model/records'
import { changeOf, type ReviewBatch } from '../model/review-context'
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

interface ShownReview {
  snapshot: ProjectSnapshot
  workspace: ReviewWorkspace
  language: string
}

/** What was on the screen last. A running review goes along with it. */
let shown: ShownReview | undefined

const isSameReview = (a: ShownReview, b = shown): boolean =>
  a.language === b?.language &&
  a.snapshot.root === b.snapshot.root &&
  a.workspace.scope === b.workspace.scope &&
  a.workspace.roundId === b.workspace.roundId

/** Brings back what is known of these changes. */
export function showReview(snapshot: ProjectSnapshot, workspace: ReviewWorkspace): void {
  const next = { snapshot, workspace, language: findingLanguage() }
  // Another project, or another language: what is found now would belong to nobody.
  if (!isSameReview(next)) current?.abort()
  shown = next
  useReviewProgressStore.getState().activate(reviewKey(snapshot, workspace), workspace)
}

/** Asks for all that is not judged yet, one batch after another. */
export async function startReview(snapshot: ProjectSnapshot, workspace: ReviewWorkspace): Promise<void> {
  if (current) return
  showReview(snapshot, workspace)
  const stop = new AbortController()
  current = stop
  useLiveReview.setState({ ...atRest, running: true })
  try {
    if (await modelConnected()) await reviewAll(stop.signal)
  } catch (error) {
    if (!stop.signal.aborted) useLiveReview.setState({ error: errorText(error) })
  } finally {
    current = undefined
    useLiveReview.setState({ running: false, stopping: false, place: undefined })
  }
}

async function reviewAll(signal: AbortSignal): Promise<void> {
  const first = shown!
  const { language } = first
  const progress = new ProgressWriter(() => isSameReview(first))
  let pool: ReviewTaskPool | undefined
  const client = createAiChatClient((createTransport) => {
    pool = new ReviewTaskPool(createTransport)
    return pool
  })
  let batches: ReviewBatch[] = []
  let planned: ReviewWorkspace | undefined
  try {
    while (!signal.aborted) {
      const { snapshot, workspace } = shown!
      if (workspace !== planned) {
        batches = await planAgain(batches, planned, snapshot, workspace)
        planned = workspace
        if (workspace !== shown!.workspace) continue
        progress.plan(batches, workspace)
      }
      const batch = batches.shift()
      if (!batch) return
      const { path, from } = batch[0]!
      useLiveReview.setState({ place: { path, line: from } })
      progress.begin(batch)
      try {
        const onRetryAt = (retryAt: number) => progress.wait(batch, retryAt)
        const findings = await reviewBatch(snapshot, workspace, batch, {
          ...{ client, language, signal, onRetryAt },
        })
        progress.complete(batch, findings, workspace, shown!.workspace)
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

/** Goes on with what is as it was. Files that somebody works on come last: they may change once more. */
async function planAgain(
  batches: readonly ReviewBatch[],
  last: ReviewWorkspace | undefined,
  snapshot: ProjectSnapshot,
  workspace: ReviewWorkspace,
): Promise<ReviewBatch[]> {
  const isAsBefore = (path: string) => {
    const change = changeOf(workspace, path)
    return change !== undefined && change === (last && changeOf(last, path))
  }
  const left = batches.map((batch) => batch.filter(({ path }) => isAsBefore(path)))
  const { files } = useReviewProgressStore.getState()
  const edited = { ...workspace, changes: workspace.changes.filter(({ path }) => !isAsBefore(path)) }
  const more = await inSteps(
    planReviewBatches(snapshot, edited, (change, side, line) =>
      isMarked(files[change.path]?.judged ?? '', change, side, line),
    ),
  )
  return [...left.filter((batch) => batch.length > 0), ...more]
}
