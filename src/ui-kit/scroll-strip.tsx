import { type ComponentProps, type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { classNames } from './class-names'
import { focusByKey } from './focus-by-key'
import { IconButton } from './icon-button'
import { ChevronLeft, ChevronRight } from './icons'
import { readingDirection } from './reading-direction'
import './scroll-strip.css'

export interface ScrollStripProps extends Omit<ComponentProps<'div'>, 'role'> {
  role: 'tablist' | 'group'
  /** Of the whole. */
  label: string
  /** Whoever is chosen comes into view when this changes. */
  activeKey: string
  /** Buttons; the chosen one is selected or pressed. */
  children: ReactNode
}

const chosen = '[aria-selected="true"], [aria-pressed="true"]'

function showChosen(track: HTMLElement) {
  // All of it, with the buttons that stand beside its own.
  const shown = [...track.children].find((child) => child.matches(chosen) || child.querySelector(chosen))
  shown?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
}

/** Buttons in one line that scrolls where they don't fit. Arrow keys go from one to the next. */
export function ScrollStrip({ role, label, activeKey, className, children, ...rest }: ScrollStripProps) {
  const { t } = useTranslation()
  const track = useRef<HTMLDivElement>(null)
  const [{ isLong, before, after }, setState] = useState({ isLong: false, before: false, after: false })

  useEffect(() => {
    const element = track.current!
    const measure = () => {
      const { scrollWidth, clientWidth, parentElement } = element
      const place = Math.abs(element.scrollLeft)
      const next = {
        // The arrows themselves take room that the buttons may need.
        isLong: scrollWidth > parentElement!.clientWidth + 1,
        before: place > 1,
        after: place + clientWidth < scrollWidth - 1,
      }
      setState((now) =>
        now.isLong === next.isLong && now.before === next.before && now.after === next.after ? now : next,
      )
    }
    measure()
    const sizes = new ResizeObserver((entries) => {
      measure()
      // The window became narrower, or the arrows took their room.
      if (entries.some(({ target }) => target === element)) showChosen(element)
    })
    sizes.observe(element)
    for (const child of element.children) sizes.observe(child)
    element.addEventListener('scroll', measure, { passive: true })
    return () => {
      sizes.disconnect()
      element.removeEventListener('scroll', measure)
    }
  }, [])
  useEffect(() => showChosen(track.current!), [activeKey])

  const scroll = (direction: 1 | -1) => () => {
    const element = track.current!
    element.scrollBy({
      left: readingDirection(element) * direction * element.clientWidth * 0.7,
      behavior: 'smooth',
    })
  }
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    if (role === 'tablist') focusByKey(event, '[role="tab"]')?.click()
    else focusByKey(event, '[aria-pressed]:enabled')
  }

  const arrow = (name: 'scrollLeft' | 'scrollRight', canScroll: boolean, direction: 1 | -1) =>
    isLong && (
      <IconButton
        className="kr-directional"
        icon={direction < 0 ? <ChevronLeft /> : <ChevronRight />}
        label={t(`carouselTab.${name}`)}
        disabled={!canScroll}
        // Keys need no arrows: what has the focus scrolls into view.
        tabIndex={-1}
        onClick={scroll(direction)}
      />
    )
  return (
    <div {...rest} className={classNames('kr-scroll-strip', className)}>
      {arrow('scrollLeft', before, -1)}
      <div ref={track} {...{ role, 'aria-label': label, onKeyDown }}>
        {children}
      </div>
      {arrow('scrollRight', after, 1)}
    </div>
  )
}
