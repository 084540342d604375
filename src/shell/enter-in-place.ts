/** Sooner, nobody has seen what the last press did. */
const glanceMs = 400

const dialogs = '[role$="dialog"]'

/** Also while it still fades. */
const hasClosed = (dialog: HTMLElement | null | undefined): boolean =>
  dialog?.isConnected === false || dialog?.dataset.state === 'closed'

/**
 * Enter closes a dialog. Held, or pressed again in a hurry, it is not meant for the button behind that opened the dialog,
 * which would open it once more.
 */
export function keepEnterInPlace() {
  let pressedAt: Element | undefined
  let opener: Element | null = null
  let last = 0
  const stay = (event: KeyboardEvent) => {
    const isHurried = event.timeStamp - last < glanceMs
    last = event.key === 'Enter' ? event.timeStamp : 0
    if (event.key !== 'Enter') return
    const target = event.target as Element
    const isReopening = isHurried && target === opener && hasClosed(pressedAt?.closest(dialogs))
    if (!event.repeat && !isReopening) pressedAt = target
    else if (target !== pressedAt) event.preventDefault()
  }
  const noteOpener = ({ target }: Event) => {
    const button = (target as Element).closest('button')
    if (button && !button.closest(dialogs)) opener = button
  }
  window.addEventListener('keydown', stay, { capture: true })
  window.addEventListener('click', noteOpener, { capture: true })
}
