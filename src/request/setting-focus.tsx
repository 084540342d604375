import { createContext, type ReactNode, useMemo, useState } from 'react'
import type { SettingHint } from './model/request-error'

/** A setting of the request, its sign-in, its scripts, or the first value that is missing or wrong. */
export type SettingPlace = SettingHint | 'certificates' | 'auth' | 'scripts' | 'value'

export interface SettingFocus {
  /** Each time it is asked for it is another object. */
  target: { field: SettingPlace } | null
  open: (field: SettingPlace) => void
}

/** Lets a failed request lead to the setting that is to blame. */
export const SettingFocusContext = createContext<SettingFocus>({ target: null, open: () => {} })

export function SettingFocusProvider({ children }: { children: ReactNode }) {
  const [target, setTarget] = useState<SettingFocus['target']>(null)
  const focus = useMemo(() => ({ target, open: (field: SettingPlace) => setTarget({ field }) }), [target])
  return <SettingFocusContext value={focus}>{children}</SettingFocusContext>
}
