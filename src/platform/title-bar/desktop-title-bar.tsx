import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { WindowState } from '../../bridge/services/desktop'
import { Copy, Minus, Square, X } from '../../ui-kit/icons'
import { UpdateIndicator } from '../updates/update-indicator'
import './desktop-title-bar.css'

const product = 'Korrindal'

export interface DesktopTitleBarProps {
  /** The screen's name, or that of the document being edited. */
  title?: string
  /** The document has changes that are not on the disk. */
  dirty?: boolean
}

/** What is being edited, and what the updater does. A browser tab has a frame of its own. */
export function DesktopTitleBar(props: DesktopTitleBarProps) {
  const { title = product, dirty } = props
  // For the taskbar, and for who chooses among windows.
  useEffect(() => {
    const name = `${dirty ? '• ' : ''}${title}${title === product ? '' : ` – ${product}`}`
    document.title = name
    // Whoever goes back gets the window's name of that time, until the page's changes.
    const nameAgain = () => {
      document.title = product
      document.title = name
    }
    window.addEventListener('popstate', nameAgain)
    return () => window.removeEventListener('popstate', nameAgain)
  }, [title, dirty])
  return window.desktopApi ? <TitleBar {...props} desktop={window.desktopApi} /> : null
}

type Desktop = NonNullable<Window['desktopApi']>

function TitleBar({ title = product, dirty = false, desktop }: DesktopTitleBarProps & { desktop: Desktop }) {
  const { t } = useTranslation()
  const { maximized, fullscreen } = useWindowState(desktop)
  const size = maximized ? 'restore' : 'maximize'

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: a title bar answers a double click on every system
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: the page's header is a landmark, which may have a name
    <header
      className="kr-title-bar"
      aria-label={t('shell.titleBar.aria')}
      data-platform={desktop.platform}
      data-fullscreen={fullscreen}
      onDoubleClick={({ target }) => {
        if (!(target as Element).closest('button')) void desktop.toggleMaximize()
      }}
    >
      <div className="kr-title-bar-title">
        {title}
        {dirty && <i className="kr-unsaved"> •</i>}
        {title !== product && <span> · {product}</span>}
      </div>
      <UpdateIndicator />
      {/* A window has a frame with buttons of its own until it fills the screen. */}
      {fullscreen && desktop.platform !== 'darwin' && (
        <div className="kr-window-buttons">
          <button
            type="button"
            aria-label={t('shell.titleBar.minimizeAria')}
            title={t('shell.titleBar.minimizeTitle')}
            onClick={() => void desktop.minimize()}
          >
            <Minus />
          </button>
          <button
            type="button"
            aria-label={t(`shell.titleBar.${size}Aria`)}
            title={t(`shell.titleBar.${size}Title`)}
            onClick={() => void desktop.toggleMaximize()}
          >
            {maximized ? <Copy /> : <Square />}
          </button>
          <button
            type="button"
            aria-label={t('shell.titleBar.closeAria')}
            title={t('shell.titleBar.closeTitle')}
            onClick={() => void desktop.close()}
          >
            <X />
          </button>
        </div>
      )}
    </header>
  )
}

function useWindowState(desktop: Desktop): WindowState {
  const [state, setState] = useState<WindowState>({ maximized: false, fullscreen: false })
  useEffect(() => {
    let told = false
    const stop = desktop.onWindowState((next) => {
      told = true
      setState(next)
    })
    desktop.getWindowState().then(
      (first) => !told && setState(first),
      () => {},
    )
    return () => {
      told = true
      stop()
    }
  }, [desktop])
  return state
}
