import type { editor } from './monaco'

/** Not in the component's published types, but how its own features hear of it. */
interface WithCut {
  onWillCut(listener: (event: CutEvent) => void): void
}

interface CutEvent {
  ensureClipboardGetsEditorData(): void
  setHandled(): void
}

/**
 * The component copies at once, but removes the text by a timer. On a busy page the next keys come before that, and
 * what was typed or pasted by then would go instead.
 */
export const cutAtOnce = (instance: editor.IStandaloneCodeEditor) =>
  (instance as unknown as WithCut).onWillCut((event) => {
    event.ensureClipboardGetsEditorData()
    event.setHandled()
    instance.trigger('keyboard', 'cut', null)
  })
