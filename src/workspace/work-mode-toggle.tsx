/*
 * Draws the navigation of a sidebar from two lists of places, the modes and the tools taken from
 * toolPages. The current path decides which button is marked and which one Tab reaches. Clicks go
 * through one function that handles the data model and the conversation apart before it navigates.
 * The mock button also carries the number of running mock servers.
 */
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { useLocation, useNavigate } from 'react-router'
import { showColumn } from '../chat/show-conversation'
import { useTroubleshootStore } from '../platform/panels/troubleshoot-store'
import { focusByKey } from '../ui-kit/focus-by-key'
import { House, MessagesSquare, ScanSearch } from '../ui-kit/icons'
import { useRunningMockCount } from './running-mocks'
import { toolPages } from './tool-pages'
import './work-mode-toggle.css'

interface Place {
  path: string
  icon: ReactNode
  labelKey: string
  hintKey: string
}

const modes: Place[] = [
  {
    path: '/spec',
    icon: <MessagesSquare />,
    labelKey: 'shell.sidebar.apiWorkspace',
    hintKey: 'shell.sidebar.apiWorkspaceHint',
  },
  { path: '/quality', icon: <ScanSearch />, labelKey: 'quality.title', hintKey: 'shell.tools.quality.hint' },
  { path: '/', icon: <House />, labelKey: 'start.home', hintKey: 'start.home' },
]

/**
 * Text keys are derived from the name and not from the path: '/models' is named dataModel and
 * reads shell.tools.dataModel.label.
 */
const tools = toolPages.map(
  ({ path, name, icon }): Place => ({
    path,
    icon,
    labelKey: `shell.tools.${name}.label`,
    hintKey: `shell.tools.${name}.hint`,
  }),
)

export interface WorkModeToggleProps {
  /** Shows the icons alone. */
  collapsed?: boolean
  /** Shows the data model in place of its page. */
  onDataModel?: () => void
}

/** The ways to work and the tools, at the top of every sidebar. */
export function WorkModeToggle({ collapsed = false, onDataModel }: WorkModeToggleProps) {
  const { t } = useTranslation()
  const { pathname } = useLocation()
  const navigate = useNavigate()
  const mocks = useRunningMockCount()
  const openChat = useTroubleshootStore((state) => state.setOpen)

  function go(path: string) {
    // With a handler given, the path stays as it is, so the button doesn't become the current one
    // by this click.
    if (path === '/models' && onDataModel) return onDataModel()
    // Who is there already means the conversation, which the list of endpoints may cover.
    if (path === '/spec' && pathname === path) return showColumn()
    // Reached only from another page; the chat is set open before the navigation.
    if (path === '/spec') openChat(true)
    void navigate(path, { state: { from: pathname } })
  }

  // The home path is a prefix of every other, so it must match exactly, as '/spec' does. The rest
  // match by prefix: '/mock/abc' still marks '/mock'.
  const isAt = ({ path }: Place) =>
    path === '/' || path === '/spec' ? pathname === path : pathname.startsWith(path)
  const [first] = modes
  // Falls back to the first mode on a path that no place matches. Some button then still has
  // tabIndex 0, though none is marked as the current page.
  const current = [...modes, ...tools].find(isAt) ?? first

  const button = (place: Place) => {
    const { path, icon, labelKey, hintKey } = place
    const label = t(labelKey)
    // Changes the title only: the button stays enabled and leads to its page without the desktop's
    // mock interface too.
    const needsDesktop = path === '/mock' && !window.mockApi
    return (
      <button
        key={path}
        type="button"
        aria-label={label}
        title={needsDesktop ? `${label} · ${t('shell.tools.desktopOnlySuffix')}` : t(hintKey)}
        aria-current={isAt(place) ? 'page' : undefined}
        // One stop for Tab; arrow keys lead on.
        tabIndex={place === current ? 0 : -1}
        onClick={() => go(path)}
      >
        {icon}
        {!collapsed && <span>{label}</span>}
        {path === '/mock' && mocks > 0 && (
          <b role="img" aria-label={t('shell.tools.mockRunningAria', { count: mocks })}>
            {mocks}
          </b>
        )}
      </button>
    )
  }

  return (
    <nav
      className="kr-work-modes"
      data-collapsed={collapsed}
      onKeyDown={(event) => void focusByKey(event, 'button')}
    >
      {modes.map(button)}
      <h2>{t('shell.sidebar.tools')}</h2>
      {tools.map(button)}
    </nav>
  )
}
