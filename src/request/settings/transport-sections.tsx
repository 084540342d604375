/*
 * Shows the application-wide proxy and certificate settings inside a request. Both sections work
 * on the same settings draft, and a notice above them tells when saving it has failed. The
 * `data-request-setting` wrappers name the places.
 */
import { useTranslation } from 'react-i18next'
import { CertificatesSection } from '../../platform/settings/forms/certificates-section'
import { ProxySection } from '../../platform/settings/forms/proxy-section'
import { SettingsCard, SettingsSectionLabel } from '../../platform/settings/forms/settings-controls'
import { useSettingsDraft } from '../../platform/settings/use-settings-draft'
import { Notice } from '../../ui-kit/notice'

/** The application's own way out of this machine, at hand where a request fails on it. */
export function TransportSections() {
  const { t } = useTranslation()
  // `status` is held back for the notice; everything else of the draft goes to both sections
  // alike. The error's details reach only the console.
  const { status, ...section } = useSettingsDraft((error) => console.error('Settings save failed', error))
  return (
    <>
      {status === 'error' && <Notice variant="danger">{t('common.saveFailed')}</Notice>}
      <SettingsSectionLabel>{t('request.settings.proxy')}</SettingsSectionLabel>
      <div data-request-setting="proxy">
        <SettingsCard>
          <ProxySection {...section} />
        </SettingsCard>
      </div>
      <SettingsSectionLabel>{t('request.settings.certificates')}</SettingsSectionLabel>
      <div data-request-setting="certificates">
        <SettingsCard>
          <CertificatesSection {...section} />
        </SettingsCard>
      </div>
    </>
  )
}
