import { type RefObject, useCallback, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { errorText } from '../../base/error-text'
import { useBottomPanelStore } from '../../platform/panels/bottom-panel-store'
import { useShortcutKeys } from '../../platform/shortcuts/use-shortcut-keys'
import { useKeepAliveVisible } from '../../ui-kit/keep-alive'
import { openEmulator } from './open-emulator'
import { runCommand } from './run-command'
import { SnippetList } from './snippet-list'
import { TerminalMenu, type TerminalMenuPlace } from './terminal-menu'
import './terminal.css'

/** The user's shell, beside the commands that they keep at hand. */
export function Terminal() {
  const frame = useRef<HTMLDivElement>(null)
  const hasEnded = useRef(false)
  const [menu, setMenu] = useState<TerminalMenuPlace>()
  const { isCollapsed, setCollapsed, pendingCommand, consumeTerminalCommand } = useBottomPanelStore()

  useEffect(
    () =>
      openEmulator(
        frame.current!,
        (hasFailed) => {
          hasEnded.current = true
          if (!hasFailed) setCollapsed(true)
        },
        () => startAnew(hasEnded),
        setMenu,
      ),
    [setCollapsed],
  )
  useEffect(() => {
    if (!isCollapsed && hasEnded.current) startAnew(hasEnded).catch(() => {})
  }, [isCollapsed])
  useTerminalFocus(frame)
  useNames(frame)
  const run = useCallback(async (command: string, takesFocus: boolean) => {
    const problem = await runCommand(command).catch(errorText)
    if (takesFocus) focusTerminal(frame.current)
    return problem
  }, [])
  useEffect(() => {
    if (!pendingCommand) return
    const { nonce, text, answer } = pendingCommand
    let isLatest = true
    const runPending = async () => {
      const { started, error = 'The shell could not start.' } = await window.terminalApi!.start({})
      if (!isLatest) return
      // One that could not run now must not run later, when nobody expects it.
      consumeTerminalCommand(nonce)
      answer(started ? await run(text, useBottomPanelStore.getState().takesFocus) : error)
    }
    runPending().catch((error) => answer(errorText(error)))
    return () => {
      isLatest = false
    }
  }, [pendingCommand, consumeTerminalCommand, run])

  return (
    <div className="kr-terminal">
      <div ref={frame} data-control-keys />
      <SnippetList onRun={(command) => void run(command, true)} />
      {menu && <TerminalMenu {...menu} close={() => setMenu(undefined)} />}
    </div>
  )
}

/** What a screen reader says of the place where one types: also which keys lead out of it. */
function useNames(frame: RefObject<HTMLElement | null>) {
  const { t } = useTranslation()
  const keys = useShortcutKeys('view.togglePanel')
  useEffect(() => {
    const input = frame.current!.querySelector('textarea')!
    input.ariaLabel = t('panels.terminal')
    input.ariaDescription = keys && t('panels.terminalLeave', { keys })
  }, [frame, t, keys])
}

const focusTerminal = (frame: HTMLElement | null) => frame?.querySelector('textarea')?.focus()

/** Whoever opens the terminal types into it, and goes on where they were once it closes. */
function useTerminalFocus(frame: RefObject<HTMLElement | null>) {
  const isVisible = useKeepAliveVisible()
  useEffect(() => {
    const { activeElement: before } = document
    // It was open when the application started, or arrow keys are on their way along the tabs.
    if (
      !isVisible ||
      !useBottomPanelStore.getState().takesFocus ||
      !navigator.userActivation.hasBeenActive ||
      before?.matches('[role="tab"]:focus-visible')
    )
      return
    focusTerminal(frame.current)
    return () => {
      const { activeElement: now } = document
      if (before instanceof HTMLElement && (now === document.body || !now?.checkVisibility())) before.focus()
    }
  }, [isVisible, frame])
}

function startAnew(hasEnded: RefObject<boolean>) {
  hasEnded.current = false
  return window.terminalApi!.restart({})
}
