/*
 * Edits one database connection and tests or saves it. The form lives here and starts from
 * `initial`; the fields hand back a new form at each change. Testing and saving both run through
 * `attempt`, which checks the form, marks the dialog as busy, turns a thrown error into a notice
 * and gives the focus back. After a successful save the caller first gets the id, then the request
 * to close.
 */
import { type FormEvent, useEffect, useId, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { useTranslation } from 'react-i18next'
import { Form } from '../../platform/form'
import { HandInButton } from '../../platform/hand-in-button'
import { Button } from '../../ui-kit/button'
import { Modal } from '../../ui-kit/modal'
import { Notice } from '../../ui-kit/notice'
import { ConnectionFields } from './connection-fields'
import { type ConnectionForm, formProblem, formToProfile } from './connection-form'
import { getDatabaseApi } from './database-api'
import { useDatabaseConnectionStore } from './database-connection-store'
import { databaseErrorMessage } from './database-error-message'
import './connections.css'

interface ConnectionDialogProps {
  initial: ConnectionForm
  onClose: () => void
  /** The connection is saved; the dialog closes next. */
  onSaved: (profileId: string) => void
}

/**
 * The outcome of the last test, or what kept a test or a save from succeeding.
 */
interface Result {
  /** What was tested: the result says nothing about a form that was changed since. */
  form: ConnectionForm
  ok: boolean
  message: string
}

/** A connection as a form. Mount it anew for each. */
export function ConnectionDialog({ initial, onClose, onSaved }: ConnectionDialogProps) {
  const { t } = useTranslation()
  const [form, setForm] = useState(initial)
  const [lastResult, setResult] = useState<Result>()
  const [busyWith, setBusyWith] = useState<'test' | 'save'>()
  // A ref, because a save that is still waiting has to see the present value, not that of the
  // render it started in.
  const isGone = useRef(false)
  useEffect(() => {
    // React's strict mode runs an effect, its cleanup and the effect again in development. Without
    // this line the dialog would then count as gone from the start, and a save would neither
    // report nor close.
    isGone.current = false
    return () => {
      isGone.current = true
    }
  }, [])
  const formId = useId()
  // Compared by identity: each change makes a new form object, so the notice goes with the first
  // key pressed and does not return when the old text is typed again. A test that ends after such
  // a change shows nothing.
  const result = lastResult?.form === form ? lastResult : undefined
  // One that another window has deleted is a new one.
  const isSaved = useDatabaseConnectionStore(({ profiles }) => profiles.some(({ id }) => id === initial.id))
  // Without an id the profile is saved as a new one.
  const profile = () => ({ ...formToProfile(form), id: isSaved ? initial.id : undefined })

  // `work` returns the message of its success, or undefined when there is nothing to show, and
  // fails by throwing.
  async function attempt(kind: 'test' | 'save', work: () => Promise<string | undefined>) {
    const show = (ok: boolean, message: string) => setResult({ form, ok, message })
    const problem = formProblem(form)
    if (problem) return show(false, t(problem))
    // Remembered before the buttons are disabled, as the browser may drop the focus then.
    const focused = document.activeElement
    setResult(undefined)
    setBusyWith(kind)
    try {
      const success = await work()
      if (success !== undefined) show(true, success)
    } catch (error) {
      show(false, databaseErrorMessage(error))
    }
    // Renders at once, so that the button is enabled again when the focus is put back; a disabled
    // one would not take it. Focus that the user has moved elsewhere meanwhile is left alone.
    flushSync(() => setBusyWith(undefined))
    // A button that is busy loses it.
    if (document.activeElement === document.body) (focused as HTMLElement | null)?.focus()
  }

  const test = () =>
    attempt('test', async () => {
      // Without the desktop API the answer is undefined, which counts as a failure with the
      // general message.
      const answer = await getDatabaseApi()?.testConnection(profile())
      if (!answer?.success) throw new Error(answer?.error || t('database.conn.connectionFailed'))
      const version = answer.serverVersion
      return version ? t('database.conn.connectedVersion', { version }) : t('database.conn.connected')
    })

  function save(event: FormEvent) {
    // Keeps the browser from sending the form itself and loading the page anew.
    event.preventDefault()
    // One piece of work at a time: the handler holds to this itself and does not lean on the
    // disabled buttons.
    if (busyWith) return
    void attempt('save', async () => {
      const { saveProfile } = useDatabaseConnectionStore.getState()
      const saved = await saveProfile(profile())
      if (!saved.ok) throw new Error(saved.error || t('database.conn.saveFailed'))
      // Who has cancelled meanwhile wants no connection.
      if (isGone.current) return undefined
      onSaved(saved.profile.id)
      onClose()
      return undefined
    })
  }

  // The submit button stands in the footer, outside the form, and belongs to it only through
  // `formId`. Cancelling stays possible during a test or a save. `useProtection` is a hook, so its
  // call must not become conditional.
  return (
    <Modal
      open
      onClose={onClose}
      title={t(isSaved ? 'database.conn.editTitle' : 'database.conn.newTitle')}
      description={useProtection()}
      // What is typed here is nowhere else.
      closeOnInteractOutside={false}
      footer={
        <>
          <Button onClick={onClose}>{t('common.cancel')}</Button>
          <Button loading={busyWith === 'test'} disabled={busyWith !== undefined} onClick={() => void test()}>
            {t('database.conn.test')}
          </Button>
          <HandInButton
            variant="primary"
            type="submit"
            form={formId}
            loading={busyWith === 'save'}
            disabled={busyWith !== undefined}
          >
            {t('database.conn.saveConnect')}
          </HandInButton>
        </>
      }
    >
      <Form name="connection" id={formId} className="kr-connection-form" autoComplete="off" onSubmit={save}>
        <ConnectionFields form={form} isSaved={isSaved} onChange={setForm} />
        {result && (
          <div ref={bringIntoView}>
            <Notice variant={result.ok ? 'success' : 'danger'}>{result.message}</Notice>
          </div>
        )}
      </Form>
    </Modal>
  )
}

/** In a low window it would appear below what can be seen. */
const bringIntoView = (element: Element | null) => element?.scrollIntoView({ block: 'nearest' })

/** What protects the password that is entered here; a blank while that is asked. */
function useProtection(): string {
  const { t } = useTranslation()
  // Stays undefined when there is no desktop API or the question fails, so neither description is
  // claimed.
  const [isInKeyStore, setInKeyStore] = useState<boolean>()
  useEffect(() => {
    // A key store that can't be opened is there.
    void getDatabaseApi()
      ?.vault()
      .then(({ isInKeyStore = true }) => setInKeyStore(isInKeyStore))
      .catch(() => {})
  }, [])
  // A no-break space still takes up a line, so the dialog does not jump when the description
  // arrives.
  if (isInKeyStore === undefined) return '\u00a0'
  return t(isInKeyStore ? 'database.conn.securityDesc' : 'database.conn.keyFileDesc')
}
