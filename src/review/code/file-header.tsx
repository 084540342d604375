/*
 * Draws the heading of the file on view: its path, a line of facts, the state of its review and
 * the tools passed in by the parent. The change and the text come from the shown file, and whether
 * its symbols are incomplete comes from the snapshot. ReviewLine follows the progress store for
 * its path by itself, so the header needs no progress passed in.
 */
import { type ReactNode, useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { turnsDirection } from '../../base/hidden-characters'
import { FileKindIcon } from '../file-kind-icon'
import type { ProjectSnapshot } from '../model/records'
import { useReviewProgressStore } from '../progress/progress-store'
import { reviewStateLabel } from '../progress/review-state-label'
import type { ShownFile } from './shown-file'

interface FileHeaderProps {
  snapshot: ProjectSnapshot
  file: ShownFile
  /** The tools beside it. */
  children: ReactNode
}

/** Which file is on view, how it has changed and what its review has come to. */
export function FileHeader({ snapshot, file: { path, change, text }, children }: FileHeaderProps) {
  const { t } = useTranslation()
  const entry = snapshot.symbolMap.files[path]
  // Facts that do not apply are undefined or false and are filtered out before joining, so no
  // separator is left without a neighbour.
  const facts = [
    change
      ? `${t(`qualityReview.${change.status}`)} · ${t('qualityReview.blocks', { count: change.hunks.length })}`
      : t('qualityReview.unchanged'),
    change?.from && `${change.from} → ${path}`,
    change?.modes,
    change?.isEarlierHidden && t('qualityReview.hidden.earlier'),
    entry?.incomplete && t('qualityReview.partial'),
  ]
  // Kept until the text changes, so that other renders do not examine a long file again.
  const isTurned = useMemo(() => turnsDirection(text), [text])
  // For 'src/a.ts' the last slash is at 3, so the name starts at 4. Without a slash -1 + 1 gives
  // 0, and the whole path is the name.
  const nameAt = path.lastIndexOf('/') + 1
  return (
    <header className="kr-file-header">
      <div>
        <h2 title={path}>
          <FileKindIcon path={path} />
          <span dir="ltr">
            <span>{path.slice(0, nameAt)}</span>
            <strong>{path.slice(nameAt)}</strong>
          </span>
        </h2>
        <p>
          <span>{facts.filter(Boolean).join(' · ')}</span>
          <ReviewLine path={path} />
          {isTurned && <strong data-tone="failed">{t('baseUi.turningCharacter')}</strong>}
        </p>
      </div>
      {children}
    </header>
  )
}

function ReviewLine({ path }: { path: string }) {
  const { t } = useTranslation()
  const state = useReviewProgressStore(({ files }) => files[path])
  // A file without an entry in the progress store gets no review line at all.
  if (!state) return null
  const { status, findings, completed, total } = state
  const { tone, label } = reviewStateLabel(state)
  const count = findings.length
  const found = t('qualityReview.findingCount', { count })
  // 'No issues' is said only once the review is done; until then the findings so far stand beside
  // the progress.
  const result =
    status !== 'done'
      ? `${t('qualityReview.fileProgress', { done: completed, count: total })} · ${found}`
      : count > 0
        ? found
        : t('qualityReview.noIssues')
  return (
    <span data-tone={tone} title={t('qualityReview.review')}>
      {label} · {result}
    </span>
  )
}
