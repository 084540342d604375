import { useTranslation } from 'react-i18next'
import { Select } from '../../../ui-kit/select'
import { longestTimeoutMs, mostRedirects, type ProtocolVersion } from '../app-settings'
import { BoundedNumberInput } from './bounded-number-input'
import { SettingsRow, type SettingsSectionProps, SettingsToggle } from './settings-controls'

/** What a new request starts with. */
export function RequestsSection({ settings, update }: Pick<SettingsSectionProps, 'settings' | 'update'>) {
  const { t } = useTranslation()
  return (
    <>
      <p className="kr-settings-description">{t('settings.requests.defaultsHint')}</p>
      <SettingsRow
        label={t('settings.requests.httpVersion.label')}
        description={t('settings.requests.httpVersion.description')}
      >
        <Select
          options={[
            { value: 'auto', label: t('debug.reqSettings.httpVersionAuto') },
            { value: 'http1', label: 'HTTP/1.1' },
            { value: 'http2', label: 'HTTP/2' },
          ]}
          value={settings.protocolVersion}
          onValueChange={(value) => update({ protocolVersion: value as ProtocolVersion })}
          ariaLabel={t('settings.requests.httpVersion.label')}
        />
      </SettingsRow>
      <SettingsRow
        label={t('settings.requests.timeout.label')}
        description={t('settings.requests.timeout.description')}
      >
        <span className="kr-settings-number">
          <BoundedNumberInput
            value={settings.requestTimeoutMs}
            min={0}
            max={longestTimeoutMs}
            aria-label={t('settings.requests.timeout.label')}
            onValueChange={(requestTimeoutMs) => update({ requestTimeoutMs })}
          />
          ms
        </span>
      </SettingsRow>
      <SettingsRow
        label={t('settings.requests.followRedirects.label')}
        description={t('settings.requests.followRedirects.description')}
      >
        <SettingsToggle
          label={t('settings.requests.followRedirects.label')}
          checked={settings.followRedirects}
          onChange={(followRedirects) => update({ followRedirects })}
        />
      </SettingsRow>
      {settings.followRedirects && (
        <SettingsRow
          label={t('settings.requests.maxRedirects.label')}
          description={t('settings.requests.maxRedirects.description')}
        >
          <span className="kr-settings-number">
            <BoundedNumberInput
              value={settings.maxRedirects}
              min={0}
              max={mostRedirects}
              aria-label={t('settings.requests.maxRedirects.label')}
              onValueChange={(maxRedirects) => update({ maxRedirects })}
            />
          </span>
        </SettingsRow>
      )}
      <SettingsRow
        label={t('settings.requests.strictSsl.label')}
        description={t('settings.requests.strictSsl.description')}
      >
        <SettingsToggle
          label={t('settings.requests.strictSsl.label')}
          checked={settings.strictSSL}
          onChange={(strictSSL) => update({ strictSSL })}
        />
      </SettingsRow>
      <SettingsRow
        label={t('settings.requests.disableCookies.label')}
        description={t('settings.requests.disableCookies.description')}
      >
        <SettingsToggle
          label={t('settings.requests.disableCookies.label')}
          checked={settings.disableCookies}
          onChange={(disableCookies) => update({ disableCookies })}
        />
      </SettingsRow>
    </>
  )
}
