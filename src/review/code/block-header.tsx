/*
 * Draws the bar above a change, with its number, line and enclosing symbol, and two buttons: one
 * unfolds the related code, the other sets or clears the read mark. Neither state is held here.
 * Both come from shared hooks and are changed through their modules' functions, so a header that
 * is unmounted while scrolling finds them again when it returns.
 */
import { memo, useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui-kit/button'
import { Check, Waypoints } from '../../ui-kit/icons'
import type { FileChange, Hunk, ProjectSnapshot, ReviewWorkspace } from '../model/records'
import { relatedCodeForHunk } from '../model/related-code'
import { isBlockRead, markRead, useReadMarks } from '../progress/read-marks'
import { toggleOpen, useReviewView } from '../workbench/review-view'
import { useHoverCard } from './hover-card'
import { RelatedCodeList } from './related-code-list'

/** With a new start of 0 nothing is left, and the old place counts. */
export const lineOfHunk = ({ newStart, oldStart }: Hunk): number => newStart || oldStart

interface BlockHeaderProps {
  snapshot: ProjectSnapshot
  workspace: ReviewWorkspace
  change: FileChange
  block: number
  isCurrent: boolean
}

/** Begins a change: where it is, what belongs to it, and whether it was read. */
export const BlockHeader = memo(function BlockHeader(props: BlockHeaderProps) {
  const { snapshot, workspace, change, block, isCurrent } = props
  const { awaitsSymbols } = snapshot
  const { t, i18n } = useTranslation()
  // The block is an index into the hunks and has to be in range, since nothing below copes without
  // a hunk.
  const hunk = change.hunks[block]!
  // Without an id the place in the file stands in: the third change of src/a.ts gets src/a.ts:2.
  const key = `${change.path}:${hunk.id ?? block}`
  const isRead = useReadMarks(({ marks }) => isBlockRead(marks, change, block))
  const isOpen = useReviewView(({ open }) => open[key] ?? false)
  // Needed even while the list is closed, because the button's label tells the count.
  const related = useMemo(
    () => relatedCodeForHunk(snapshot, workspace, change, hunk),
    [snapshot, workspace, change, hunk],
  )
  const label = t('qualityReview.related', { count: related.length })
  const card = useHoverCard(label, () => <RelatedCodeList related={related} awaitsSymbols={awaitsSymbols} />)
  return (
    <section className="kr-block" dir={i18n.dir()} data-read={isRead} data-current={isCurrent || undefined}>
      <header>
        <h3>
          {t('qualityReview.block', { index: block + 1 })}
          <small>
            {' · '}L{lineOfHunk(hunk)}
          </small>
          <code>{enclosingName(snapshot, change, hunk)}</code>
        </h3>
        <Button
          {...card.handlers}
          size="xs"
          variant="ghost"
          leadingIcon={<Waypoints />}
          aria-expanded={isOpen}
          onClick={() => {
            // The hover card holds the same list that the click unfolds, and would otherwise show
            // it twice.
            card.hide()
            toggleOpen(key, !isOpen)
          }}
        >
          {label}
        </Button>
        <Button
          size="xs"
          variant="ghost"
          leadingIcon={isRead ? <Check /> : undefined}
          aria-pressed={isRead}
          title={isRead ? undefined : `${t('qualityReview.markRead')} (R)`}
          onClick={() => markRead(change, block, !isRead)}
        >
          {t(isRead ? 'qualityReview.read' : 'qualityReview.markRead')}
        </Button>
      </header>
      {isOpen && <RelatedCodeList related={related} awaitsSymbols={awaitsSymbols} />}
    </section>
  )
})

/** What a change is part of, where it does not begin with that itself. */
function enclosingName(
  snapshot: ProjectSnapshot,
  { path }: FileChange,
  { newStart }: Hunk,
): string | undefined {
  // The last match wins, which is the innermost where outer symbols are listed first. With symbols
  // at 10–50 and 20–30, a change at 25 gets the second, but one at 20 gets the first, as a symbol
  // that begins right there doesn't count. A symbol without an end line never matches.
  return snapshot.symbolMap.files[path]?.symbols.findLast(
    ({ line, endLine = line }) => line < newStart && newStart <= endLine,
  )?.name
}
