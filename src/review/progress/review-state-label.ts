/*
 * Maps a file's review state, or its absence, to a tone for styling and a translated label, with
 * all the cases decided in standOf.
 */
import { i18n } from '../../locales/i18n'
import type { FileReviewState } from './file-review-state'

export type ReviewTone = 'pending' | 'done' | 'running' | 'partial' | 'failed'

/** How the review of a file stands, for people. */
export function reviewStateLabel(state: FileReviewState | undefined): { tone: ReviewTone; label: string } {
  const [tone, text] = standOf(state)
  return { tone, label: i18n.t(`qualityReview.state_${text}`) }
}

function standOf(state: FileReviewState | undefined): [ReviewTone, string] {
  if (!state) return ['pending', 'pending']
  const { status, completed } = state
  if (status === 'done' || status === 'running') return [status, status]
  // Progress outweighs failure: 'failed' with 3 completed gives 'partial', with 0 it gives
  // 'failed'.
  if (completed > 0) return ['partial', 'partial']
  return status === 'failed' ? ['failed', 'failed'] : ['pending', 'resume']
}
