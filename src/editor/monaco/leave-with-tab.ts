import type { editor } from './monaco'

/**
 * Tab writes into the text. After an Escape that had nothing to close it leads on to the next control, so that the
 * keyboard is not caught.
 */
export function leaveWithTab(instance: editor.ICodeEditor, hasOpenWidget: () => boolean): void {
  let isLeaving = false
  instance.onKeyDown((event) => {
    const { key } = event.browserEvent
    // The component's commands listen further out; without them the browser moves the focus.
    if (key === 'Tab' && isLeaving) event.stopPropagation()
    if (key !== 'Shift') isLeaving = key === 'Escape' && !hasOpenWidget()
  })
}
