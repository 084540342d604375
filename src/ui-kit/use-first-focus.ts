import { usePresenceContext } from '@ark-ui/react/presence'
import { type RefObject, useEffect, useEffectEvent, useInsertionEffect, useLayoutEffect, useRef } from 'react'
import { lastingOpener, noteOpener } from './lasting-opener'

type Find = () => HTMLElement | null

const controls = 'a[href], button, input, select, textarea, summary, [tabindex], [contenteditable="true"]'
const openDialogs = ':is([role="dialog"], [role="alertdialog"])[data-state="open"]'

/**
 * Where the focus goes as a dialog or popover opens and closes. By itself it would arrive a frame later, and what a
 * quick user pressed meanwhile would go to the page behind.
 */
export interface FirstFocus {
  layer: RefObject<HTMLDivElement | null>
  opener: RefObject<Element | null>
  initial?: Find
  /** For the root, which still looks after it later: leaves it where the user is by then. */
  initialFocusEl: Find
  finalFocusEl: Find
}

export function useFirstFocus(open: boolean, initial?: Find, final?: Find): FirstFocus {
  const layer = useRef<HTMLDivElement>(null)
  const opener = useRef<Element>(null)
  // Before a field asks for the focus as it appears.
  useInsertionEffect(() => {
    if (open) opener.current = document.activeElement
  }, [open])
  return {
    layer,
    opener,
    initial,
    initialFocusEl: () => {
      const focused = document.activeElement as HTMLElement | null
      return layer.current?.contains(focused) ? focused : (initial?.() ?? null)
    },
    finalFocusEl: () => final?.() ?? lastingOpener(opener.current),
  }
}

/** For the panel itself, which knows when it is there. */
export function useEnterLayer(open: boolean, { layer, opener, initial, finalFocusEl }: FirstFocus) {
  const { present } = usePresenceContext()
  const isOpen = open && present
  const enter = useEffectEvent(() => {
    const panel = layer.current!
    noteOpener(panel, opener.current)
    const first = initial?.() ?? [...panel.querySelectorAll<HTMLElement>(controls)].find(takesFocus) ?? panel
    const isStranger = [...document.querySelectorAll(openDialogs)].some((other) => !other.contains(panel))
    // The others learn a frame later that this one is above them, and would fetch the focus back, or close.
    if (isStranger) window.addEventListener('focusin', hush, true)
    first.focus({ preventScroll: true })
    window.removeEventListener('focusin', hush, true)
    if (first instanceof HTMLInputElement) first.select()
  })
  // The root brings the focus back, too, but not from a layer that closes in the frame in which it opened.
  const leave = useEffectEvent(() => finalFocusEl()?.focus({ preventScroll: true }))
  useLayoutEffect(() => {
    if (isOpen) enter()
    else if (layer.current?.contains(document.activeElement)) leave()
  }, [isOpen, layer])
  const vanish = useEffectEvent(() => {
    if (isOpen && document.activeElement === document.body) leave()
  })
  useEffect(() => () => vanish(), [])
}

/** The way out is no place to begin: what a dialog holds may still be on its way. */
const takesFocus = (control: HTMLElement) =>
  control.tabIndex >= 0 &&
  control.dataset.part !== 'close-trigger' &&
  !control.matches(':disabled') &&
  control.checkVisibility({ visibilityProperty: true })

const hush = (event: Event) => event.stopImmediatePropagation()
