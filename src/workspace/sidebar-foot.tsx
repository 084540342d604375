/*
 * Renders the settings button and the account menu at the bottom of a sidebar. Collapsing drops
 * only the visible text of the button; its name and title stay. The account menu gets no word of
 * the collapsing.
 */
import { useTranslation } from 'react-i18next'
import { OwnModelButton } from '../ai/own-model-button'
import { AccountMenu } from '../platform/account/account-menu'
import { useShortcutTitle } from '../platform/shortcuts/use-shortcut-keys'
import { Button } from '../ui-kit/button'
import { Settings } from '../ui-kit/icons'
import './sidebar-foot.css'

interface SidebarFootProps {
  /** Icons alone. */
  collapsed?: boolean
  onSettings?: () => void
}

/** What every sidebar ends with, at the same place on every page. */
export function SidebarFoot({ collapsed = false, onSettings }: SidebarFootProps) {
  const { t } = useTranslation()
  // Doubles as the accessible name, because a collapsed button holds nothing but an icon.
  const label = t('shell.sidebar.settingsHint')
  const title = useShortcutTitle('view.settings', label)
  return (
    <footer className="kr-sidebar-foot">
      <Button
        variant="ghost"
        leadingIcon={<Settings />}
        aria-label={label}
        title={title}
        onClick={onSettings}
      >
        {!collapsed && label}
      </Button>
      <AccountMenu withoutService={<OwnModelButton />} />
    </footer>
  )
}
