/*
 * Draws the bar above the reference from a host's configuration: logo, title, theme switch, links
 * or buttons, and the settings. The theme is not kept here: both the switch and the settings
 * report a wish through `onThemeChange`, and the new value comes back as `theme`. Without anything
 * to show, the bar is left out altogether.
 */
import type { ReactNode } from 'react'
import { Button } from '../ui-kit/button'
import { Moon, Sun } from '../ui-kit/icons'
import { useText } from './localization'
import type { ViewerTheme } from './use-theme'
import { ViewerSettings } from './viewer-settings'
import { webAddress } from './web-address'
import './header.css'

export interface HeaderConfig {
  /** An empty text shows none. */
  title?: string
  /** An image's address, or any element. */
  logo?: ReactNode
  /**
   * With `href` an item is a link that opens a new tab, and its `onClick` is not used; without one
   * it is a button that calls `onClick`. Labels serve as React keys, so they must differ from each
   * other.
   */
  navItems?: { label: string; href?: string; onClick?: () => void }[]
  actions?: ReactNode
  showThemeToggle?: boolean
  showSettings?: boolean
}

interface ViewerHeaderProps {
  config: HeaderConfig
  theme: ViewerTheme
  onThemeChange: (theme: ViewerTheme) => void
}

export function ViewerHeader({ config, theme, onThemeChange }: ViewerHeaderProps) {
  const text = useText()
  // The default stands in for `undefined` alone, so an empty title stays empty and hides the text.
  const { logo, title = text('API Documentation'), navItems = [] } = config
  // Both controls are shown unless the host says `false`.
  const { showThemeToggle = true, showSettings = true } = config
  const isDark = theme === 'dark'
  // A host with a bar of its own leaves nothing to show here.
  const hasControls = showThemeToggle || showSettings
  // As a missing title gets the default, a host reaches this with an empty title, both controls
  // off and no logo, items or actions.
  if (!hasControls && !logo && !title && navItems.length === 0 && !config.actions) return null
  return (
    <header className="kre-oas-header">
      {typeof logo === 'string' ? <img className="kre-oas-logo" src={logo} alt="" /> : logo}
      {title && <span className="kre-oas-title">{title}</span>}
      {showThemeToggle && (
        <button
          type="button"
          role="switch"
          className="kre-oas-theme-switch"
          aria-checked={isDark}
          aria-label={text('Dark mode')}
          title={text(isDark ? 'Switch to light mode' : 'Switch to dark mode')}
          onClick={() => onThemeChange(isDark ? 'light' : 'dark')}
        >
          <span>{isDark ? <Moon size={14} /> : <Sun size={14} />}</span>
        </button>
      )}
      <nav className="kre-oas-header-end">
        {navItems.map(({ label, href, onClick }) =>
          href === undefined ? (
            <Button key={label} variant="ghost" size="xs" onClick={onClick}>
              {label}
            </Button>
          ) : (
            <a key={label} href={webAddress(href)} target="_blank" rel="noopener noreferrer">
              {label}
            </a>
          ),
        )}
        {config.actions}
        {showSettings && <ViewerSettings theme={theme} onThemeChange={onThemeChange} />}
      </nav>
    </header>
  )
}
