/*
 * Shows a single reviewed operation and turns its status into what the user can do next: ask for a
 * proposal, edit it, accept or reject it, or undo the decision. The data comes from the store of
 * the run, and each action goes back to the run, so the card changes when the store does. Only the
 * flag for typing is its own. The values derived at the top, canDecide and proposal above all,
 * settle which sections and buttons appear.
 */
import { useId, useLayoutEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useStore } from 'zustand'
import { RequestMark } from '../../request/request-mark'
import { Button } from '../../ui-kit/button'
import { Check, Sparkles, Undo2, X } from '../../ui-kit/icons'
import { Notice } from '../../ui-kit/notice'
import { Spinner } from '../../ui-kit/spinner'
import { TextArea } from '../../ui-kit/text-area'
import { inferredMark } from '../model/proposed-schema'
import type { GapReview, ScanOperation } from '../model/records'
import { useGapLabel } from '../result/gap-list'
import { HandlerSource } from '../result/handler-source'
import { type GapReviewRun, isBusy, isReady, operationOf, routeOf } from './gap-review'
import { ProposalPreview } from './proposal-preview'
import { outcomeTexts } from './route-navigator'

/** One operation under review: its code, what the model proposes, and the user's decision. */
export function RouteCard({ run, review }: { run: GapReviewRun; review: GapReview }) {
  const { t } = useTranslation()
  const gapLabel = useGapLabel()
  const editorId = useId()
  // Subscribes to the whole state without a selector, since the card needs its own route and step
  // as well as isBusy, which looks at the entire run.
  const state = useStore(run.store)
  const route = routeOf(state, review)
  const { status, resolution, preview, error } = route
  const step = state.steps[review.id]
  const operation = operationOf(state, review)
  // The same lookup in the project of the run instead of the live state gives the side to compare
  // with. Either lookup can come back empty, hence the checks before the preview and the badge.
  const before = operationOf(run.project, review)
  const isAccepted = status === 'accepted'
  // An address on the preview means that the proposal moves the operation. With the path /pets and
  // the address /animals the header reads "/pets → /animals"; once rejected, it reads /pets again.
  const isMoving = preview?.address !== undefined && status !== 'rejected'
  const path = isMoving ? `${review.path} → ${preview.address}` : review.path
  // An error leaves the decision open as long as there is a resolution, so that the draft can
  // still be corrected; without one, the footer offers the analysis again. A resolution with an
  // outcome, such as "insufficient", has nothing to accept and appears as a notice instead.
  const canDecide = !resolution?.outcome && resolution && (status === 'proposed' || status === 'error')
  // Stays visible after acceptance, when the preview compares with the operation in the live
  // state, and goes after a rejection.
  const proposal = canDecide || isAccepted ? resolution : undefined
  // Half a word is no mistake yet.
  const [isTyping, setIsTyping] = useState(false)
  const actions = useRef<HTMLElement>(null)
  // The button of a decision goes with it, and what the dialog would turn to then stops the whole review.
  useLayoutEffect(() => {
    // Focus falls back to the body when the focused button is removed. If anything else has it,
    // the user is working there and must not be pulled away.
    if (document.activeElement !== document.body) return
    actions.current?.querySelector<HTMLElement>('button:last-of-type')?.focus()
  }, [status])

  return (
    <article className="kr-gap-route" data-status={status}>
      <header>
        <RequestMark protocol="http" method={review.method} />
        <code title={path}>{path}</code>
        {operation && hasInferred(operation) && (
          <span className="kr-gap-badge" title={t('codeScan.aiBadgeTitle')}>
            <Sparkles aria-hidden="true" />
            {t('codeScan.aiBadge')}
          </span>
        )}
        {(operation ?? review).gaps.map((gap) => (
          <small key={gap}>{gapLabel(gap)}</small>
        ))}
      </header>
      <div>
        <HandlerSource source={review.request.handlerSource} place={operation?.origin} />
        {status === 'loading' && (
          <p role="status">
            <Spinner /> {step && t(stepTexts[step.doing], { names: step.names?.join(', ') })}
          </p>
        )}
        {error && !isTyping && <Notice variant="danger">{error}</Notice>}
        {resolution?.outcome && (
          <Notice title={t(outcomeTexts[resolution.outcome])}>{resolution.rationale}</Notice>
        )}
        {proposal?.rationale && <p>{proposal.rationale}</p>}
        {canDecide && preview && preview.gaps.length > 0 && (
          <p>{t('codeScan.reviewStaysOpen', { gaps: preview.gaps.map(gapLabel).join(', ') })}</p>
        )}
        {proposal && before && preview && (
          <ProposalPreview
            project={run.project}
            before={before}
            after={isAccepted && operation ? operation : preview}
            isAccepted={isAccepted}
          />
        )}
        {canDecide && (
          <details className="kr-scan-details">
            <summary id={editorId}>{t('codeScan.reviewEditorLabel')}</summary>
            <div>
              <p>{t('codeScan.proposalHint')}</p>
              <TextArea
                className="kr-text-area kr-scan-code"
                aria-labelledby={editorId}
                rows={12}
                value={route.draft}
                onChange={({ target }) => run.edit(review, target.value)}
                onFocus={() => setIsTyping(true)}
                onBlur={() => setIsTyping(false)}
              />
            </div>
          </details>
        )}
      </div>
      <footer ref={actions}>
        {isAccepted && (
          <span data-tone="success">
            <Check aria-hidden="true" /> {t('codeScan.reviewAccepted')}
          </span>
        )}
        {status === 'rejected' && (
          <span>
            <X aria-hidden="true" /> {t('codeScan.reviewRejected')}
          </span>
        )}
        {(isAccepted || status === 'rejected') && (
          <Button leadingIcon={<Undo2 />} onClick={() => run.undo(review)}>
            {t('scanFlow.undo')}
          </Button>
        )}
        {(status === 'idle' || (status === 'error' && !resolution)) && (
          <Button
            leadingIcon={<Sparkles />}
            disabled={isBusy(state) || state.stop === 'stopping'}
            onClick={() => void run.propose(review)}
          >
            {t('codeScan.reviewAnalyze')}
          </Button>
        )}
        {canDecide && (
          <>
            <Button onClick={() => run.reject(review)}>{t('codeScan.reviewReject')}</Button>
            <Button variant="primary" disabled={!isReady(route)} onClick={() => run.accept(review)}>
              {t('codeScan.reviewAccept')}
            </Button>
          </>
        )}
      </footer>
    </article>
  )
}

/**
 * Looked up by step.doing while a route is loading, so a new kind of step needs its entry here.
 */
const stepTexts = {
  program: 'codeScan.reviewReadingProgram',
  handler: 'codeScan.reviewAnalyzing',
  code: 'codeScan.reviewLookingUp',
  check: 'codeScan.reviewChecking',
} as const

/** A model has written part of it. */
function hasInferred({ parameters, requestBody, responses }: ScanOperation): boolean {
  // A request body or a response without content adds nothing to the list.
  const media = [requestBody, ...responses].flatMap((holder) => holder?.content ?? [])
  // Object() makes the lookup work for an absent or boolean schema: Object(undefined) is an empty
  // object, so the mark reads as undefined and not as an error. Only the top level of each schema
  // is checked; a mark on a nested property does not count.
  return [...parameters, ...media].some(
    ({ schema, itemSchema }) =>
      Object(schema)[inferredMark] === true || Object(itemSchema)[inferredMark] === true,
  )
}
