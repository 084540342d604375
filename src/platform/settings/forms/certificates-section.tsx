import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../../ui-kit/button'
import { DesktopRequiredNotice } from '../../desktop-required-notice'
import type { ClientCertificate, TlsSettings } from '../app-settings'
import { useAppSettingsStore } from '../settings-store'
import { CertificateFileRow, fileName } from './certificate-file-row'
import { ClientCertificateForm } from './client-certificate-form'
import { type SettingsSectionProps, SettingsToggle } from './settings-controls'
import './certificates.css'

const caEndings = ['pem', 'crt', 'cer']
const clientEndings = [...caEndings, 'key', 'p12', 'pfx']

export function CertificatesSection({
  settings: { tls },
  updateNested,
}: Pick<SettingsSectionProps, 'settings' | 'updateNested'>) {
  const { t } = useTranslation()
  const [adding, setAdding] = useState(false)
  const pickFile = useAppSettingsStore((store) => store.pickFile)
  const onDesktop = window.appSettingsApi !== undefined
  const update = (patch: Partial<TlsSettings>) => updateNested('tls', patch)

  async function pickCa() {
    const path = await pickFile(t('settings.certificates.form.selectCaDialog'), caEndings).catch(() => null)
    if (path) update({ caCertPath: path, caEnabled: true })
  }

  return (
    <>
      {!onDesktop && <DesktopRequiredNotice feature="certificates" />}
      <div className="kr-certificates">
        <header>
          <h4>{t('settings.certificates.ca.title')}</h4>
          {/* Stays off until there is a file to trust. */}
          <SettingsToggle
            label={t('settings.certificates.ca.enableToggle')}
            checked={tls.caEnabled}
            onChange={(caEnabled) => (caEnabled && !tls.caCertPath ? void pickCa() : update({ caEnabled }))}
          />
        </header>
        <div data-dimmed={!tls.caEnabled || undefined}>
          <CertificateFileRow
            kind={t('settings.certificates.form.pemFile')}
            path={tls.caCertPath}
            buttonLabel={t('settings.certificates.ca.selectFile')}
            onPick={pickCa}
            onClear={() => update({ caCertPath: '', caEnabled: false })}
            disabled={!onDesktop}
          />
        </div>
        <p className="kr-settings-description">{t('settings.certificates.ca.description')}</p>
      </div>
      <div className="kr-certificates">
        <header>
          <h4>{t('settings.certificates.client.title')}</h4>
          {!adding && (
            <Button
              size="xs"
              disabled={!onDesktop}
              title={onDesktop ? undefined : t('settings.certificates.browserNote')}
              onClick={() => setAdding(true)}
            >
              {t('settings.certificates.client.add')}
            </Button>
          )}
        </header>
        <p className="kr-settings-description">{t('settings.certificates.client.description')}</p>
        {tls.clientCertificates.length > 0 && (
          <ul>
            {tls.clientCertificates.map((entry) => (
              <li key={entry.id}>
                <b>{entry.port ? `${entry.host}:${entry.port}` : entry.host}</b>
                <span>{filesOf(entry)}</span>
                <Button
                  size="xs"
                  variant="ghost"
                  onClick={() =>
                    update({ clientCertificates: tls.clientCertificates.filter(({ id }) => id !== entry.id) })
                  }
                >
                  {t('settings.certificates.client.remove')}
                </Button>
              </li>
            ))}
          </ul>
        )}
        {adding && (
          <ClientCertificateForm
            pickFile={(title) => pickFile(title, clientEndings)}
            onAdd={(entry) => {
              update({ clientCertificates: [...tls.clientCertificates, entry] })
              setAdding(false)
            }}
            onCancel={() => setAdding(false)}
          />
        )}
      </div>
    </>
  )
}

const filesOf = ({ pfxPath, certPath, keyPath }: ClientCertificate) =>
  (pfxPath ? [pfxPath] : [certPath, keyPath]).filter(Boolean).map(fileName).join(' + ')
