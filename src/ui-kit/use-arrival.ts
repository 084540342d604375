import { type RefObject, useEffect, useRef } from 'react'

/**
 * For the main part of a page, which needs a `tabIndex`: the keyboard goes on there when what had it went with the page
 * before, such as the button that led here.
 */
export function useArrival(): RefObject<HTMLElement | null> {
  const stage = useRef<HTMLElement>(null)
  useEffect(() => {
    // The first page begins as every page does.
    if (navigator.userActivation?.hasBeenActive && document.activeElement === document.body)
      stage.current!.focus()
  }, [])
  return stage
}
