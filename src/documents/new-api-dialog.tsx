/*
 * Lets any screen open one shared dialog through a window event, then creates a document under the
 * name typed there. The dialog listens for the event while it is mounted, so an event sent earlier
 * is lost. Submitting closes it, waits for the store to create the document and then goes to the
 * editor, unless the user is on the test screen.
 */
import { type FormEvent, useEffect, useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useLocation, useNavigate } from 'react-router'
import { Form } from '../platform/form'
import { Button } from '../ui-kit/button'
import { Modal } from '../ui-kit/modal'
import { TextInput } from '../ui-kit/text-input'
import { useDocumentStore } from './use-document-store'

const openEvent = 'korrindal:new-api'

/** Begins a new API, from any screen. */
export const openNewApiDialog = () => window.dispatchEvent(new Event(openEvent))

/** Asks what a new API is called. The application's root holds one. */
export function NewApiDialog() {
  const { t } = useTranslation()
  const navigate = useNavigate()
  const { pathname } = useLocation()
  // The submit button stands in the footer, outside the form, and reaches it by this id.
  const form = useId()
  const field = useRef<HTMLInputElement>(null)
  const [isOpen, setOpen] = useState(false)
  useEffect(() => {
    const open = () => setOpen(true)
    window.addEventListener(openEvent, open)
    return () => window.removeEventListener(openEvent, open)
  }, [])

  async function create(event: FormEvent) {
    // Without this the browser would submit the form itself and reload the page.
    event.preventDefault()
    setOpen(false)
    // The field is read before the first wait, while it is still mounted. A name of blanks becomes
    // empty, and the store then uses the untitled name.
    await useDocumentStore.getState().create(field.current!.value.trim())
    // Whoever was about to test stays there.
    if (pathname !== '/test') void navigate('/spec')
  }

  return (
    <Modal
      open={isOpen}
      onClose={() => setOpen(false)}
      title={t('shell.create.title')}
      size="sm"
      hideClose
      initialFocusEl={() => field.current}
      footer={
        <>
          <Button onClick={() => setOpen(false)}>{t('common.cancel')}</Button>
          <Button variant="primary" type="submit" form={form}>
            {t('shell.create.confirm')}
          </Button>
        </>
      }
    >
      <Form name="new API" id={form} onSubmit={create}>
        <TextInput
          ref={field}
          aria-label={t('shell.create.titleLabel')}
          placeholder={t('shell.create.titleLabel')}
          defaultValue={t('common.untitledApi')}
          onFocus={(event) => event.currentTarget.select()}
        />
      </Form>
    </Modal>
  )
}
