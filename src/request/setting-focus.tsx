import { createContext, type ReactNode, useMemo, useState } from 'react'
import type { SettingHint } from './model/request-error'

export interface SettingFocus {
  /** Each time it is asked for it is another object. */
  target: { field: SettingHint } | null
  open: (field: SettingHint) => void
}

/** Lets a failed request lead to the setting that is to blame. */
export const SettingFocusContext = createContext<SettingFocus>({ target: null, open: () => {} })

export function SettingFocusProvider({ children }: { children: ReactNode }) {
  const [target, setTarget] = useState<SettingFocus['target']>(null)
  const focus = useMemo(() => ({ target, open: (field: SettingHint) => setTarget({ field }) }), [target])
  return <SettingFocusContext value={focus}>{children}</SettingFocusContext>
}
