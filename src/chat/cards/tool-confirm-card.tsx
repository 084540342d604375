/*
 * Shows what a tool is about to do or has done, and passes the user's decision to act: true to
 * approve, false to cancel, 'undo' to take it back. It holds no state of its own, so the card's
 * status alone moves it on. The two buttons to decide exist only while the status is awaiting,
 * whereas undo depends on canUndo.
 */
import { memo } from 'react'
import { useTranslation } from 'react-i18next'
import { said } from '../../locales/said'
import { Button } from '../../ui-kit/button'
import { Ban, Check, CircleAlert, ShieldQuestion, Undo2, X } from '../../ui-kit/icons'
import type { CardProps } from './card-actions'
import { CardFrame } from './card-frame'

/**
 * Both tables are read by status, so a new status needs an entry in each: React can't render an
 * icon that is undefined.
 */
const icons = { awaiting: ShieldQuestion, applied: Check, denied: Ban, error: CircleAlert }
const labels = {
  awaiting: 'awaiting',
  applied: 'approvedApplied',
  denied: 'cancelled',
  error: 'failedApply',
}

/** Says exactly what a tool would do, before it does. */
export default memo(function ToolConfirmCard({ card, act, disabled }: CardProps<'tool-confirm'>) {
  const { t } = useTranslation()
  const { title, detail, before, status, isAskedAnew, isTakenBack, canUndo, error } = card
  const Icon = icons[status]
  // Being taken back wins over the status in this label, while icon and frame still follow the
  // status. An applied card that was taken back keeps its check mark.
  const label = (
    <span role="status">{t(`aiChat.cards.toolConfirm.${isTakenBack ? 'takenBack' : labels[status]}`)}</span>
  )
  return (
    <CardFrame icon={<Icon />} title={title} aside={label} status={status}>
      <p className="kr-card-detail">{detail}</p>
      {before && (
        <p className="kr-card-detail">
          {t('aiChat.cards.toolConfirm.before')} {before}
        </p>
      )}
      {status === 'awaiting' && isAskedAnew && (
        <p className="kr-card-alert" role="alert">
          {t('aiChat.cards.toolConfirm.askedAnew')}
        </p>
      )}
      {error && <p className="kr-card-alert">{said(error)}</p>}
      {status === 'awaiting' && (
        <footer>
          <Button
            size="xs"
            variant="ghost"
            leadingIcon={<X />}
            disabled={disabled}
            onClick={() => act(false)}
          >
            {t('common.cancel')}
          </Button>
          <Button size="xs" variant="primary" disabled={disabled} onClick={() => act(true)}>
            {t('aiChat.cards.toolConfirm.approve')}
          </Button>
        </footer>
      )}
      {canUndo && (
        <footer>
          <Button size="xs" leadingIcon={<Undo2 />} disabled={disabled} onClick={() => act('undo')}>
            {t('common.undo')}
          </Button>
        </footer>
      )}
    </CardFrame>
  )
})
