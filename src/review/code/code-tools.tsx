/*
 * Draws the tools of a file: a choice of view, a choice of layout, a search field and two step
 * buttons. View and layout are read from the review view store and written straight back to it,
 * while the query and the position belong to the parent and change only through onQuery and
 * onStep. The step buttons serve matches and changes alike: a query alters their labels here, but
 * the parent decides what a step moves through.
 */
import { useTranslation } from 'react-i18next'
import { IconButton } from '../../ui-kit/icon-button'
import { ChevronDown, ChevronUp, Columns2, Rows2 } from '../../ui-kit/icons'
import { Select } from '../../ui-kit/select'
import { TextInput } from '../../ui-kit/text-input'
import {
  type CodeView,
  codeViews,
  diffLayouts,
  setCodeView,
  setDiffLayout,
  useReviewView,
} from '../workbench/review-view'

interface CodeToolsProps {
  /** A file that has not changed can be shown in one way only. */
  isChanged: boolean
  /**
   * An empty string means that nothing is looked for, which also hides the position and the count.
   */
  query: string
  /** Of the matches, or of the changes while nothing is looked for. */
  count: number
  /** Number of the match that is in view. */
  place: number
  onQuery: (query: string) => void
  /**
   * 1 goes forward and -1 back. The buttons are disabled at a count of 0, but Enter in the search
   * field is not, so the receiver has to cope with an empty list.
   */
  onStep: (step: 1 | -1) => void
}

/**
 * Looked up by the values of diffLayouts, so a further layout needs its icon here.
 */
const layoutIcons = { unified: <Rows2 />, split: <Columns2 /> }

/** How a file is shown, and the ways through it. */
export function CodeTools({ isChanged, query, count, place, onQuery, onStep }: CodeToolsProps) {
  const { t } = useTranslation()
  const codeView = useReviewView((state) => state.codeView)
  const diffLayout = useReviewView((state) => state.diffLayout)
  const search = t('qualityReview.search')
  return (
    <div className="kr-code-tools">
      {isChanged && (
        <Select
          size="xs"
          ariaLabel={t('qualityReview.codeView')}
          value={codeView}
          options={codeViews.map((value) => ({ value, label: t(`qualityReview.view_${value}`) }))}
          onValueChange={(value) => setCodeView(value as CodeView)}
        />
      )}
      {isChanged && codeView !== 'source' && (
        <fieldset aria-label={t('qualityReview.layout')}>
          {diffLayouts.map((layout) => (
            <IconButton
              key={layout}
              icon={layoutIcons[layout]}
              label={t(`qualityReview.${layout}`)}
              active={layout === diffLayout}
              aria-pressed={layout === diffLayout}
              onClick={() => setDiffLayout(layout)}
            />
          ))}
        </fieldset>
      )}
      <span className="kr-code-find">
        <TextInput
          type="search"
          size="xs"
          aria-label={search}
          placeholder={search}
          value={query}
          onChange={({ target }) => onQuery(target.value)}
          onKeyDown={(event) => {
            // An empty query also turns the step buttons back to the changes.
            if (event.key === 'Escape') onQuery('')
            // While an input method is composing, Enter accepts the composed text and must not
            // jump to another match. With Shift it goes backwards.
            if (event.key === 'Enter' && !event.nativeEvent.isComposing) onStep(event.shiftKey ? -1 : 1)
          }}
        />
        {query && (
          <small aria-live="polite">
            {place}/{count}
          </small>
        )}
      </span>
      <IconButton
        icon={<ChevronUp />}
        label={query ? `${search} ↑` : t('qualityReview.previous')}
        title={query ? undefined : `${t('qualityReview.previous')} (P)`}
        disabled={count === 0}
        onClick={() => onStep(-1)}
      />
      <IconButton
        icon={<ChevronDown />}
        label={query ? `${search} ↓` : t('qualityReview.next')}
        title={query ? undefined : `${t('qualityReview.next')} (N)`}
        disabled={count === 0}
        onClick={() => onStep(1)}
      />
    </div>
  )
}
