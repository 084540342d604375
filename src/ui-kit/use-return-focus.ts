import { useCallback, useEffect, useState } from 'react'

/**
 * For a layer that is mounted while open: brings a focus that vanishes with it back to where it came from.
 * The returned function does so at once, for a layer whose closing leads to the next one.
 */
export function useReturnFocus(): () => void {
  const [before] = useState(() => document.activeElement)
  const returnFocus = useCallback(() => {
    if (before instanceof HTMLElement) before.focus({ preventScroll: true })
  }, [before])
  useEffect(
    () => () => {
      if (document.activeElement === document.body) returnFocus()
    },
    [returnFocus],
  )
  return returnFocus
}
