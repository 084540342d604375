/*
 * Lists the files with the state of their review and unfolds each into progress, failure and
 * findings. States come from the progress store by path, while the workspace gives the changed
 * files and their order. Which rows are open is kept in the view store, so a row that the virtual
 * list drops and draws again keeps its state. Pressing a finding moves the code to its place and
 * opens its card there.
 */
import { memo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { said } from '../../locales/said'
import { Checkbox } from '../../ui-kit/checkbox'
import { ChevronRight } from '../../ui-kit/icons'
import { VirtualList } from '../../ui-kit/virtual-list'
import { findingKey } from '../code/finding-card'
import { FileName } from '../file-name'
import type { ReviewWorkspace } from '../model/records'
import type { FileReviewState } from '../progress/file-review-state'
import { useReviewProgressStore } from '../progress/progress-store'
import { reviewStateLabel } from '../progress/review-state-label'
import { openChange, openChanges, toggleOpen, useReviewView } from './review-view'
import { UpgradeButton } from './upgrade-button'

/** How the review of each changed file went. */
export function FileResults({ workspace: { changes } }: { workspace: ReviewWorkspace }) {
  const { t } = useTranslation()
  const reviews = useReviewProgressStore((state) => state.files)
  const [onlyIssues, setOnlyIssues] = useState(false)
  const changed = changes.map(({ path }) => path)
  // A file with no review yet counts as one without findings.
  const isFound = (path: string) => (reviews[path]?.findings.length ?? 0) > 0
  // Whoever needs what has changed may have been reviewed with it.
  const paths = [...new Set([...changed, ...Object.keys(reviews).filter(isFound)])]
  // Taken from paths and not from changes, so an unchanged file with findings counts on both sides
  // of the "n / m" beside the box.
  const withIssues = paths.filter(isFound)
  // Decides between "no issues" and "none yet" when the filter leaves nothing. One failed or
  // waiting file is enough for "none yet"; with no files at all, every() gives true.
  const isDone = paths.every((path) => reviews[path]?.status === 'done')
  return (
    <section className="kr-file-results">
      <label>
        <Checkbox checked={onlyIssues} onChange={({ target }) => setOnlyIssues(target.checked)} />
        {t('qualityReview.onlyIssueFiles')}
        <small>
          {withIssues.length} / {paths.length}
        </small>
      </label>
      {onlyIssues && withIssues.length === 0 && (
        <p role="status">{t(isDone ? 'qualityReview.noIssues' : 'qualityReview.noIssueFilesYet')}</p>
      )}
      <VirtualList
        items={onlyIssues ? withIssues : paths}
        keyOf={(path) => path}
        rowHeight={28}
        label={t('qualityReview.files')}
      >
        {(path) => <FileResult path={path} review={reviews[path]} />}
      </VirtualList>
    </section>
  )
}

/**
 * Any progress draws the list again; memo spares the rows whose path and review object are still
 * the same.
 */
const FileResult = memo(function FileResult({ path, review }: { path: string; review?: FileReviewState }) {
  const { t } = useTranslation()
  // The prefix keeps a row apart from other things that share the store's record of what is open.
  const key = `result:${path}`
  const { status, findings = [] } = review ?? {}
  // A failed file is open by default, but once the user has toggled the row, that choice wins.
  // Without a review there is nothing to unfold, and a press opens the file's changes instead.
  const isOpen = useReviewView(({ open }) => open[key] ?? status === 'failed') && review !== undefined
  const { tone, label } = reviewStateLabel(review)
  const count = t('qualityReview.findingCount', { count: findings.length })
  return (
    <div className="kr-file-result" data-tone={tone}>
      <button
        type="button"
        aria-expanded={review && isOpen}
        title={path}
        onClick={() => (review ? toggleOpen(key, !isOpen) : openChanges(path))}
      >
        <ChevronRight className="kr-directional" />
        <FileName path={path} />
        <em>{label}</em>
        {findings.length > 0 && (
          <b role="img" aria-label={count} title={count}>
            {findings.length}
          </b>
        )}
      </button>
      {isOpen && review && <ResultDetails review={review} />}
    </div>
  )
})

/**
 * Statuses with a text of their own; others are told by how much was done.
 */
const failureTexts = new Map([
  [401, 'login'],
  [402, 'quota'],
  [429, 'retryLater'],
])

function ResultDetails({ review }: { review: FileReviewState }) {
  const { t } = useTranslation()
  const { status, completed, total, findings, retryAt, error, errorStatus = 0 } = review
  // The status is asked first, then the progress. A 500 after 2 of 5 parts gives
  // 'incompleteResult', the same with 0 done gives 'noResult', and a 429 gives 'retryLater' in
  // both cases. An error without a status counts as 0, which the map does not hold.
  const failure = failureTexts.get(errorStatus) ?? (completed > 0 ? 'incompleteResult' : 'noResult')
  return (
    <div>
      <small>
        {t('qualityReview.fileProgress', { done: completed, count: total })} ·{' '}
        {t('qualityReview.findingCount', { count: findings.length })}
      </small>
      {retryAt !== undefined && <p role="status">{t('qualityReview.retryWaiting')}</p>}
      {error && (
        <div role="status" className="kr-file-failure">
          {errorStatus === 429 && 'HTTP 429 · '}
          {t(`qualityReview.${failure}`)}
          <details>
            <summary>{t('planProgress.details')}</summary>
            {said(error)}
          </details>
          {errorStatus === 402 && <UpgradeButton />}
        </div>
      )}
      {status === 'done' && findings.length === 0 && <p>{t('qualityReview.noIssues')}</p>}
      {findings.map(({ id, path, side, line, priority, title }) => (
        <button
          key={id}
          type="button"
          data-priority={priority}
          onClick={() => {
            // Uses the finding's own place, then opens its card with a fixed true, so pressing the
            // same finding twice does not close it again.
            openChange({ path, side, line })
            toggleOpen(findingKey(id), true)
          }}
        >
          <b>{priority}</b> · L{line} <bdi>{title}</bdi>
        </button>
      ))}
    </div>
  )
}
