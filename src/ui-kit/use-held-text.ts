import { type ChangeEvent, useEffect, useId, useRef, useState } from 'react'
import { HeldEdit } from '../base/held-edits'
import { asTypedIn } from './text-fields'

const asWritten = (value: string) => ({
  value,
  text: value,
  /** What Escape leads back to. */
  begun: value,
  isTyping: false,
  isRejected: false,
})

type TextField = HTMLInputElement | HTMLTextAreaElement

/**
 * The text of a field whose owner gets it when the typing pauses, and never later than somebody leaves the field, saves,
 * sends or quits.
 *
 * @param onCommit False: the text is not accepted, as one that is only half typed may be. It stays in the field.
 */
export function useHeldText(value: string, onCommit: (text: string) => unknown) {
  const field = useId()
  const [draft, setDraft] = useState(() => asWritten(value))
  const { text, begun, isTyping, isRejected } = draft
  if (draft.value !== value) {
    // An owner who has taken the text may have cut off its blanks; any other new value wins over what is being typed.
    setDraft(isTyping && value === text.trim() ? { ...draft, value } : asWritten(value))
  }

  const commit = (typed = text) => typed === value || asTypedIn(field, () => onCommit(typed) !== false)
  const latest = useRef(commit)
  latest.current = commit
  const [held] = useState(() => new HeldEdit(() => void latest.current()))
  // Scrolled away or taken off the screen while it was being typed in: it was left all the same.
  useEffect(() => () => held.flush(), [held])

  return {
    text,
    /** Left with a text that was not accepted. */
    isRejected,
    /** Something was typed that Escape takes back. */
    isChanged: text !== begun,
    leave() {
      held.take()
      const isAccepted = commit()
      if (isAccepted && text.trim() === value) setDraft(asWritten(value))
      else setDraft({ ...draft, isTyping: false, isRejected: !isAccepted })
    },
    takeBack() {
      held.take()
      commit(begun)
      setDraft({ ...draft, text: begun, isTyping: false, isRejected: false })
    },
    onChange({ target, nativeEvent }: ChangeEvent<TextField>) {
      setDraft({ ...draft, text: target.value, isTyping: true, isRejected: false })
      held.hold()
      // The letters of an input method are no text yet.
      if ((nativeEvent as InputEvent).isComposing) held.rest()
    },
    onCompositionEnd: () => held.hold(),
  }
}
