/*
 * Shows the marks of one file: a check once its change is read, a bar for its review, and a letter
 * for its status or for a test. Each part comes from its own store by path, so the marks follow
 * reading and reviewing without the tree being rebuilt.
 */
import { useTranslation } from 'react-i18next'
import { Check } from '../../ui-kit/icons'
import { changeOf } from '../model/review-context'
import { useReviewProgressStore } from '../progress/progress-store'
import { isAllRead, useReadMarks } from '../progress/read-marks'
import { reviewStateLabel } from '../progress/review-state-label'
import type { FileTreeMetadata } from './file-tree'
import { useReviewProject } from './review-project'

const badges = { added: 'A', modified: 'M', deleted: 'D', renamed: 'R' }

/** What is known of a file, beside its name. */
export function FileMarks({ path, status, test }: { path: string } & FileTreeMetadata) {
  const { t } = useTranslation()
  const review = useReviewProgressStore(({ files }) => files[path])
  const workspace = useReviewProject((state) => state.workspace)
  const change = workspace && changeOf(workspace, path)
  // A file without a change never counts as read, whatever the marks hold.
  const isRead = useReadMarks(({ marks }) => change !== undefined && isAllRead(marks, change))
  const { tone, label } = reviewStateLabel(review)
  // A new mode alone leaves no lines to be judged.
  const [completed, total] = review?.total
    ? [review.completed, review.total]
    : [Number(review?.status === 'done'), 1]
  // With a total of 0 the bar has a maximum of 1: 'done' fills it, any other status leaves it
  // empty.
  return (
    <>
      {isRead && <Check className="kr-file-read" aria-label={t('qualityReview.read')} />}
      {review && (
        <progress
          className="kr-file-progress"
          data-tone={tone}
          max={total}
          value={completed}
          title={label}
          aria-label={`${path.slice(path.lastIndexOf('/') + 1)} · ${label}`}
        />
      )}
      {status ? (
        <b data-status={status} title={t(`qualityReview.${status}`)}>
          {badges[status]}
        </b>
      ) : (
        test && <b title={t('qualityReview.test')}>T</b>
      )}
    </>
  )
}
