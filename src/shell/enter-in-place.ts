/** Sooner, nobody has seen what the last press did. */
const glanceMs = 400

/** Also while it still fades. */
const hasClosed = (dialog: HTMLElement | null | undefined): boolean =>
  dialog?.isConnected === false || dialog?.dataset.state === 'closed'

/**
 * Enter closes a dialog. Held, or pressed again in a hurry, it is not meant for the button behind, which would open it
 * once more.
 */
export function keepEnterInPlace() {
  let pressedAt: Element | undefined
  let last = 0
  const stay = (event: KeyboardEvent) => {
    const isHurried = event.timeStamp - last < glanceMs
    last = event.key === 'Enter' ? event.timeStamp : 0
    if (event.key !== 'Enter') return
    const isSame = event.repeat || (isHurried && hasClosed(pressedAt?.closest('[role$="dialog"]')))
    if (!isSame) pressedAt = event.target as Element
    else if (event.target !== pressedAt) event.preventDefault()
  }
  window.addEventListener('keydown', stay, { capture: true })
}
