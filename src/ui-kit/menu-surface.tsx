import { Menu, useMenuContext } from '@ark-ui/react/menu'
import type { ComponentProps, FocusEvent, KeyboardEvent } from 'react'
import { classNames } from './class-names'
import { findTyped, useTypedText } from './type-ahead'
import { useLayerFocus } from './use-layer-focus'
import './menu-surface.css'

const opening = ['Enter', ' ', 'ArrowDown']

/** By itself it marks the first entry a frame after the menu opened, over what quick keys have chosen by then. */
export function MenuTrigger(props: ComponentProps<typeof Menu.Trigger>) {
  const menu = useMenuContext()
  function openAtOnce(event: KeyboardEvent) {
    if (event.defaultPrevented || menu.open || !opening.includes(event.key)) return
    event.preventDefault()
    menu.setOpen(true)
  }
  return <Menu.Trigger {...props} onKeyDownCapture={openAtOnce} />
}

const entriesOf = (panel: HTMLElement) => [
  ...panel.querySelectorAll<HTMLElement>('[data-value]:not([data-disabled])'),
]

/** The panel of a menu. Its entries are found by the beginnings of their names. */
export function MenuSurface({ className, ...props }: ComponentProps<typeof Menu.Content>) {
  const { open, highlightedValue, setHighlightedValue } = useMenuContext()
  const mark = (entry?: HTMLElement) => entry && setHighlightedValue(entry.dataset.value!)
  const typedText = useTypedText()
  const surface = useLayerFocus(open, (panel, opener) => {
    const isByKey = opener?.getAttribute('data-controls') === panel.id && panel.matches(':focus-visible')
    if (isByKey) mark(entriesOf(panel)[0])
  })

  function findEntry(event: KeyboardEvent) {
    const panel = surface.current!
    // A submenu stands elsewhere, but its keys pass here as well.
    const text = event.target === panel && typedText(event)
    if (!text) return
    event.preventDefault()
    const entries = entriesOf(panel)
    const current = entries.findIndex(({ dataset }) => dataset.value === highlightedValue)
    mark(entries[findTyped(text, entries, (entry) => entry.textContent, current) ?? -1])
  }

  /** By itself a menu fetches the focus a frame after it opened, also from a submenu where quick keys are by then. */
  function leaveToSubmenu({ target, relatedTarget }: FocusEvent) {
    const panel = surface.current!
    if (target !== panel || !(relatedTarget instanceof HTMLElement)) return
    const opener = `[data-highlighted][aria-expanded="true"][aria-controls="${relatedTarget.id}"]`
    if (panel.querySelector(opener)) relatedTarget.focus({ preventScroll: true })
  }

  return (
    <Menu.Content
      {...props}
      ref={surface}
      className={classNames('kr-menu-surface', className)}
      onKeyDownCapture={findEntry}
      onFocus={leaveToSubmenu}
    />
  )
}
