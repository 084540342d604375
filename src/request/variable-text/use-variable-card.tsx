/*
 * Watches the pointer over elements marked as references and, once it has rested on one, shows a
 * popover card beside it. The caller spreads the handlers on an element around both the references
 * and the card, so moves over either arrive in the same place. Each move only states what is
 * wanted; a single timer turns that into what is shown, and hiding cancels both at once.
 */
import { type PointerEvent, useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { EditorVariable } from '../model/editor-variables'
import { findReferences } from '../model/variable-references'
import './variable-card.css'

const showAfter = 260
const hideAfter = 50

/** Explains the reference that the pointer rests on. */
export function useVariableCard(variables: readonly EditorVariable[], disabled: boolean) {
  const [shown, setShown] = useState<HTMLElement>()
  // What the timer will show or has shown. It is a ref because moves compare against it between
  // renders.
  const wanted = useRef<HTMLElement>(undefined)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])

  function want(reference: HTMLElement | undefined, delay: number) {
    // Moves within one reference must not restart the timer, or the card would wait until the
    // pointer stood quite still.
    if (reference === wanted.current) return
    wanted.current = reference
    clearTimeout(timer.current)
    // The element may have left the page during the delay; then nothing is shown.
    timer.current = setTimeout(() => setShown(reference?.isConnected ? reference : undefined), delay)
  }
  // Keeps its identity, because the card's layout effect depends on it and would otherwise run
  // again on each render.
  const hide = useCallback(() => {
    wanted.current = undefined
    clearTimeout(timer.current)
    setShown(undefined)
  }, [])

  const handlers = {
    onPointerMove({ target, pointerType }: PointerEvent) {
      if (disabled || pointerType === 'touch') return
      const element = target as Element
      // Over the card itself: it stays, so that its value can be selected and copied.
      const reference = element.closest('.kr-variable-card')
        ? shown
        : (element.closest<HTMLElement>('[data-variable-name]') ?? undefined)
      want(reference, reference ? showAfter : hideAfter)
    },
    onPointerLeave: () => want(undefined, hideAfter),
  }
  const element = shown && !disabled && (
    <VariableCard reference={shown} variables={variables} onLeave={hide} />
  )
  return { handlers, hide, element }
}

interface VariableCardProps {
  reference: HTMLElement
  variables: readonly EditorVariable[]
  /** The reference is gone. */
  onLeave: () => void
}

function VariableCard({ reference, variables, onLeave }: VariableCardProps) {
  const { t } = useTranslation()
  const card = useRef<HTMLDivElement>(null)
  const name = reference.dataset.variableName!
  // The element carries only name and kind, so its text is looked up again among the present
  // variables to get the value.
  const variable = findReferences(reference.textContent, variables)[0]?.variable

  useLayoutEffect(() => {
    const element = card.current!
    const put = () =>
      reference.isConnected ? putBeside(element, reference.getBoundingClientRect()) : onLeave()
    if (!element.matches(':popover-open')) element.showPopover()
    put()
    const watch = new AbortController()
    // Scroll events of inner containers don't bubble; capturing lets the window hear them, so the
    // card follows its reference.
    const how = { capture: true, passive: true, signal: watch.signal }
    window.addEventListener('scroll', put, how)
    window.addEventListener('resize', put, how)
    return () => watch.abort()
  }, [reference, onLeave])

  return (
    <div ref={card} popover="manual" className="kr-variable-card" role="tooltip">
      <b>{name}</b>
      <span>{variable?.type ?? t('request.variable.undefined')}</span>
      {variable?.value !== undefined && <code>{variable.secret ? '••••••••' : variable.value}</code>}
      {!variable && <p>{t('request.variable.undefinedHint')}</p>}
    </div>
  )
}

const margin = 12
const gap = 4

/** Centred below what it explains, or above where there is no room below. */
function putBeside(card: HTMLElement, { left, width, top, bottom }: DOMRect) {
  const { offsetWidth, offsetHeight } = card
  const below = bottom + gap
  const above = top - gap - offsetHeight
  // In a window 600 high, a card of 100 under a reference from 540 to 560 would need 564 + 100 +
  // 12 = 676, so it goes above, to 540 - 4 - 100 = 436. If neither side has room, it is held
  // within the margins.
  const fitsBelow = below + offsetHeight + margin <= innerHeight
  const highest = innerHeight - margin - offsetHeight
  card.style.left = `${Math.max(margin, Math.min(left + width / 2 - offsetWidth / 2, innerWidth - margin - offsetWidth))}px`
  card.style.top = `${!fitsBelow && above >= margin ? above : Math.max(margin, Math.min(below, highest))}px`
}
