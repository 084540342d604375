import type { ZoomStep } from './services/desktop'

/** What a key asks for that is pressed together with Ctrl, or with Command on a Mac. */
export function zoomOf({ key, code, shiftKey }: KeyboardEvent): ZoomStep | undefined {
  if (key === '+' || key === '=') return 1
  if (key === '-' || (key === '_' && shiftKey)) return -1
  // French keyboards have the digits above their letters.
  if (key === '0' || (code === 'Digit0' && !shiftKey)) return 0
  return undefined
}

/** Fingers on a touchpad turn it by small amounts. */
const stepOfWheel = 50

export function zoomByWheel(zoom: (step: ZoomStep) => void): void {
  let turned = 0
  const onWheel = (event: WheelEvent) => {
    // What a diagram has taken moves the diagram.
    if (!event.ctrlKey || event.defaultPrevented) return
    event.preventDefault()
    if (turned * event.deltaY < 0) turned = 0
    turned += event.deltaY
    if (Math.abs(turned) < stepOfWheel) return
    zoom(turned < 0 ? 1 : -1)
    turned = 0
  }
  window.addEventListener('wheel', onWheel, { passive: false })
}
