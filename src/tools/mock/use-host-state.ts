import { useCallback, useEffect, useRef, useState } from 'react'
import { singleFlight } from '../single-flight'

/**
 * What the host knows about its mocks, asked again whenever it reports a change and when the window gets the focus.
 *
 * @param ask a function that stays the same while the question does; nothing where there is none
 */
export function useHostState<Value>(ask: (() => Promise<Value | undefined>) | undefined, initial: Value) {
  const [state, setState] = useState({ ask, value: initial })
  const reload = useRef<() => Promise<void>>(undefined)
  useEffect(() => {
    if (!ask) return
    let isOver = false
    const load = singleFlight(async () => {
      const value = await ask()
      if (isOver || value === undefined) return
      // An equal answer keeps the old objects, and with them what is drawn.
      setState((last) =>
        last.ask === ask && JSON.stringify(last.value) === JSON.stringify(value) ? last : { ask, value },
      )
    })
    reload.current = load
    void load()
    const unsubscribe = window.mockApi?.onChanged(() => void load())
    window.addEventListener('focus', load)
    return () => {
      isOver = true
      unsubscribe?.()
      window.removeEventListener('focus', load)
    }
  }, [ask])
  const reloadNow = useCallback(async () => reload.current?.(), [])
  return [state.ask === ask ? state.value : initial, reloadNow] as const
}
