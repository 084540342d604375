/*
 * A list box in which moving the focus by key also chooses the item. Only one option can be
 * reached with Tab: the current one, or the first where there is none.
 */
import type { KeyboardEvent } from 'react'
import { placeAfter } from '../../ui-kit/focus-by-key'

interface ItemListProps {
  label: string
  items: readonly string[]
  current: string | undefined
  onChoose: (item: string) => void
}

/** Media types or status codes: whichever has the focus is the one that is edited. */
export function ItemList({ label, items, current, onChoose }: ItemListProps) {
  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    const place = placeAfter(event, items.indexOf(current ?? ''), items.length)
    // A key that leads nowhere gives index -1 and so `undefined`, and keeps its usual effect. The
    // place also picks the button to focus, so the buttons must stay the only children, in the
    // order of the items.
    const next = items[place ?? -1]
    if (next === undefined) return
    event.preventDefault()
    onChoose(next)
    ;(event.currentTarget.children[place!] as HTMLElement).focus()
  }
  return (
    <div role="listbox" className="kr-scan-item-list" aria-label={label} onKeyDown={onKeyDown}>
      {items.map((item, index) => (
        <button
          key={item}
          type="button"
          role="option"
          aria-selected={item === current}
          tabIndex={item === current || (!current && index === 0) ? 0 : -1}
          onClick={() => onChoose(item)}
        >
          {item}
        </button>
      ))}
    </div>
  )
}
