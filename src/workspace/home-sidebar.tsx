import { Settings } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { Link } from 'react-router'
import { AccountMenu } from '../platform/account/account-menu'
import { openSettings } from '../platform/open-settings'
import { AppLogo } from '../ui-kit/app-logo'
import { Button } from '../ui-kit/button'
import { WorkModeToggle } from './work-mode-toggle'
import './home-sidebar.css'

/** Leads on from the pages that have no documents of their own beside them. */
export function HomeSidebar() {
  const { t } = useTranslation()
  return (
    <aside className="kr-home-sidebar">
      <Link to="/">
        <AppLogo />
        Korrindal
      </Link>
      <WorkModeToggle />
      <footer>
        <Button variant="ghost" leadingIcon={<Settings />} onClick={openSettings}>
          {t('settings.title')}
        </Button>
        <AccountMenu />
      </footer>
    </aside>
  )
}
