/*
 * Draws the inputs for a connection and keeps no values itself. Each input shows its part of
 * `form` and reports a change as a whole new form, which the owner has to pass back for the change
 * to be seen. The dialect decides which TLS inputs there are: a wallet for Oracle, otherwise a
 * certificate path and a switch for trusting the server.
 */
import { type ReactNode, useId } from 'react'
import { useTranslation } from 'react-i18next'
import { NativeSelect } from '../../ui-kit/native-select'
import { Notice } from '../../ui-kit/notice'
import { Switch } from '../../ui-kit/switch'
import { TextInput } from '../../ui-kit/text-input'
import { type DialectId, defaultDatabasePort } from '../core/sql/dialects'
import type { ConnectionForm } from './connection-form'

interface ConnectionFieldsProps {
  /**
   * Never changed in place: `ConnectionDialog` tells by the object's identity whether a result
   * still belongs to the form.
   */
  form: ConnectionForm
  /** A blank password keeps the saved one. */
  isSaved: boolean
  onChange: (form: ConnectionForm) => void
}

export function ConnectionFields({ form, isSaved, onChange }: ConnectionFieldsProps) {
  const { t } = useTranslation()
  const trustId = useId()
  const isOracle = form.dialect === 'oracle'
  // Starts from the form of this render. Two calls in one event would both do so and the second
  // would undo the first, so changes that belong together go into one call.
  const set = (change: Partial<ConnectionForm>) => onChange({ ...form, ...change })
  // Value and handler for a plain text input. A field that is missing becomes an empty string,
  // which keeps the input controlled by React from the start.
  const text = (
    name: 'name' | 'host' | 'port' | 'user' | 'password' | 'database' | 'caPath' | 'walletLocation',
  ) => ({
    value: form[name] ?? '',
    // The name becomes the key: typing 3307 as the port calls `set` with `port: '3307'`. It stays
    // text here, also for the port.
    onChange: (event: { target: { value: string } }) => set({ [name]: event.target.value }),
  })
  // A missing `tls` is shown as `auto` without being written into the form; only a choice by the
  // user sets it. The wallet and the certificate path share one place, but each keeps to its own
  // field of the form.
  return (
    <>
      <Field label={t('database.conn.name')}>
        <TextInput placeholder={t('database.conn.namePlaceholder')} {...text('name')} />
      </Field>
      <Field label={t('database.conn.dialect')}>
        <NativeSelect
          fluid
          value={form.dialect}
          onChange={({ target }) => {
            const dialect = target.value as DialectId
            // Another dialect brings its own port, replacing even one typed by hand, and clears
            // what belongs to the TLS of the former. Were trust left on when going to Oracle, its
            // warning would stay without a switch to turn it off. Name, host, user, password,
            // database and the TLS mode are kept.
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
        <TextInput inputMode="numeric" {...text('port')} />
      </Field>
      <Field label={t('database.conn.user')}>
        <TextInput autoComplete="off" {...text('user')} />
      </Field>
      <Field label={t('database.conn.password')}>
        <TextInput
          type="password"
          autoComplete="new-password"
          placeholder={t(`database.conn.${isSaved ? 'passwordKeepPlaceholder' : 'passwordPlaceholder'}`)}
          {...text('password')}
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
        <label className="kr-connection-switch" htmlFor={trustId}>
          <Switch
            id={trustId}
            label={t('database.conn.trustCertificate')}
            checked={form.trustServerCertificate ?? false}
            onChange={(trustServerCertificate) => set({ trustServerCertificate })}
          />
          {t('database.conn.trustCertificate')}
        </label>
      )}
      {form.trustServerCertificate && <Notice variant="warning">{t('database.conn.trustWarning')}</Notice>}
    </>
  )
}

/**
 * The label encloses its control, so a click on the text reaches it without an id. Where `isWide`
 * is not given, React leaves the `data-wide` attribute out.
 */
const Field = ({ label, isWide, children }: { label: string; isWide?: boolean; children: ReactNode }) => (
  // biome-ignore lint/a11y/noLabelWithoutControl: the control is the child
  <label data-wide={isWide}>
    {label}
    {children}
  </label>
)
