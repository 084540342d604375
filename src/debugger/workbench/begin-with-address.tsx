import { useEffect } from 'react'
import { askedTest } from '../../documents/active-document/current-operation'
import { useKeepAliveVisible } from '../../ui-kit/keep-alive'
import type { DebugSession } from '../session/debug-session'
import type { SessionTarget } from '../session/session-target'
import { isJustMade } from '../tabs/workspace-tabs'

interface BeginWithAddressProps {
  session: DebugSession
  target: SessionTarget
}

/** Stands beside the view of a request: who has just made or asked for it finds the keyboard at its address. */
export function BeginWithAddress({ session, target }: BeginWithAddressProps) {
  const isShown = useKeepAliveVisible()
  useEffect(() => {
    if (!isShown) return
    const isNew = 'scratchId' in target && isJustMade(target.scratchId)
    const asked = 'path' in target ? askedTest(target) : undefined
    if (asked?.inEnvironment) session.sendTo(null)
    // The menu or the page that led here still takes the focus back.
    if (isNew || asked) requestAnimationFrame(() => focusAddress(isNew))
  }, [isShown])
  return null
}

/** What is typed next takes the place of a sample address. */
function focusAddress(isSample: boolean) {
  const fields = [...document.querySelectorAll<HTMLElement>('.kr-request-url [role="textbox"]')]
  const shown = fields.find((field) => field.checkVisibility())
  if (!shown) return
  shown.focus()
  if (isSample) document.execCommand('selectAll')
}
