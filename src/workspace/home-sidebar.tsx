import type { CSSProperties } from 'react'
import { Link } from 'react-router'
import { openSettings } from '../platform/open-settings'
import { AppLogo } from '../ui-kit/app-logo'
import { useSidebar } from './layout/use-sidebar'
import { SidebarFoot } from './sidebar-foot'
import { WorkModeToggle } from './work-mode-toggle'
import './home-sidebar.css'

/** Leads on from the pages that have no documents of their own beside them. */
export function HomeSidebar() {
  const { width } = useSidebar()
  return (
    <aside className="kr-home-sidebar" style={{ '--share': `${width}%` } as CSSProperties}>
      <Link to="/">
        <AppLogo />
        Korrindal
      </Link>
      <WorkModeToggle />
      <SidebarFoot onSettings={openSettings} />
    </aside>
  )
}
