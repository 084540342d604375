import { type RefObject, useEffect, useRef } from 'react'

/** For work that takes its time: whether whoever began it is still on the screen. */
export function useIsMounted(): Readonly<RefObject<boolean>> {
  const isMounted = useRef(true)
  useEffect(() => {
    isMounted.current = true
    return () => {
      isMounted.current = false
    }
  }, [])
  return isMounted
}
