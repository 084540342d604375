/*
 * Hands a text to copyText and keeps the outcome in state until a timer sets it back to idle.
 */
import { useEffect, useRef, useState } from 'react'
import { copyText } from './copy-text'
import { useIsMounted } from './use-is-mounted'

/** Copies, and tells for a moment how it went. */
export function useCopy(shownFor: number) {
  const [outcome, setOutcome] = useState<'idle' | 'copied' | 'failed'>('idle')
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const isMounted = useIsMounted()
  useEffect(() => () => clearTimeout(timer.current), [])

  const copy = async (text: string) => {
    const copied = await copyText(text)
    if (!isMounted.current) return
    setOutcome(copied ? 'copied' : 'failed')
    // A second copy within shownFor starts the time anew; else the first timer would cut its
    // message short.
    clearTimeout(timer.current)
    timer.current = setTimeout(() => setOutcome('idle'), shownFor)
  }
  return { outcome, copy }
}
