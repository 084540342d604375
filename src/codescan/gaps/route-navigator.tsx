/*
 * Lists the operations of a review run, narrows them by a search text and applies one decision to
 * several of them. The ticked ids are kept in chosen, but the buttons act on selected, which holds
 * those that are also ready according to the store right now. The search affects only the visible
 * rows: ready and selected are taken from all reviews, so a ticked operation that the search hides
 * is decided as well.
 */
import { useLayoutEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useStore } from 'zustand'
import { RequestMark } from '../../request/request-mark'
import { Button } from '../../ui-kit/button'
import { Checkbox } from '../../ui-kit/checkbox'
import { Spinner } from '../../ui-kit/spinner'
import { TextInput } from '../../ui-kit/text-input'
import { VirtualList } from '../../ui-kit/virtual-list'
import { referenceOf } from '../model/routes'
import { type GapReviewRun, isReady, type RouteReview, routeOf } from './gap-review'

interface RouteNavigatorProps {
  review: GapReviewRun
  activeId: string
  onActivate: (id: string) => void
}

/** All operations under review. Those whose proposals are ready can be decided together. */
export function RouteNavigator({ review: run, activeId, onActivate }: RouteNavigatorProps) {
  const { t } = useTranslation()
  const state = useStore(run.store)
  const [search, setSearch] = useState('')
  const [chosen, setChosen] = useState<ReadonlySet<string>>(new Set())
  const query = search.trim().toLowerCase()
  // An empty query is contained in every reference, so all operations are shown.
  const shown = run.reviews.filter((review) => referenceOf(review).toLowerCase().includes(query))
  const ready = run.reviews.filter((review) => isReady(routeOf(state, review)))
  // An id stays in chosen when its route stops being ready, but has no effect until the route is
  // ready again.
  const selected = ready.filter(({ id }) => chosen.has(id))
  const hasSelected = selected.length > 0
  const searching = useRef<HTMLInputElement>(null)
  useLayoutEffect(() => {
    // The two buttons for the selection disappear with its last entry, and the focus they had
    // would be lost to the body. The search field takes it then, unless something else already has
    // it.
    if (!hasSelected && document.activeElement === document.body) searching.current?.focus()
  }, [hasSelected])

  const choose = (id: string, isChosen: boolean) => {
    // A copy is needed because React compares state by identity; changing the present set would
    // not render the ticks again.
    const next = new Set(chosen)
    if (isChosen) next.add(id)
    else next.delete(id)
    setChosen(next)
  }
  const decide = (decision: 'accept' | 'reject') => {
    // The method is handed over detached, and forEach also passes index and array. So accept and
    // reject must not rely on "this" or give a second parameter another meaning.
    selected.forEach(run[decision])
    setChosen(new Set())
  }

  return (
    <nav className="kr-gap-review-navigator" aria-label={t('codeScan.reviewTitle')}>
      <header>
        <TextInput
          ref={searching}
          type="search"
          size="xs"
          placeholder={t('scanFlow.search')}
          aria-label={t('scanFlow.search')}
          value={search}
          onChange={({ target }) => setSearch(target.value)}
        />
        <label>
          <Checkbox
            disabled={ready.length === 0}
            checked={ready.length > 0 && selected.length === ready.length}
            onChange={({ target }) => setChosen(new Set(target.checked ? ready.map(({ id }) => id) : []))}
          />
          {t('scanFlow.selectSuggestions')}
        </label>
        {hasSelected && (
          <div>
            <Button size="xs" variant="primary" onClick={() => decide('accept')}>
              {t('scanFlow.acceptSelected', { count: selected.length })}
            </Button>
            <Button size="xs" onClick={() => decide('reject')}>
              {t('scanFlow.rejectSelected')}
            </Button>
          </div>
        )}
      </header>
      <VirtualList items={shown} keyOf={({ id }) => id} rowHeight={50} label={t('codeScan.reviewTitle')}>
        {(review) => {
          const route = routeOf(state, review)
          const name = referenceOf(review)
          return (
            <div data-status={route.status}>
              <Checkbox
                aria-label={name}
                disabled={!isReady(route)}
                checked={isReady(route) && chosen.has(review.id)}
                onChange={({ target }) => choose(review.id, target.checked)}
              />
              <button
                type="button"
                title={name}
                aria-current={review.id === activeId}
                onClick={() => onActivate(review.id)}
              >
                <RequestMark protocol="http" method={review.method} />
                <code>{review.path}</code>
                <small>
                  {route.status === 'loading' && <Spinner />}
                  {t(stateText(route))}
                </small>
              </button>
            </div>
          )
        }}
      </VirtualList>
    </nav>
  )
}

export const outcomeTexts = {
  'no-change': 'scanFlow.noChange',
  insufficient: 'scanFlow.insufficient',
} as const

/**
 * An outcome takes precedence over the status: with "no-change" the row says so, whatever the
 * status. Only a route that is loading shows that state instead, since the outcome is then that of
 * an earlier answer.
 */
const stateText = ({ status, resolution }: RouteReview) =>
  resolution?.outcome && status !== 'loading'
    ? outcomeTexts[resolution.outcome]
    : (`scanFlow.reviewState_${status}` as const)
