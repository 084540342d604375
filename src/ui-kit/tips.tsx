import { useEffect, useState } from 'react'
import { tipTextOf, watchHoveredTitle } from './hovered-title'
import './tips.css'

interface Tip {
  text: string
  by: 'keyboard' | 'pointer'
  place: DOMRect
  /** The place is that of a whole view. */
  isView?: boolean
}

/**
 * Tells the `title` of a control, in one look for whoever points at it and for whoever comes by keyboard; to the latter
 * also what `data-keyboard-hint` says of the view around the focus.
 */
export function Tips() {
  const [tip, setTip] = useState<Tip>()
  useEffect(() => {
    const show = ({ target }: FocusEvent) => setTip(target instanceof HTMLElement ? tipOf(target) : undefined)
    const hide = () => setTip(undefined)
    const hiding = ['focusout', 'keydown', 'pointerdown', 'wheel'] as const
    document.addEventListener('focusin', show)
    for (const event of hiding) document.addEventListener(event, hide, { capture: true, passive: true })
    const unwatch = watchHoveredTitle((owner, text) => {
      const place = owner.getBoundingClientRect()
      setTip(isReadable(owner, text) ? undefined : { text, by: 'pointer', place })
    }, hide)
    return () => {
      unwatch()
      document.removeEventListener('focusin', show)
      for (const event of hiding) document.removeEventListener(event, hide, { capture: true })
    }
  }, [])
  if (!tip) return null
  return (
    <div
      ref={(element) => void (element && putBeside(element, tip))}
      className="kr-tip"
      data-by={tip.by}
      aria-hidden
    >
      {tip.text}
    </div>
  )
}

function tipOf(focused: HTMLElement): Tip | undefined {
  if (document.documentElement.dataset.focusNavigation !== 'keyboard') return undefined
  const view = focused.closest<HTMLElement>('[data-keyboard-hint]')
  const text = view?.dataset.keyboardHint ?? tipTextOf(focused)
  if (!text || isReadable(focused, text)) return undefined
  if (view) focused.ariaDescription = text
  return { text, by: 'keyboard', place: (view ?? focused).getBoundingClientRect(), isView: view !== null }
}

/** Nobody needs to read twice what stands there, unless it is cut off. */
function isReadable(owner: HTMLElement, text: string): boolean {
  if (owner.textContent.trim() !== text) return false
  return ![owner, ...owner.querySelectorAll('*')].some((part) => part.scrollWidth > part.clientWidth)
}

/** Below a control where there is room, else above; at the end of a view. */
function putBeside(tip: HTMLElement, { place, isView }: Tip): void {
  const gap = 6
  const below = place.bottom + gap
  const above = (isView ? place.bottom : place.top) - tip.offsetHeight - gap
  const start = place.left + (place.width - tip.offsetWidth) / 2
  const last = innerWidth - tip.offsetWidth - gap
  tip.style.top = `${isView || below + tip.offsetHeight > innerHeight ? above : below}px`
  tip.style.left = `${Math.max(gap, Math.min(start, last))}px`
}
