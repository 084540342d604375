/** Enter that is held closes a dialog, and is not meant for the button behind it, which would open it again. */
export function keepHeldEnterInPlace() {
  let pressedAt: EventTarget | null = null
  const stay = (event: KeyboardEvent) => {
    if (event.key !== 'Enter') return
    if (!event.repeat) pressedAt = event.target
    else if (event.target !== pressedAt) event.preventDefault()
  }
  window.addEventListener('keydown', stay, { capture: true })
}
