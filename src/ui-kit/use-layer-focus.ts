import { usePresenceContext } from '@ark-ui/react/presence'
import { type RefObject, useEffectEvent, useLayoutEffect, useRef } from 'react'
import { noteOpener } from './lasting-opener'

/**
 * Moves the focus into a menu or list as it opens, and back as it closes. By themselves they do so a frame later, and
 * what a quick user pressed meanwhile would go to the wrong place.
 */
export function useLayerFocus(
  open: boolean,
  onFocus?: (layer: HTMLElement, opener: Element | null) => void,
): RefObject<HTMLDivElement | null> {
  const { present } = usePresenceContext()
  const isOpen = open && present
  const layer = useRef<HTMLDivElement>(null)
  const opener = useRef<HTMLElement>(null)
  const reportFocus = useEffectEvent(() => onFocus?.(layer.current!, opener.current))
  useLayoutEffect(() => {
    const focused = document.activeElement as HTMLElement | null
    if (isOpen) {
      opener.current = focused
      noteOpener(layer.current!, focused)
      layer.current!.focus({ preventScroll: true })
      reportFocus()
    } else if (layer.current?.contains(focused)) {
      opener.current?.focus({ preventScroll: true })
    }
  }, [isOpen])
  return layer
}
