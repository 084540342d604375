/*
 * Shows the settings screen and feeds its sections from one draft. useSettingsDraft supplies the
 * current settings, an update function and the status of saving; the controls here hand update
 * just the field that changed, while the larger sections get the rest of the draft as props. The
 * line at the top tells how saving goes, and a failure also raises a toast. Updates are offered
 * only on the desktop.
 */
import { useTranslation } from 'react-i18next'
import { errorText } from '../../base/error-text'
import { isDesktop } from '../../platform/is-desktop'
import { CertificatesSection } from '../../platform/settings/forms/certificates-section'
import { ProxySection } from '../../platform/settings/forms/proxy-section'
import { RequestsSection } from '../../platform/settings/forms/requests-section'
import {
  SettingsCard,
  SettingsRow,
  SettingsSectionLabel,
  SettingsToggle,
} from '../../platform/settings/forms/settings-controls'
import { type SaveStatus, useSettingsDraft } from '../../platform/settings/use-settings-draft'
import { UpdateSettings } from '../../platform/updates/update-settings'
import { showErrorToast } from '../../ui-kit/app-toaster'
import { AppearanceSettings } from './appearance-settings'
import { ShortcutsSection } from './shortcuts-section'
import './workspace-settings.css'

/**
 * Holds translation keys, not texts, so the line follows a change of language. The Record type
 * demands an entry for each SaveStatus.
 */
const statusKeys: Record<SaveStatus, string> = {
  idle: '',
  saving: 'common.saving',
  saved: 'common.saved',
  error: 'common.saveFailed',
}

export function WorkspaceSettings() {
  const { t } = useTranslation()
  // The status is split off for the line at the top; whatever else the hook returns reaches the
  // sections through the spread. The callback runs when a save fails: the console gets the error
  // itself, the user a readable text.
  const { status, ...section } = useSettingsDraft((error) => {
    console.error('Settings save failed', error)
    showErrorToast(t('common.saveFailed'), errorText(error))
  })
  const { settings, update } = section

  return (
    <div className="kr-settings">
      <p className="kr-settings-status" role="status" data-status={status}>
        {statusKeys[status] && t(statusKeys[status])}
      </p>
      <SettingsSectionLabel>{t('settings.appearance')}</SettingsSectionLabel>
      <SettingsCard>
        <AppearanceSettings language={settings.language} onLanguage={(language) => update({ language })} />
      </SettingsCard>
      <ShortcutsSection {...section} />
      <SettingsCard className="kr-settings-apart">
        <SettingsRow
          label={t('settings.usageStatistics.label')}
          description={t('settings.usageStatistics.description')}
        >
          <SettingsToggle
            label={t('settings.usageStatistics.label')}
            checked={settings.usageStatistics}
            onChange={(usageStatistics) => update({ usageStatistics })}
          />
        </SettingsRow>
      </SettingsCard>
      <SettingsSectionLabel>{t('settings.sections.requests')}</SettingsSectionLabel>
      <SettingsCard>
        <RequestsSection {...section} />
      </SettingsCard>
      <SettingsSectionLabel>{t('settings.sections.network')}</SettingsSectionLabel>
      <SettingsCard>
        <ProxySection {...section} />
      </SettingsCard>
      <SettingsCard>
        <CertificatesSection {...section} />
      </SettingsCard>
      {isDesktop() && (
        <>
          <SettingsSectionLabel>{t('settings.updates.title')}</SettingsSectionLabel>
          <SettingsCard>
            <UpdateSettings />
          </SettingsCard>
        </>
      )}
    </div>
  )
}
