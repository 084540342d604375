import { type ReactNode, useEffect } from 'react'
import { dispatchShortcut, stayBehindDialog } from './use-shortcut'

/** Sees every key press before any element does, so shortcuts work in text fields and in the editor too. */
export function ShortcutProvider({ children }: { children: ReactNode }) {
  useEffect(() => {
    window.addEventListener('keydown', dispatchShortcut, { capture: true })
    window.navigation?.addEventListener('navigate', stayBehindDialog)
    return () => {
      window.removeEventListener('keydown', dispatchShortcut, { capture: true })
      window.navigation?.removeEventListener('navigate', stayBehindDialog)
    }
  }, [])
  return children
}
