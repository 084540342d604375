import type { KeyboardEvent } from 'react'
import { readingKey } from './reading-direction'

/** Where a key leads from place `at` (-1: nowhere) among `count` controls. */
export function placeAfter(event: KeyboardEvent<HTMLElement>, at: number, count: number): number | undefined {
  switch (readingKey(event)) {
    case 'ArrowRight':
    case 'ArrowDown':
      return (at + 1) % count
    case 'ArrowLeft':
    case 'ArrowUp':
      return (at - 1 + count) % count
    case 'Home':
      return 0
    case 'End':
      return count - 1
  }
}

/** Goes with a key from one of the buttons of a list to another, and answers that one. */
export function focusByKey(event: KeyboardEvent<HTMLElement>, selector: string): HTMLElement | undefined {
  const buttons = [...event.currentTarget.querySelectorAll<HTMLElement>(selector)]
  const at = buttons.indexOf(event.target as HTMLElement)
  const next = at < 0 ? undefined : buttons[placeAfter(event, at, buttons.length) ?? -1]
  if (!next) return undefined
  event.preventDefault()
  next.focus({ preventScroll: true })
  next.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  return next
}
