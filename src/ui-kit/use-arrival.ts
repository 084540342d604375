import { type RefObject, useEffect, useRef } from 'react'

/**
 * For the main part of a page, which needs a `tabIndex`: the keyboard goes on there when what had it went with the page
 * before, such as the button that led here.
 *
 * @param place where it is, for one that stays while others come and go within it
 */
export function useArrival(place?: string): RefObject<HTMLElement | null> {
  const stage = useRef<HTMLElement>(null)
  useEffect(() => {
    // The first page begins as every page does.
    if (!navigator.userActivation?.hasBeenActive) return
    const { activeElement, body } = document
    // The browser takes the focus from what is hidden only once it draws.
    if (activeElement === body || !activeElement?.checkVisibility()) stage.current!.focus()
  }, [place])
  return stage
}
