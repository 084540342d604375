import { Menu, useMenuContext } from '@ark-ui/react/menu'
import { type ComponentProps, type KeyboardEvent, useCallback } from 'react'
import { classNames } from './class-names'
import './menu-surface.css'

/*
 * By itself a menu takes the keyboard, and marks its first entry, in the frame after it opened. On a busy page quick
 * keys come earlier: they were lost, or what they had chosen was.
 */

const opening = ['Enter', ' ', 'ArrowDown']

export function MenuTrigger(props: ComponentProps<typeof Menu.Trigger>) {
  const menu = useMenuContext()
  function openAtOnce(event: KeyboardEvent) {
    if (menu.open || !opening.includes(event.key)) return
    event.preventDefault()
    menu.setOpen(true)
  }
  return <Menu.Trigger {...props} onKeyDownCapture={openAtOnce} />
}

/** The panel of a menu. */
export function MenuSurface({ className, ...props }: ComponentProps<typeof Menu.Content>) {
  const { setHighlightedValue } = useMenuContext()
  const takeKeyboard = useCallback((panel: HTMLElement | null) => {
    if (!panel) return
    const { activeElement } = document
    panel.focus({ preventScroll: true })
    if (activeElement?.getAttribute('data-controls') !== panel.id || !panel.matches(':focus-visible')) return
    const first = panel.querySelector<HTMLElement>('[data-value]:not([data-disabled])')
    if (first) setHighlightedValue(first.dataset.value!)
  }, [])
  return <Menu.Content {...props} ref={takeKeyboard} className={classNames('kr-menu-surface', className)} />
}
