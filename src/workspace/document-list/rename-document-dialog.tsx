/*
 * Asks for a new document name in a small modal and hands it on only if it is a real change. The
 * input keeps its own text, which is read from the DOM at submit time. A save of a blank or
 * unchanged name ends as a cancel, so the parent closes the dialog in both callbacks.
 */
import { type FormEvent, useId, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { Form } from '../../platform/form'
import { Button } from '../../ui-kit/button'
import { Modal } from '../../ui-kit/modal'
import { TextInput } from '../../ui-kit/text-input'

export interface RenameDocumentDialogProps {
  open: boolean
  initialName: string
  onCancel: () => void
  /** Gets a name that differs from the first one. */
  onSubmit: (name: string) => void
}

export function RenameDocumentDialog({ open, initialName, onCancel, onSubmit }: RenameDocumentDialogProps) {
  const { t } = useTranslation()
  // Ties the Save button in the modal's footer to the form in its body: the button stands outside
  // the form element and submits it through this id.
  const form = useId()
  const field = useRef<HTMLInputElement>(null)

  function submit(event: FormEvent) {
    event.preventDefault()
    const name = field.current!.value.trim()
    // The name is trimmed before it is compared: with "Pets" at first, " Pets " and "   " both
    // cancel, while " Dogs " submits "Dogs".
    if (name && name !== initialName) onSubmit(name)
    else onCancel()
  }

  return (
    <Modal
      open={open}
      onClose={onCancel}
      title={t('shell.rename.title')}
      description={t('shell.rename.description')}
      size="sm"
      hideClose
      initialFocusEl={() => field.current}
      footer={
        <>
          <Button onClick={onCancel}>{t('common.cancel')}</Button>
          <Button variant="primary" type="submit" form={form}>
            {t('common.save')}
          </Button>
        </>
      }
    >
      <Form name="document name" id={form} onSubmit={submit}>
        <TextInput
          ref={field}
          aria-label={t('shell.rename.nameAria')}
          defaultValue={initialName}
          onFocus={(event) => event.currentTarget.select()}
        />
      </Form>
    </Modal>
  )
}
