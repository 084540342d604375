import { flushSync } from 'react-dom'

/** Makes a change that moves the focused element or takes it away, and focuses what `next` finds then. */
export function changeAndFocus(change: () => void, next: () => HTMLElement | null | undefined): void {
  flushSync(change)
  next()?.focus()
}
