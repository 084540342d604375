import { FitAddon } from '@xterm/addon-fit'
import { Unicode11Addon } from '@xterm/addon-unicode11'
import { Terminal as Emulator } from '@xterm/xterm'
import type { TerminalStart } from '../../bridge/services/terminal'
import { i18n } from '../../locales/i18n'
import { isOwnWindow } from '../../platform/is-desktop'
import { openExternal } from '../../platform/open-external'
import { copyText } from '../../ui-kit/copy-text'
import type { TerminalMenuPlace } from './terminal-menu'
import { terminalTheme } from './terminal-theme'
import '@xterm/xterm/css/xterm.css'

const fonts = "ui-monospace, SFMono-Regular, Menlo, Monaco, Consolas, 'Liberation Mono', monospace"

/**
 * Shows the host's terminal in an element. Answers what takes it down; the shell lives on.
 *
 * @param onExit learns whether the shell has failed by itself: then the user has to read why
 * @param startAnew called with the first key after that
 */
export function openEmulator(
  frame: HTMLElement,
  onExit: (hasFailed: boolean) => void,
  startAnew: () => Promise<TerminalStart>,
  onMenu: (place: TerminalMenuPlace) => void,
): () => void {
  const terminal = window.terminalApi!
  const emulator = new Emulator({
    fontFamily: fonts,
    fontSize: 13,
    cursorBlink: true,
    scrollback: 5000,
    theme: terminalTheme(),
    // Programs choose colours for a dark screen or a light one; they must be readable on both.
    minimumContrastRatio: 4.5,
    linkHandler: { activate: (_, address) => void openExternal(address) },
    // The widths of characters count as one.
    allowProposedApi: true,
  })
  // Shells and editors give an emoji two columns. With one, text would be changed elsewhere than it shows.
  emulator.loadAddon(new Unicode11Addon())
  emulator.unicode.activeVersion = '11'
  const fitting = new FitAddon()
  emulator.loadAddon(fitting)
  emulator.open(frame)
  // What is composed or pasted there would lie in the browser's files.
  emulator.textarea?.setAttribute('autocomplete', 'off')
  emulator.attachCustomKeyEventHandler((event) => {
    // The emulator knows no character for it, terminals send this one: editors undo and comment with it.
    if (event.ctrlKey && !event.altKey && !event.metaKey && event.key === '/') {
      event.preventDefault()
      if (event.type === 'keydown') emulator.input('\x1f')
      return false
    }
    // Without Shift the keys are those of the running program.
    if (!event.ctrlKey || !event.shiftKey || event.code !== 'KeyC') return true
    event.preventDefault()
    if (event.type === 'keydown' && emulator.hasSelection()) void copyText(emulator.getSelection())
    return false
  })
  // In a browser's tab the emulator makes the browser's own menu copy and paste.
  if (isOwnWindow())
    emulator.element!.addEventListener('contextmenu', (event) => {
      event.preventDefault()
      // Programs that hear of the mouse answer it themselves.
      if (emulator.modes.mouseTrackingMode !== 'none') return
      const { clientX: x, clientY: y } = event
      onMenu({ x, y, selected: emulator.getSelection(), paste: (text) => emulator.paste(text) })
    })

  let isOpen = true
  let nextFit = 0
  function fitSoon() {
    cancelAnimationFrame(nextFit)
    if (isOpen) nextFit = requestAnimationFrame(fit)
  }
  function fit() {
    // Hidden, or in a panel that closes: with a single row it would no longer follow what comes later.
    const size = frame.clientHeight > 0 ? fitting.proposeDimensions() : undefined
    if (!size || !(size.cols >= 2) || !(size.rows >= 1)) return
    fitting.fit()
    // The letters of what came while it was hidden had no width.
    emulator.refresh(0, size.rows - 1)
    terminal.resize(size.cols, size.rows).catch(() => {})
  }
  const say = (line: string) => isOpen && emulator.write(`\r\n${line}`)
  let isOver = false
  const sayOver = () => {
    isOver = true
    say(`[${i18n.t('panels.terminalOver')}]\r\n`)
  }
  const sayFailure = (reason = 'unknown error') => {
    say(`[terminal] failed to start: ${reason}`)
    sayOver()
  }

  const sizes = new ResizeObserver(fitSoon)
  sizes.observe(frame)
  const themes = new MutationObserver(() => {
    emulator.options.theme = terminalTheme()
  })
  themes.observe(document.documentElement, { attributeFilter: ['data-theme'] })
  let hasTyped = false
  emulator.onKey(() => {
    hasTyped = true
  })
  const endings = [
    terminal.onData(({ data }) => {
      isOver = false
      emulator.write(data)
    }),
    terminal.onExit(({ code }) => {
      say(`[process exited${code === undefined ? '' : ` with code ${code}`}]\r\n`)
      const hasFailed = code !== 0 && !hasTyped
      if (hasFailed) sayOver()
      onExit(hasFailed)
      hasTyped = false
    }),
  ]
  emulator.onData((data) => {
    if (!isOver) return void terminal.write(data).catch(() => {})
    isOver = false
    // That key was for us: the new shell has read nothing yet.
    hasTyped = false
    begin(startAnew())
  })
  function begin(start: Promise<TerminalStart>) {
    start.then(
      ({ started, error }) => {
        if (!started) sayFailure(error)
        fitSoon()
      },
      (error: Error) => sayFailure(error.message),
    )
  }
  begin(terminal.start({ isNewScreen: true }))

  return () => {
    isOpen = false
    cancelAnimationFrame(nextFit)
    sizes.disconnect()
    themes.disconnect()
    for (const end of endings) end()
    emulator.dispose()
  }
}
