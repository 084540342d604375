import { Activity, createContext, memo, type ReactNode, useContext, useRef, useState } from 'react'

const Visibility = createContext(true)

/** Whether all `KeepAlive` containers around the caller are visible. */
export const useKeepAliveVisible = (): boolean => useContext(Visibility)

export interface KeepAliveProps {
  visible: boolean
  /** Stops the view's effects while hidden, instead of only its rendering. */
  suspendEffects?: boolean
  children: ReactNode
}

/** Keeps a view that was shown once mounted, with its state and scroll positions, and freezes it while hidden. */
export function KeepAlive({ visible, suspendEffects = false, children }: KeepAliveProps) {
  const shown = useKeepAliveVisible() && visible
  const [everShown, setEverShown] = useState(shown)
  if (shown && !everShown) setEverShown(true)

  if (suspendEffects) return <Activity mode={shown ? 'visible' : 'hidden'}>{children}</Activity>
  return (
    <Visibility value={shown}>
      <div style={{ display: shown ? 'contents' : 'none' }}>
        {everShown && <Frozen shown={shown}>{children}</Frozen>}
      </div>
    </Visibility>
  )
}

const Frozen = memo(
  ({ children }: { shown: boolean; children: ReactNode }) => children,
  (before, after) => !after.shown || (before.shown && before.children === after.children),
)

type Select<State> = <Value>(selector: (state: State) => Value) => Value

/**
 * Makes of a store's hook one that holds its value while the view around the caller is hidden, so that changes of
 * the store don't redraw what nobody sees.
 */
export function createFrozenSelector<State>(useStore: Select<State>): Select<State> {
  return function useFrozenSelector<Value>(selector: (state: State) => Value) {
    const visible = useKeepAliveVisible()
    const last = useRef<{ value: Value }>(null)
    return useStore((state) => {
      if (visible || !last.current) last.current = { value: selector(state) }
      return last.current.value
    })
  }
}
