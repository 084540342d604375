import { create } from 'zustand'
import { modelConnected } from '../../ai/ai-backend'
import { createAiChatClient } from '../../ai/create-chat-client'
import { errorText } from '../../base/error-text'
import { inSteps, type Steps } from '../../base/steps'
import { planReviewBatches } from '../model/batches'
import { isMarked, type LineMarks, withMarks } from '../model/line-marks'
import type { FileChange, ProjectSnapshot, ReviewWorkspace } from '../model/records'
import { changeOf, linesOfTarget, type ReviewBatch } from '../model/review-context'
import { followRenames } from '../progress/follow-renames'
import { allFollowed, reviewStateOf, useReviewProgressStore } from '../progress/progress-store'
import { findingLanguage } from '../progress/review-language'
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
  const language = findingLanguage()
  const next = { snapshot, workspace, language }
  // Another project, or another language: what is found now would belong to nobody.
  if (!isSameReview(next)) current?.abort()
  shown = next
  followRenames(snapshot, workspace)
  useReviewProgressStore.getState().activate({ root: snapshot.root, language }, workspace, snapshot.files)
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
  const begun = new Set(first.workspace.changes)
  /** Only an edit gives them another chance. */
  const failed = new WeakMap<FileChange, LineMarks>()
  let planned: ReviewWorkspace | undefined
  let batches: ReturnType<typeof planReviewBatches> | undefined
  try {
    while (!signal.aborted) {
      await allFollowed()
      const { snapshot, workspace } = shown!
      if (workspace !== planned) {
        progress.plan(workspace)
        planned = workspace
        batches = planReviewBatches(snapshot, workspace, {
          isJudged: (change, side, line) =>
            isMarked(judgedOf(change), change, side, line) ||
            isMarked(failed.get(change) ?? '', change, side, line),
          // Files that somebody works on may change once more.
          isLate: (change) => !begun.has(change),
        })
      }
      const batch = await inSteps(nextOf(batches!))
      if (!batch && workspace === shown!.workspace) return
      if (!batch || signal.aborted) continue
      const { path, from } = batch[0]!
      useLiveReview.setState({ place: { path, line: from } })
      progress.begin(batch)
      try {
        const onRetryAt = (retryAt: number) => progress.wait(batch, retryAt)
        const findings = await reviewBatch(snapshot, workspace, batch, {
          client,
          language,
          signal,
          onRetryAt,
        })
        progress.complete(batch, findings, workspace, shown!.workspace)
      } catch (error) {
        if (signal.aborted) return progress.pause(batch)
        progress.fail(batch, error)
        if (endings.includes(statusOf(error) ?? 0)) return
        for (const target of batch) {
          const change = changeOf(workspace, target.path)!
          failed.set(change, withMarks(failed.get(change) ?? '', change, linesOfTarget(target)))
        }
      }
    }
  } finally {
    await pool?.finish()
  }
}

const judgedOf = ({ path }: FileChange): LineMarks => reviewStateOf(path)?.judged ?? ''

function* nextOf(batches: ReturnType<typeof planReviewBatches>): Steps<ReviewBatch | undefined> {
  for (;;) {
    const { done, value } = batches.next()
    if (done || value) return value || undefined
    yield
  }
}
