import { type FormEvent, type ReactNode, useEffect, useId, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui-kit/button'
import { Modal } from '../../ui-kit/modal'
import { NativeSelect } from '../../ui-kit/native-select'
import { Notice } from '../../ui-kit/notice'
import { Switch } from '../../ui-kit/switch'
import { TextInput } from '../../ui-kit/text-input'
import { type DialectId, defaultDatabasePort } from '../core/dialects'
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
  const isGone = useRef(false)
  useEffect(() => {
    isGone.current = false
    return () => {
      isGone.current = true
    }
  }, [])
  const id = useId()
  const result = lastResult?.form === form ? lastResult : undefined
  const isOracle = form.dialect === 'oracle'

  const set = (change: Partial<ConnectionForm>) => setForm({ ...form, ...change })

  async function attempt(kind: 'test' | 'save', work: () => Promise<string | undefined>) {
    const show = (ok: boolean, message: string) => setResult({ form, ok, message })
    const problem = formProblem(form)
    if (problem) return show(false, t(problem))
    const focused = document.activeElement
    setResult(undefined)
    setBusyWith(kind)
    try {
      const success = await work()
      if (success !== undefined) show(true, success)
    } catch (error) {
      show(false, databaseErrorMessage(error))
    }
    flushSync(() => setBusyWith(undefined))
    // A button that is busy loses it.
    if (document.activeElement === document.body) (focused as HTMLElement | null)?.focus()
  }

  const test = () =>
    attempt('test', async () => {
      const answer = await getDatabaseApi()?.testConnection(formToProfile(form))
      if (!answer?.success) throw new Error(answer?.error || t('database.conn.connectionFailed'))
      const version = answer.serverVersion
      return version ? t('database.conn.connectedVersion', { version }) : t('database.conn.connected')
    })

  function save(event: FormEvent) {
    event.preventDefault()
    if (busyWith) return
    void attempt('save', async () => {
      const { saveProfile } = useDatabaseConnectionStore.getState()
      const saved = await saveProfile(formToProfile(form))
      if (!saved.ok) throw new Error(saved.error || t('database.conn.saveFailed'))
      // Who has cancelled meanwhile wants no connection.
      if (isGone.current) return undefined
      onSaved(saved.profile.id)
      onClose()
      return undefined
    })
  }

  const text = (name: 'name' | 'host' | 'user' | 'database' | 'caPath' | 'walletLocation') => ({
    value: form[name] ?? '',
    onChange: (event: { target: { value: string } }) => set({ [name]: event.target.value }),
  })

  return (
    <Modal
      open
      onClose={onClose}
      title={t(form.id ? 'database.conn.editTitle' : 'database.conn.newTitle')}
      description={t('database.conn.securityDesc')}
      // What is typed here is nowhere else.
      closeOnInteractOutside={false}
      footer={
        <>
          <Button onClick={onClose}>{t('common.cancel')}</Button>
          <Button loading={busyWith === 'test'} disabled={busyWith !== undefined} onClick={() => void test()}>
            {t('database.conn.test')}
          </Button>
          <Button
            variant="primary"
            type="submit"
            form={id}
            loading={busyWith === 'save'}
            disabled={busyWith !== undefined}
          >
            {t('database.conn.saveConnect')}
          </Button>
        </>
      }
    >
      <form id={id} className="kr-connection-form" autoComplete="off" onSubmit={save}>
        <Field label={t('database.conn.name')}>
          <TextInput placeholder={t('database.conn.namePlaceholder')} {...text('name')} />
        </Field>
        <Field label={t('database.conn.dialect')}>
          <NativeSelect
            fluid
            value={form.dialect}
            onChange={({ target }) => {
              const dialect = target.value as DialectId
              set({
                dialect,
                port: `${defaultDatabasePort(dialect)}`,
                trustServerCertificate: false,
                caPath: '',
                walletLocation: '',
              })
            }}
          >
            <option value="mysql">MySQL / MariaDB / TiDB</option>
            <option value="sqlserver">SQL Server</option>
            <option value="oracle">Oracle</option>
          </NativeSelect>
        </Field>
        <Field label={t('database.conn.host')}>
          <TextInput {...text('host')} />
        </Field>
        <Field label={t('database.conn.port')}>
          <TextInput
            inputMode="numeric"
            value={form.port}
            onChange={({ target }) => set({ port: target.value })}
          />
        </Field>
        <Field label={t('database.conn.user')}>
          <TextInput autoComplete="off" {...text('user')} />
        </Field>
        <Field label={t('database.conn.password')}>
          <TextInput
            type="password"
            autoComplete="new-password"
            placeholder={t(`database.conn.${form.id ? 'passwordKeepPlaceholder' : 'passwordPlaceholder'}`)}
            value={form.password}
            onChange={({ target }) => set({ password: target.value })}
          />
        </Field>
        <Field label={t('database.conn.databaseService')}>
          <TextInput
            placeholder={isOracle ? 'ORCLPDB1' : t('database.conn.databasePlaceholder')}
            {...text('database')}
          />
        </Field>
        <Field label="TLS">
          <NativeSelect
            fluid
            value={form.tls ?? 'auto'}
            onChange={({ target }) => set({ tls: target.value as ConnectionForm['tls'] })}
          >
            <option value="auto">{t('database.conn.tlsAuto')}</option>
            <option value="required">{t('database.conn.tlsRequired')}</option>
          </NativeSelect>
        </Field>
        <Field label={t(isOracle ? 'database.conn.wallet' : 'database.conn.caPath')} isWide>
          <TextInput {...text(isOracle ? 'walletLocation' : 'caPath')} />
        </Field>
        {isOracle ? (
          <p>{t('database.conn.oracleTlsHint')}</p>
        ) : (
          <label className="kr-connection-switch" htmlFor={`${id}-trust`}>
            <Switch
              id={`${id}-trust`}
              label={t('database.conn.trustCertificate')}
              checked={form.trustServerCertificate ?? false}
              onChange={(trustServerCertificate) => set({ trustServerCertificate })}
            />
            {t('database.conn.trustCertificate')}
          </label>
        )}
        {form.trustServerCertificate && <Notice variant="warning">{t('database.conn.trustWarning')}</Notice>}
        {result && (
          <div ref={bringIntoView}>
            <Notice variant={result.ok ? 'success' : 'danger'}>{result.message}</Notice>
          </div>
        )}
      </form>
    </Modal>
  )
}

/** In a low window it would appear below what can be seen. */
const bringIntoView = (element: Element | null) => element?.scrollIntoView({ block: 'nearest' })

const Field = ({ label, isWide, children }: { label: string; isWide?: boolean; children: ReactNode }) => (
  // biome-ignore lint/a11y/noLabelWithoutControl: the control is the child
  <label data-wide={isWide}>
    {label}
    {children}
  </label>
)
