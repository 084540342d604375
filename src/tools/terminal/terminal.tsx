import { useEffect, useRef } from 'react'
import { useBottomPanelStore } from '../../platform/panels/bottom-panel-store'
import { openEmulator } from './open-emulator'
import { runCommand } from './run-command'
import { SnippetList } from './snippet-list'
import './terminal.css'

/** The user's shell, beside the commands that they keep at hand. */
export function Terminal() {
  const frame = useRef<HTMLDivElement>(null)
  const hasEnded = useRef(false)
  const { isCollapsed, setCollapsed, pendingCommand, consumeTerminalCommand } = useBottomPanelStore()

  useEffect(
    () =>
      openEmulator(frame.current!, () => {
        hasEnded.current = true
        setCollapsed(true)
      }),
    [setCollapsed],
  )
  useEffect(() => {
    if (isCollapsed || !hasEnded.current) return
    hasEnded.current = false
    window.terminalApi!.restart({}).catch(() => {})
  }, [isCollapsed])
  useEffect(() => {
    if (!pendingCommand) return
    const { nonce, text } = pendingCommand
    let isLatest = true
    const run = async () => {
      const { started } = await window.terminalApi!.start({})
      if (!started || !isLatest) return
      consumeTerminalCommand(nonce)
      await runCommand(text)
    }
    // The terminal itself says why it does not start.
    run().catch(() => {})
    return () => {
      isLatest = false
    }
  }, [pendingCommand, consumeTerminalCommand])

  return (
    <div className="kr-terminal">
      <div ref={frame} data-control-keys />
      <SnippetList />
    </div>
  )
}
