import { type ChangeEvent, useEffect, useId, useLayoutEffect, useRef, useState } from 'react'
import { HeldEdit, onSaved } from '../base/held-edits'
import { asTypedIn } from './text-fields'

const asWritten = (value: string) => ({
  value,
  text: value,
  /** What Escape leads back to. */
  begun: value,
  isTyping: false,
  isRejected: false,
})

/** Where a text that was not accepted is kept, until it is mended or taken back. */
export interface RefusedText {
  /** @param value what the field has instead; a text that was typed in place of another is of no use */
  read(value: unknown): string | undefined
  /** Without a text it goes. */
  keep(text: string | undefined, value: unknown): void
}

type TextField = HTMLInputElement | HTMLTextAreaElement

/**
 * The text of a field whose owner gets it when the typing pauses, and never later than somebody leaves the field, saves,
 * sends or quits.
 *
 * @param onCommit False: the text is not accepted, as one that is only half typed may be. It stays in the field.
 */
export function useHeldText(value: string, onCommit: (text: string) => unknown, refused?: RefusedText) {
  const field = useId()
  const begin = () => {
    const text = refused?.read(value)
    return text === undefined ? asWritten(value) : { ...asWritten(value), text, isRejected: true }
  }
  const [draft, setDraft] = useState(begin)
  const { text, begun, isTyping, isRejected } = draft
  /** What the owner has taken and not shown yet: more may have been typed before it does. */
  const given = useRef<string[]>([])
  // It may have cut off the blanks.
  const answered = given.current.findLastIndex((each) => each === value || each.trim() === value)
  // Any other new value wins over what is being typed. The field may be about something else now.
  if (draft.value !== value) setDraft(isTyping && answered >= 0 ? { ...draft, value } : begin())
  useLayoutEffect(() => void given.current.splice(0, answered < 0 ? Infinity : answered + 1), [value])

  function commit(typed = text): boolean {
    const isKnown = typed === (given.current.at(-1) ?? value)
    const isAccepted = isKnown || asTypedIn(field, () => onCommit(typed) !== false)
    if (isAccepted && !isKnown) given.current.push(typed)
    refused?.keep(isAccepted ? undefined : typed, value)
    return isAccepted
  }
  const latest = useRef(commit)
  latest.current = commit
  const [held] = useState(() => new HeldEdit(() => void latest.current()))
  // Scrolled away or taken off the screen while it was being typed in: it was left all the same.
  useEffect(() => () => held.flush(), [held])

  const isChanged = text !== begun
  useEffect(() => {
    if (!isChanged) return
    return onSaved(() => {
      if (latest.current()) setDraft((now) => ({ ...now, begun: now.text }))
    })
  }, [isChanged])

  function write(typed: string) {
    setDraft({ ...draft, text: typed, isTyping: true, isRejected: false })
    held.hold()
  }

  return {
    text,
    write,
    /** Whether the owner refuses what stands there now. */
    isRefused: () => !commit(),
    /** Left with a text that was not accepted. */
    isRejected,
    /** Something was typed that Escape takes back. */
    isChanged,
    leave() {
      held.take()
      const isAccepted = commit()
      if (isAccepted && text.trim() === value) setDraft(asWritten(value))
      else setDraft({ ...draft, begun: isAccepted ? text : begun, isTyping: false, isRejected: !isAccepted })
    },
    takeBack() {
      held.take()
      commit(begun)
      setDraft({ ...draft, text: begun, isTyping: false, isRejected: false })
    },
    onChange({ target, nativeEvent }: ChangeEvent<TextField>) {
      write(target.value)
      // The letters of an input method are no text yet.
      if ((nativeEvent as InputEvent).isComposing) held.rest()
    },
    onCompositionEnd: () => held.hold(),
  }
}
