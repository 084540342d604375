import { type ReactNode, useEffect } from 'react'
import { dispatchShortcut } from './use-shortcut'

/** Sees every key press before any element does, so shortcuts work in text fields and in the editor too. */
export function ShortcutProvider({ children }: { children: ReactNode }) {
  useEffect(() => {
    window.addEventListener('keydown', dispatchShortcut, { capture: true })
    return () => window.removeEventListener('keydown', dispatchShortcut, { capture: true })
  }, [])
  return children
}
