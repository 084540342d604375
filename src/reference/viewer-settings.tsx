/*
 * Draws a settings button whose popover holds the theme switch and the selects for code language
 * and HTTP client. The theme is controlled from outside: it comes in as a prop, and a change goes
 * out through the callback. The two selects get neither value nor handler from here.
 */
import { IconButton } from '../ui-kit/icon-button'
import { Settings } from '../ui-kit/icons'
import { Popover } from '../ui-kit/popover'
import { SegmentedControl } from '../ui-kit/segmented-control'
import { ClientSelect, LanguageSelect } from './code/code-target-selects'
import { useText } from './localization'
import type { ViewerTheme } from './use-theme'

interface ViewerSettingsProps {
  theme: ViewerTheme
  /**
   * The control hands back a plain string; the cast to ViewerTheme holds because its options are
   * just 'light' and 'dark'.
   */
  onThemeChange: (theme: ViewerTheme) => void
}

export function ViewerSettings({ theme, onThemeChange }: ViewerSettingsProps) {
  const text = useText()
  return (
    <Popover
      title={text('Settings')}
      showClose
      placement="bottom-end"
      trigger={<IconButton icon={<Settings />} label={text('Settings')} />}
    >
      <div className="kre-oas-settings">
        <span>{text('Appearance')}</span>
        <SegmentedControl
          fluid
          ariaLabel={text('Appearance')}
          value={theme}
          onValueChange={(next) => onThemeChange(next as ViewerTheme)}
          options={[
            { value: 'light', label: text('Light') },
            { value: 'dark', label: text('Dark') },
          ]}
        />
        <span>{text('Code language')}</span>
        <LanguageSelect fluid />
        <span>{text('HTTP client')}</span>
        <ClientSelect fluid />
      </div>
    </Popover>
  )
}
