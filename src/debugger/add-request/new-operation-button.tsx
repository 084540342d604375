/*
 * Shows a button, either with text or as an icon, that opens the dialog for a new operation.
 * Whether the dialog is open is the only state; the document id and the callback for the added
 * node pass straight through to it.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button, type ButtonProps } from '../../ui-kit/button'
import { IconButton } from '../../ui-kit/icon-button'
import { Plus } from '../../ui-kit/icons'
import { NewOperationDialog, type NewOperationDialogProps } from './new-operation-dialog'

type NewOperationButtonProps = Pick<NewOperationDialogProps, 'documentId' | 'onAdded'> &
  Pick<ButtonProps, 'className' | 'disabled'> & {
    /** Its name is the tooltip then. */
    iconOnly?: boolean
  }

/** Asks for a new operation, at first outside all folders. */
export function NewOperationButton({
  className,
  disabled,
  iconOnly = false,
  ...dialog
}: NewOperationButtonProps) {
  const { t } = useTranslation()
  // The dialog is mounted only while this is true, so each opening starts with fresh fields
  // instead of what was typed before a cancel.
  const [isOpen, setIsOpen] = useState(false)
  return (
    <>
      {iconOnly ? (
        <IconButton
          className={className}
          disabled={disabled}
          icon={<Plus />}
          label={t('debug.newOperation.http')}
          onClick={() => setIsOpen(true)}
        />
      ) : (
        <Button
          className={className}
          disabled={disabled}
          leadingIcon={<Plus size={14} />}
          onClick={() => setIsOpen(true)}
        >
          {t('debug.newOperation.http')}
        </Button>
      )}
      {isOpen && <NewOperationDialog {...dialog} folder={null} onClose={() => setIsOpen(false)} />}
    </>
  )
}
