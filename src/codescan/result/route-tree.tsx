/*
 * Shows scanned operations as a grouped tree that can be searched, and collects the ticked ones
 * for a review. One path of data runs from the search and the gap filter through `shown` and
 * `routeGroups` into the tree; the other is the set `chosen`, which the footer button hands to
 * `onReview`. Both meet in the node id, which is the operation's reference and also the key for
 * `reviewable`, `known` and `current`. Filtering does not touch the ticks, so hidden routes stay
 * chosen and are reviewed too.
 */
import { useDeferredValue, useEffect, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { RequestMark } from '../../request/request-mark'
import { Button } from '../../ui-kit/button'
import { Checkbox } from '../../ui-kit/checkbox'
import { IconButton } from '../../ui-kit/icon-button'
import { Eye, Sparkles } from '../../ui-kit/icons'
import { TextInput } from '../../ui-kit/text-input'
import { TreeView, type TreeViewHandle } from '../../ui-kit/tree/tree-view'
import { useTreeLabels } from '../../ui-kit/tree/use-tree-labels'
import type { GapReview, ScanOperation } from '../model/records'
import { referenceOf } from '../model/routes'
import { useGapLabel } from './gap-list'
import { type RouteMetadata, routeGroups } from './route-groups'

interface RouteTreeProps {
  operations: readonly ScanOperation[]
  /** By the reference of their operation. */
  reviewable: ReadonlyMap<string, GapReview>
  /** Those whose code is as it was when the document was made of it. */
  known: ReadonlySet<string>
  /**
   * Looked at only on mounting, to bring that route into view.
   */
  current: string | undefined
  onOpen: (reference: string) => void
  /**
   * Gets either all ticked references or, from the button in a row, just that one.
   */
  onReview: (references: ReadonlySet<string>) => void
}

/** What somebody should look into: gaps, and where the code says something else. */
const openOf = ({ gaps, differences = [] }: ScanOperation) => [...gaps, ...differences]

/** The operations in groups; the ticked ones are those that a model will be asked about. */
export function RouteTree({ operations, reviewable, known, current, onOpen, onReview }: RouteTreeProps) {
  const { t } = useTranslation()
  const labels = useTreeLabels()
  const gapLabel = useGapLabel()
  const tree = useRef<TreeViewHandle<RouteMetadata>>(null)
  // Runs once, so opening another route later does not make the tree jump. `void` is there because
  // an effect may return nothing but a cleanup function.
  useEffect(() => void tree.current?.locateNode(({ id }) => id === current), [])

  const [search, setSearch] = useState('')
  const [onlyGaps, setOnlyGaps] = useState(false)
  // The field answers at once, the list when it can.
  const query = useDeferredValue(search).trim().toLowerCase()
  // Taken from all operations and not from the searched ones, so the button that selects gaps also
  // ticks routes the search hides.
  const withGaps = useMemo(() => operations.filter((operation) => openOf(operation).length > 0), [operations])
  const shown = useMemo(
    () =>
      (onlyGaps ? withGaps : operations).filter((operation) =>
        referenceOf(operation).toLowerCase().includes(query),
      ),
    [operations, withGaps, onlyGaps, query],
  )
  const nodes = useMemo(() => routeGroups(shown), [shown])
  // Also feeds the range in the footer: 12 routes read as 1 to 12 of 12, and an empty list as 0 to
  // 0 instead of 1 to 0.
  const count = shown.length

  // Keeps the selection to what can be reviewed. The first ticks pass through it as well: an
  // operation without gaps or differences is ticked if it has no `review` and is not in `known`,
  // and left alone if either holds. That choice is made on mounting only; operations that arrive
  // later are not ticked by themselves.
  const amongReviewable = (those: readonly ScanOperation[]) =>
    new Set(those.map(referenceOf).filter((reference) => reviewable.has(reference)))
  // What is read from code can be wrong where nothing seems to be missing: a model looks at all that is new.
  const [chosen, setChosen] = useState<ReadonlySet<string>>(() =>
    amongReviewable(
      operations.filter((one) => openOf(one).length > 0 || !(one.review || known.has(referenceOf(one)))),
    ),
  )
  const choose = (reference: string, isChosen: boolean) => {
    // A copy, because React skips the update when it is given the same set again.
    const next = new Set(chosen)
    if (isChosen) next.add(reference)
    else next.delete(reference)
    setChosen(next)
  }

  return (
    <aside className="kr-scan-routes">
      <header>
        <TextInput
          type="search"
          size="xs"
          placeholder={t('scanFlow.search')}
          aria-label={t('scanFlow.search')}
          value={search}
          onChange={({ target }) => setSearch(target.value)}
        />
        <label>
          <Checkbox checked={onlyGaps} onChange={({ target }) => setOnlyGaps(target.checked)} />
          {t('scanFlow.onlyGaps')}
        </label>
        <Button size="xs" variant="ghost" onClick={() => setChosen(amongReviewable(withGaps))}>
          {t('scanFlow.selectGaps')}
        </Button>
        <Button size="xs" variant="ghost" disabled={chosen.size === 0} onClick={() => setChosen(new Set())}>
          {t('scanFlow.clearSelection')}
        </Button>
      </header>
      <TreeView<RouteMetadata>
        ref={tree}
        nodes={nodes}
        labels={labels}
        variant="api"
        virtualized
        defaultExpandDepth={2}
        onSelect={({ id, metadata }) => metadata?.operation && onOpen(id)}
        renderIcon={({ node: { id, metadata } }) =>
          metadata?.operation && (
            <span className="kr-scan-route-choice">
              <Checkbox
                aria-label={`${t('scanFlow.selectReview')} ${id}`}
                checked={chosen.has(id)}
                disabled={!reviewable.has(id)}
                onChange={({ target }) => choose(id, target.checked)}
              />
              <RequestMark protocol="http" method={metadata.method} />
            </span>
          )
        }
        renderSuffix={({ node: { id, metadata } }) => {
          // Groups have no operation and get neither count nor buttons. For a route with two gaps
          // and one difference the count is 3, and its tooltip names all three. The review button
          // of a row sends that route alone and leaves the ticks as they are.
          const open = metadata?.operation ? openOf(metadata.operation) : []
          return (
            metadata?.operation && (
              <span className="kr-scan-route-actions">
                <IconButton
                  icon={<Eye />}
                  title={t('scanFlow.preview')}
                  label={`${t('scanFlow.preview')} ${id}`}
                  onClick={() => onOpen(id)}
                />
                <IconButton
                  icon={<Sparkles />}
                  title={t('scanFlow.aiReview')}
                  label={`${t('scanFlow.aiReview')} ${id}`}
                  disabled={!reviewable.has(id)}
                  onClick={() => onReview(new Set([id]))}
                />
                {open.length > 0 && <small title={open.map(gapLabel).join(' · ')}>{open.length}</small>}
              </span>
            )
          )
        }}
      />
      <footer>
        <span>{t('scanFlow.range', { start: Math.min(1, count), end: count, count })}</span>
        <Button
          size="xs"
          variant="primary"
          leadingIcon={<Sparkles />}
          disabled={chosen.size === 0}
          onClick={() => onReview(chosen)}
        >
          {t('scanFlow.reviewSelected', { count: chosen.size })}
        </Button>
      </footer>
      <details className="kr-scan-details">
        <summary>{t('scanFlow.aiReview')}</summary>
        <p>{t('scanFlow.selectionHint')}</p>
        <p>{t('codeScan.reviewOfAll', { button: t('scanFlow.selectGaps') })}</p>
        <p>{t('codeScan.reviewSteps')}</p>
        <p>{t('scanFlow.privacy')}</p>
      </details>
    </aside>
  )
}
