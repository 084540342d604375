import { type Ref, type RefObject, useImperativeHandle, useLayoutEffect, useRef } from 'react'

/**
 * Browsers take the focus from a control that is switched off, for instance while it does its work, and its menu can't
 * return it. It gets it back afterwards, unless the user has gone elsewhere.
 */
export function useKeptFocus<Control extends HTMLElement>(
  isOff: boolean,
  ref?: Ref<Control>,
): RefObject<Control | null> {
  const control = useRef<Control>(null)
  const hadFocus = useRef(false)
  useImperativeHandle(ref, () => control.current!, [])
  useLayoutEffect(() => {
    const { activeElement, body } = document
    const menu = document.getElementById(control.current!.getAttribute('aria-controls') ?? '')
    if (isOff) hadFocus.current = activeElement === control.current || Boolean(menu?.contains(activeElement))
    else if (hadFocus.current && activeElement === body) control.current!.focus({ preventScroll: true })
  }, [isOff])
  return control
}
