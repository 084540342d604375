import type { editor } from './monaco'

/** Tab writes into the text. After an Escape that had nothing to close it leads on to the next control. */
export function leaveWithTab(instance: editor.ICodeEditor): void {
  let last: KeyboardEvent | undefined
  instance.onKeyDown((event) => {
    const { browserEvent } = event
    const isFree = last?.key === 'Escape' && !last.defaultPrevented
    // The component's commands listen further out; without them the browser moves the focus.
    if (browserEvent.key === 'Tab' && isFree) event.stopPropagation()
    if (browserEvent.key !== 'Shift') last = browserEvent
  })
}
