/*
 * Shows a proposed change with the places it touches, what it removes, what was mended and, if
 * there is one, a problem. The status in the card decides what can be done: a pending patch offers
 * reject, preview and apply, an applied one offers its diff if `hasDiff` is set, and the others
 * offer nothing. The clicks go out through `act`, and the card changes its look when it comes back
 * with another status.
 */
import { memo } from 'react'
import { useTranslation } from 'react-i18next'
import { said } from '../../locales/said'
import { Button } from '../../ui-kit/button'
import { GoneList } from '../../ui-kit/gone-list'
import { Check, GitCompareArrows, PencilRuler, TriangleAlert } from '../../ui-kit/icons'
import { changedPlaces, removedPlaces } from '../model/proposal/changed-places'
import type { CardProps } from './card-actions'
import { CardFrame } from './card-frame'

/** An import may bring hundreds; the preview has them all. */
const mostShown = 12
/**
 * Further entries are just counted: of 7, five are joined into one text and " +2" follows.
 */
const mostMended = 5

/** A proposed change of the document. */
export default memo(function PatchCard({ card, act, disabled, error, hasDiff }: CardProps<'patch'>) {
  const { t } = useTranslation()
  const { summary, status = 'pending', ops, lost, mended = [], note } = card
  const changed = changedPlaces(ops)
  // `lost` is used as it stands if the card has it; otherwise the removed places are worked out
  // from the ops, without parts. `whole` also sets the tone of the apply button: one entry there
  // makes it a danger button with the deleting label, while entries in `parts` alone don't.
  const { whole, parts } = lost ?? { whole: removedPlaces(ops), parts: [] }
  const label = {
    pending: t('aiChat.patch.pending'),
    applied: t('aiChat.patch.applied'),
    rejected: t('aiChat.patch.rejected'),
    superseded: t('aiChat.message.superseded'),
  }[status]
  // A pending patch shows the error from the props, a superseded one the note from the card.
  // Applied and rejected patches show neither, even if an error is still passed.
  const problem = status === 'pending' ? error : status === 'superseded' ? note : undefined
  return (
    <CardFrame
      icon={status === 'applied' ? <Check /> : <PencilRuler />}
      title={summary}
      aside={label}
      status={status}
    >
      {changed.length > 0 && (
        <ul className="kr-card-chips">
          {changed.slice(0, mostShown).map((place) => (
            <li key={place}>{place}</li>
          ))}
          {changed.length > mostShown && <li>+{changed.length - mostShown}</li>}
        </ul>
      )}
      <GoneList parts={[...whole, ...parts]} />
      {mended.length > 0 && (
        <p className="kr-card-detail">
          {said(mended.slice(0, mostMended).join(' '))}
          {mended.length > mostMended && ` +${mended.length - mostMended}`}
        </p>
      )}
      {problem && (
        <p className="kr-card-alert" role="alert">
          <TriangleAlert aria-hidden="true" />
          {said(problem)}
        </p>
      )}
      {status === 'pending' && (
        <footer>
          <Button size="xs" disabled={disabled} onClick={() => act('reject')}>
            {t('aiChat.patch.reject')}
          </Button>
          <Button size="xs" disabled={disabled} onClick={() => act('preview')}>
            {t('aiChat.patch.preview')}
          </Button>
          <Button
            size="xs"
            variant={whole.length > 0 ? 'danger' : 'primary'}
            disabled={disabled}
            onClick={() => act('apply')}
          >
            {t(whole.length > 0 ? 'aiChat.patch.applyDeleting' : 'aiChat.patch.apply')}
          </Button>
        </footer>
      )}
      {status === 'applied' && hasDiff && (
        <footer>
          <Button
            size="xs"
            leadingIcon={<GitCompareArrows />}
            title={t('aiChat.patch.diffTitle')}
            onClick={() => act('inspect')}
          >
            {t('aiChat.patch.diff')}
          </Button>
        </footer>
      )}
    </CardFrame>
  )
})
