import { type ReactNode, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from './button'
import { Modal } from './modal'

export interface ConfirmActionDialogProps {
  open: boolean
  title: ReactNode
  description: ReactNode
  confirmLabel: string
  /** Another way out, beside the two. */
  action?: ReactNode
  /** The dialog stays until the caller clears `open`. */
  onConfirm: () => void
  onClose: () => void
  /** Where the focus goes afterwards, if not back: what had it may be gone. */
  finalFocusEl?: () => HTMLElement | null
}

/** Asks before something is destroyed; the focus begins on the way out. */
export function ConfirmActionDialog(props: ConfirmActionDialogProps) {
  const { open, title, description, confirmLabel, action, onConfirm, onClose, finalFocusEl } = props
  const { t } = useTranslation()
  const cancel = useRef<HTMLButtonElement>(null)
  return (
    <Modal
      open={open}
      onClose={onClose}
      title={title}
      size="sm"
      hideClose
      initialFocusEl={() => cancel.current}
      finalFocusEl={finalFocusEl}
      footer={
        <>
          <Button ref={cancel} onClick={onClose}>
            {t('common.cancel')}
          </Button>
          {action}
          <Button variant="danger" onClick={onConfirm}>
            {confirmLabel}
          </Button>
        </>
      }
    >
      {description}
    </Modal>
  )
}
