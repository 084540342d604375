/*
 * Shows the choices for language, theme and panel layout, which travel by different ways. The
 * language comes from the owner and goes back to it, while the interface switches at once. The
 * panel layout is read from and written to its store directly, and the theme picker gets no value
 * from here. Resetting the panel sizes only sends an event on the window, so whoever keeps those
 * sizes has to listen for it.
 */
import { useTranslation } from 'react-i18next'
import { resolveLocale } from '../../locales/resolve-locale'
import { supportedLocales } from '../../locales/supported-locales'
import { useLayoutSettingsStore } from '../../platform/layout-settings'
import { SettingsRow } from '../../platform/settings/forms/settings-controls'
import { Button } from '../../ui-kit/button'
import { Select } from '../../ui-kit/select'
import { ThemePicker } from '../../ui-kit/theme/theme-picker'

export interface AppearanceSettingsProps {
  /**
   * A locale code, or an empty text for the language of the system.
   */
  language: string
  onLanguage: (code: string) => void
}

export function AppearanceSettings({ language, onLanguage }: AppearanceSettingsProps) {
  const { t, i18n } = useTranslation()
  const { layoutSettings, setSetting } = useLayoutSettingsStore()

  // The owner gets the code just as it was chosen, even the empty one, while the translations get
  // what resolveLocale makes of it.
  function choose(code: string) {
    onLanguage(code)
    // The dialog speaks the new language before it is saved.
    void i18n.changeLanguage(resolveLocale(code))
  }

  // The select for the panel layout narrows its value: all but "vertical" becomes "horizontal", so
  // the store gets one of these two.
  return (
    <>
      <SettingsRow label={t('settings.language.label')} description={t('settings.language.description')}>
        <Select
          value={language}
          onValueChange={choose}
          ariaLabel={t('settings.language.label')}
          options={[
            { value: '', label: t('settings.language.systemDefault') },
            ...supportedLocales.map(({ code, label, beta }) => ({
              value: code,
              label,
              badge: beta && t('settings.language.beta'),
            })),
          ]}
        />
      </SettingsRow>
      <div>
        <p className="kr-settings-row-title">{t('settings.theme.label')}</p>
        <p className="kr-settings-description kr-settings-theme">{t('settings.theme.description')}</p>
        <ThemePicker hideTitle />
      </div>
      <SettingsRow
        label={t('settings.panelLayout.label')}
        description={t('settings.panelLayout.description')}
      >
        <Select
          value={layoutSettings.splitterOrientation}
          onValueChange={(value) =>
            setSetting('splitterOrientation', value === 'vertical' ? 'vertical' : 'horizontal')
          }
          ariaLabel={t('settings.panelLayout.label')}
          options={[
            { value: 'horizontal', label: t('settings.panelLayout.sideBySide') },
            { value: 'vertical', label: t('settings.panelLayout.stacked') },
          ]}
        />
      </SettingsRow>
      <SettingsRow
        label={t('settings.resetPanelSizes.label')}
        description={t('settings.resetPanelSizes.description')}
      >
        <Button onClick={() => window.dispatchEvent(new Event('korrindal:reset-layout'))}>
          {t('settings.resetPanelSizes.reset')}
        </Button>
      </SettingsRow>
    </>
  )
}
