/*
 * Wraps the shared confirmation dialog in fixed texts for discarding a review; the caller supplies
 * only the open state and the handlers for confirming and closing.
 */
import { useTranslation } from 'react-i18next'
import { ConfirmActionDialog, type ConfirmActionDialogProps } from '../../ui-kit/confirm-action-dialog'

type GiveUpDialogProps = Pick<ConfirmActionDialogProps, 'open' | 'onConfirm' | 'onClose'>

/** Asks before what people and models have completed is gone. */
export function GiveUpDialog(props: GiveUpDialogProps) {
  const { t } = useTranslation()
  return (
    <ConfirmActionDialog
      {...props}
      title={t('codeScan.giveUpTitle')}
      description={t('codeScan.giveUpText')}
      confirmLabel={t('scanFlow.discard')}
    />
  )
}
