/*
 * Shows a dialog with one text field that starts with the present name, and reports the outcome
 * through one of two callbacks. It never closes itself: `open` belongs to the caller, who has to
 * change it in `onSubmit` and in `onCancel`.
 */
import { type FormEvent, useId, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../ui-kit/button'
import { Modal } from '../ui-kit/modal'
import { TextInput } from '../ui-kit/text-input'
import { Form } from './form'
import { HandInButton } from './hand-in-button'

export interface NameDialogProps {
  open: boolean
  title: string
  description?: string
  /** Of the field. */
  label: string
  initialName: string
  onCancel: () => void
  /** Gets a name that differs from the first one. */
  onSubmit: (name: string) => void
}

/** Gives another name to what has one. */
export function NameDialog(props: NameDialogProps) {
  const { open, title, description, label, initialName, onCancel, onSubmit } = props
  const { t } = useTranslation()
  // Ties the save button in the footer to the form, which does not contain it.
  const form = useId()
  const field = useRef<HTMLInputElement>(null)

  function submit(event: FormEvent) {
    event.preventDefault()
    // The field keeps its own text, so it is read from the element only now.
    const name = field.current!.value.trim()
    // An empty or unchanged name counts as giving up: with 'Pets' at first, 'Pets ' is trimmed to
    // the same name and calls `onCancel`.
    if (name && name !== initialName) onSubmit(name)
    else onCancel()
  }

  return (
    <Modal
      open={open}
      onClose={onCancel}
      title={title}
      description={description}
      size="sm"
      hideClose
      initialFocusEl={() => field.current}
      footer={
        <>
          <Button onClick={onCancel}>{t('common.cancel')}</Button>
          <HandInButton variant="primary" type="submit" form={form}>
            {t('common.save')}
          </HandInButton>
        </>
      }
    >
      <Form name={title} id={form} onSubmit={submit}>
        <TextInput
          ref={field}
          aria-label={label}
          defaultValue={initialName}
          onFocus={(event) => event.currentTarget.select()}
        />
      </Form>
    </Modal>
  )
}
