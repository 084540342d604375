import { type FormEvent, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { newId } from '../../../base/id'
import { readPort } from '../../../base/read-number'
import { Button } from '../../../ui-kit/button'
import { TextInput } from '../../../ui-kit/text-input'
import { Form } from '../../form'
import { HandInButton } from '../../hand-in-button'
import type { ClientCertificate } from '../app-settings'
import { CertificateFileRow } from './certificate-file-row'
import { certificatePlace } from './certificate-place'

const empty = { host: '', port: '', certPath: '', keyPath: '', pfxPath: '', passphrase: '' }
type Entry = typeof empty

const files = [
  {
    field: 'certPath',
    kindKey: 'settings.certificates.form.crtFile',
    titleKey: 'settings.certificates.form.selectCertDialog',
  },
  {
    field: 'keyPath',
    kindKey: 'settings.certificates.form.keyFile',
    titleKey: 'settings.certificates.form.selectKeyDialog',
  },
  {
    field: 'pfxPath',
    kindKey: 'settings.certificates.form.pfxFile',
    titleKey: 'settings.certificates.form.selectPfxDialog',
  },
] as const

export interface ClientCertificateFormProps {
  onAdd: (entry: ClientCertificate) => void
  onCancel: () => void
  pickFile: (title: string) => Promise<string | null>
}

export function ClientCertificateForm({ onAdd, onCancel, pickFile }: ClientCertificateFormProps) {
  const { t } = useTranslation()
  const [form, setForm] = useState(empty)
  const change = (patch: Partial<Entry>) => setForm((before) => ({ ...before, ...patch }))

  const hasFiles = Boolean(form.pfxPath || (form.certPath && form.keyPath))
  const portFits = form.port.trim() === '' || readPort(form.port) !== undefined

  const canAdd = form.host.trim() !== '' && portFits && hasFiles

  function add(event: FormEvent) {
    event.preventDefault()
    if (canAdd) onAdd({ ...form, id: newId(), ...certificatePlace(form.host, form.port) })
  }
  async function pick(field: keyof Entry, title: string) {
    const path = await pickFile(title).catch(() => null)
    if (path) change({ [field]: path })
  }

  return (
    <Form name="certificate" className="kr-certificate-form" onSubmit={add}>
      <div className="kr-certificate-host">
        <span>https://</span>
        <TextInput
          autoFocus
          value={form.host}
          onChange={(event) => change({ host: event.target.value })}
          placeholder={t('settings.certificates.form.hostPlaceholder')}
          aria-label={t('settings.certificates.form.host')}
        />
        <span>:</span>
        <TextInput
          value={form.port}
          onChange={(event) => change({ port: event.target.value })}
          placeholder="443"
          inputMode="numeric"
          aria-label={t('settings.certificates.form.port')}
          aria-invalid={!portFits}
        />
      </div>
      {files.map(({ field, kindKey, titleKey }) => (
        <CertificateFileRow
          key={field}
          kind={t(kindKey)}
          path={form[field]}
          buttonLabel={t('common.select')}
          onPick={() => pick(field, t(titleKey))}
          onClear={() => change({ [field]: '' })}
        />
      ))}
      <div className="kr-certificate-file">
        <span>{t('settings.certificates.form.passphrase')}</span>
        <TextInput
          type="password"
          value={form.passphrase}
          onChange={(event) => change({ passphrase: event.target.value })}
          placeholder={t('settings.certificates.form.passphraseOptional')}
          autoComplete="off"
          aria-label={t('settings.certificates.form.passphrase')}
        />
      </div>
      <footer>
        {!hasFiles && <span>{t('settings.certificates.form.hint')}</span>}
        <Button size="xs" variant="ghost" onClick={onCancel}>
          {t('settings.certificates.form.cancel')}
        </Button>
        <HandInButton type="submit" size="xs" variant="primary" disabled={!canAdd}>
          {t('settings.certificates.form.add')}
        </HandInButton>
      </footer>
    </Form>
  )
}
