import { latinKey } from '../base/latin-key'
import { zoomSinceStart } from './own-zoom'
import type { ZoomStep } from './services/desktop'
import { zoomByWheel, zoomOf } from './zoom-keys'
import { correctDrags } from './zoomed-drag'

interface OwnWindow {
  platform: string
  /** Whoever works on the page needs the browser's tools. */
  develop: boolean
  /** Ends the program once everything is written. */
  quit(): unknown
  zoom(step: ZoomStep): unknown
  toggleFullscreen(): unknown
}

/** Keys with which a browser prints, searches, reloads and shows its tools. */
const browserKeys = ['f1', 'f3', 'f5', 'f7', 'f12', 'browserrefresh', 'browserhome', 'browsersearch']
const browserLetters = [...'efgkpr']
/** With Ctrl and Shift they open its tools, on a Mac with Option, which changes their letters. */
const toolKeys = ['KeyC', 'KeyI', 'KeyJ']

const isInText = ({ target }: Event): boolean =>
  Boolean((target as Element).closest?.('input, textarea, [contenteditable]'))

/** Makes of a browser's window an application's: no menu, key or link of a browser's, and an X that asks. */
export function behaveAsApplication({ platform, develop, quit, zoom, toggleFullscreen }: OwnWindow): void {
  askBeforeClosing()
  window.addEventListener('contextmenu', (event) => {
    // There the browser's menu has the commands that one looks for.
    if (!isInText(event) && window.getSelection()?.isCollapsed !== false) event.preventDefault()
  })
  const takeFromBrowser = (event: KeyboardEvent) => {
    const key = latinKey(event)
    const isCommand = platform === 'darwin' ? event.metaKey : event.ctrlKey
    const isBrowsers =
      browserKeys.includes(key) ||
      (isCommand ? browserLetters.includes(key) : key === 'escape' && event.shiftKey)
    // It would mark everything in the window, menus and buttons too.
    const marksAll = isCommand && key === 'a' && !isInText(event)
    const opensTools =
      isCommand && toolKeys.includes(event.code) && (platform === 'darwin' ? event.altKey : event.shiftKey)
    if (((isBrowsers || marksAll) && !event.altKey) || (opensTools && !develop)) event.preventDefault()
    if (isCommand && !event.altKey && !event.shiftKey && key === 'q') {
      event.preventDefault()
      quit()
    }
    const step = isCommand && !event.altKey && !event.defaultPrevented ? zoomOf(event) : undefined
    if (step !== undefined) {
      event.preventDefault()
      zoom(step)
    }
    // On a Mac the system has a key for it.
    if (key === 'f11' && platform !== 'darwin') {
      event.preventDefault()
      if (!event.repeat) toggleFullscreen()
    }
  }
  // After everybody in the page: what has been taken here looks to them as if somebody had used it.
  const asLast = () => window.addEventListener('keydown', takeFromBrowser, { once: true })
  window.addEventListener('keydown', asLast, { capture: true })
  zoomByWheel(zoom)
  correctDrags()
  tellZoom()
  for (const type of ['click', 'auxclick'] as const) window.addEventListener(type, followInPlace)
}

/**
 * The program hears that somebody wants to close the window, writes what is pending and closes it by itself
 * (desktop/app-window.ts). A page that loads anew is not closed.
 */
function askBeforeClosing() {
  let loadsAnew = false
  window.navigation?.addEventListener('navigate', ({ destination }) => {
    loadsAnew = !destination.sameDocument
  })
  window.addEventListener('beforeunload', (event) => {
    if (!loadsAnew) event.preventDefault()
  })
}

/** For what is drawn beside the page. */
function tellZoom() {
  const tell = () => {
    document.documentElement.style.setProperty('--window-zoom', String(zoomSinceStart()))
  }
  // At the start it may grow before anybody hears of it.
  for (const type of ['resize', 'focusin']) window.addEventListener(type, tell)
}

/** The middle button and Ctrl would open a link in another window of the same browser, which we have to close. */
function followInPlace(event: MouseEvent) {
  const wantsWindow = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey
  const link = (event.target as Element).closest?.<HTMLAnchorElement>('a[href]')
  if (!link || !wantsWindow || event.button === 2 || event.defaultPrevented) return
  event.preventDefault()
  if (link.origin === location.origin) link.click()
  else window.open(link.href, '_blank', 'noopener')
}
