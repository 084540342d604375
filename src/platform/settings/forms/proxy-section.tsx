import { useTranslation } from 'react-i18next'
import { Select } from '../../../ui-kit/select'
import { TextArea } from '../../../ui-kit/text-area'
import { TextInput } from '../../../ui-kit/text-input'
import { DesktopRequiredNotice } from '../../desktop-required-notice'
import type { ProxyMode, ProxySettings } from '../app-settings'
import { isValidProxyUrl } from './proxy-url'
import { SettingsRow, type SettingsSectionProps, useHint } from './settings-controls'

export function ProxySection({
  settings: { proxy },
  updateNested,
}: Pick<SettingsSectionProps, 'settings' | 'updateNested'>) {
  const { t } = useTranslation()
  const update = (patch: Partial<ProxySettings>) => updateNested('proxy', patch)
  const onDesktop = window.appSettingsApi !== undefined
  const address = useHint(!isValidProxyUrl(proxy) && t('settings.proxy.url.invalid'))

  return (
    <>
      {!onDesktop && <DesktopRequiredNotice feature="proxy" />}
      <SettingsRow
        label={t('settings.proxy.mode.label')}
        description={t(
          onDesktop ? 'settings.proxy.mode.descriptionDesktop' : 'settings.proxy.mode.descriptionBrowser',
        )}
      >
        <Select
          options={[
            { value: 'off', label: t('settings.proxy.mode.off') },
            { value: 'system', label: t('settings.proxy.mode.system'), disabled: !onDesktop },
            { value: 'custom', label: t('settings.proxy.mode.custom') },
          ]}
          value={proxy.mode}
          onValueChange={(mode) => update({ mode: mode as ProxyMode })}
          ariaLabel={t('settings.proxy.mode.label')}
        />
      </SettingsRow>
      {proxy.mode === 'custom' && (
        <>
          <SettingsRow
            label={t('settings.proxy.url.label')}
            description={t('settings.proxy.url.description')}
          >
            <TextInput
              {...address.field}
              value={proxy.url}
              onChange={(event) => update({ url: event.target.value })}
              placeholder={t('settings.proxy.url.placeholder')}
              aria-label={t('settings.proxy.url.label')}
            />
            {address.hint}
          </SettingsRow>
          <SettingsRow
            label={t('settings.proxy.auth.label')}
            description={t('settings.proxy.auth.description')}
          >
            <span className="kr-settings-pair">
              <TextInput
                value={proxy.username}
                onChange={(event) => update({ username: event.target.value })}
                placeholder={t('settings.proxy.auth.username')}
                aria-label={t('settings.proxy.auth.username')}
                autoComplete="off"
              />
              <TextInput
                type="password"
                value={proxy.password}
                onChange={(event) => update({ password: event.target.value })}
                placeholder={t('settings.proxy.auth.password')}
                aria-label={t('settings.proxy.auth.password')}
                autoComplete="off"
              />
            </span>
          </SettingsRow>
        </>
      )}
      {proxy.mode !== 'off' && (
        <SettingsRow
          label={t('settings.proxy.bypass.label')}
          description={t('settings.proxy.bypass.description')}
        >
          <TextArea
            rows={3}
            value={proxy.bypass}
            onChange={(event) => update({ bypass: event.target.value })}
            placeholder={t('settings.proxy.bypass.placeholder')}
            aria-label={t('settings.proxy.bypass.label')}
          />
        </SettingsRow>
      )}
    </>
  )
}
