import { Popover } from '@ark-ui/react/popover'
import {
  createContext,
  type FocusEvent,
  type KeyboardEvent,
  type PointerEvent,
  type ReactNode,
  use,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { createPortal } from 'react-dom'
import './hover-card.css'

const openAfterMs = 350
const closeAfterMs = 200

interface Card {
  anchor: HTMLElement
  label: string
  content: () => ReactNode
}

interface HoverCards {
  show(card: Card, delayMs?: number): void
  hide(delayMs?: number): void
  /** What the open card stands beside. */
  anchor(): HTMLElement | undefined
}

const HoverCardContext = createContext<HoverCards | undefined>(undefined)

/** One card for all names in a long text: each of them stays a light element. */
export function HoverCardArea({ children }: { children: ReactNode }) {
  const [card, setCard] = useState<Card>()
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const open = useRef<Card>(undefined)
  const cards = useMemo((): HoverCards => {
    const change = (next: Card | undefined, delayMs = 0) => {
      clearTimeout(timer.current)
      const apply = () => {
        open.current = next
        setCard(next)
      }
      if (delayMs > 0) timer.current = setTimeout(apply, delayMs)
      else apply()
    }
    return {
      // Whoever goes from one name to the next has waited already.
      show: (next, delayMs) =>
        change(next, open.current ? Math.min(delayMs ?? 0, closeAfterMs - 50) : delayMs),
      hide: (delayMs) => change(undefined, delayMs),
      anchor: () => open.current?.anchor,
    }
  }, [])
  useEffect(() => () => clearTimeout(timer.current), [])

  return (
    <HoverCardContext value={cards}>
      <div className="kr-hover-area" onScrollCapture={() => cards.hide()}>
        {children}
      </div>
      {card && (
        <Popover.Root
          open
          autoFocus={false}
          restoreFocus={false}
          // Whoever goes on to the next name opens its card with the same step.
          closeOnInteractOutside={false}
          onOpenChange={({ open }) => !open && cards.hide()}
          positioning={{
            placement: 'bottom-start',
            gutter: 4,
            overflowPadding: 16,
            strategy: 'fixed',
            getAnchorRect: () => card.anchor.getBoundingClientRect(),
          }}
        >
          {createPortal(
            <Popover.Positioner>
              <Popover.Content
                key={card.label}
                className="kr-hover-card"
                aria-label={card.label}
                onPointerEnter={() => cards.show(card)}
                onPointerLeave={() => cards.hide(closeAfterMs)}
                onBlur={({ relatedTarget, currentTarget }: FocusEvent) => {
                  if (!currentTarget.contains(relatedTarget)) cards.hide(closeAfterMs)
                }}
                onKeyDown={({ key }: KeyboardEvent) => {
                  if (key === 'Escape') card.anchor.focus({ preventScroll: true })
                }}
              >
                {card.content()}
              </Popover.Content>
            </Popover.Positioner>,
            document.body,
          )}
        </Popover.Root>
      )}
    </HoverCardContext>
  )
}

/** What an element needs to show a card: to whoever points at it, or comes to it with keys. */
export function useHoverCard(label: string, content: () => ReactNode) {
  const cards = use(HoverCardContext)!
  const cardOf = (anchor: HTMLElement): Card => ({ anchor, label, content })
  return {
    hide: () => cards.hide(),
    handlers: {
      onPointerEnter: ({ currentTarget, pointerType }: PointerEvent<HTMLElement>) => {
        if (pointerType !== 'touch') cards.show(cardOf(currentTarget), openAfterMs)
      },
      onPointerLeave: () => cards.hide(closeAfterMs),
      onFocus: ({ currentTarget }: FocusEvent<HTMLElement>) => {
        if (currentTarget.matches(':focus-visible')) cards.show(cardOf(currentTarget))
      },
      onBlur: () => cards.hide(closeAfterMs),
    },
    toggle: (anchor: HTMLElement) => (cards.anchor() === anchor ? cards.hide() : cards.show(cardOf(anchor))),
    show: (anchor: HTMLElement) => cards.show(cardOf(anchor)),
  }
}
