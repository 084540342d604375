import { Settings } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { AccountMenu } from '../platform/account/account-menu'
import { openSettings } from '../platform/open-settings'
import { Button } from '../ui-kit/button'
import './sidebar-foot.css'

/** What every sidebar ends with, at the same place on every page. Collapsed, it shows the icons alone. */
export function SidebarFoot({ collapsed = false }: { collapsed?: boolean }) {
  const { t } = useTranslation()
  const label = t('shell.sidebar.settingsHint')
  return (
    <footer className="kr-sidebar-foot">
      <Button
        variant="ghost"
        leadingIcon={<Settings />}
        aria-label={label}
        title={label}
        onClick={openSettings}
      >
        {!collapsed && label}
      </Button>
      <AccountMenu />
    </footer>
  )
}
