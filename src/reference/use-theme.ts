/*
 * Keeps the reader's light or dark choice in state and storage; a host's theme overrides it in the
 * result without replacing it.
 */
import { useEffect, useState } from 'react'
import { forgivingStorage } from '../ui-kit/forgiving-storage'

export type ViewerTheme = 'light' | 'dark'

const storageKey = 'kre-oas-theme'

/** The host's theme where it imposes one, else the reader's own choice. */
export function useTheme(initial: ViewerTheme, controlled: ViewerTheme | undefined) {
  const [chosen, setChosen] = useState<ViewerTheme>(() => {
    const stored = forgivingStorage.getItem(storageKey)
    return stored === 'light' || stored === 'dark' ? stored : initial
  })
  // Also runs after the first render, so the initial theme is stored before the reader chooses
  // anything.
  useEffect(() => forgivingStorage.setItem(storageKey, chosen), [chosen])
  const theme = controlled ?? chosen
  return { theme, setTheme: setChosen }
}
