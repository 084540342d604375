/*
 * Derives the state of the review from the changes, the progress per file and the flags of the
 * live run. Nothing is stored here, so the numbers and the label always belong to the same render.
 */
import { useTranslation } from 'react-i18next'
import type { ReviewWorkspace } from '../model/records'
import { useReviewProgressStore } from '../progress/progress-store'
import { useLiveReview } from '../run/live-review'

/** How far the review of all changes is, in numbers and in words. */
export function useReviewState({ changes }: ReviewWorkspace) {
  const { t } = useTranslation()
  const files = useReviewProgressStore((state) => state.files)
  const running = useLiveReview((state) => state.running)
  const stopping = useLiveReview((state) => state.stopping)
  // A change without a record matches no status, and so ends up among the pending ones.
  const count = (status: string) => changes.filter(({ path }) => files[path]?.status === status).length
  const total = changes.length
  const [completed, failed] = [count('done'), count('failed')]
  const processed = completed + failed
  // Without the first condition, a workspace with no changes would count as done, 0 being equal to
  // 0.
  const isDone = total > 0 && completed === total
  const isBegun = changes.some(({ path }) => files[path])

  // The order decides: with 3 done and 1 failed of 4, isDone is false, but all are processed, so
  // the label is that of an ended review to retry.
  function label(): string {
    if (stopping) return 'scanFlow.stopping'
    if (running) return 'qualityReview.state_running'
    if (isDone) return 'qualityReview.state_done'
    if (total > 0 && processed === total) return 'qualityReview.endedRetry'
    return isBegun ? 'qualityReview.paused' : 'qualityReview.notReviewed'
  }

  return {
    running,
    stopping,
    isDone,
    isBegun,
    total,
    completed,
    failed,
    processed,
    pending: total - processed,
    label: t(label()),
  }
}
