import { type KeyboardEvent, useEffect, useRef, useState } from 'react'

interface BufferedInputProps {
  value: string
  placeholder: string
  className?: string
  disabled: boolean
  /** Says why a text was not taken. */
  invalidHint?: string
  ariaLabel: string
  /** False: the text is not accepted. */
  onCommit: (text: string) => boolean
  /** Tells the table which control of the row this is. */
  'data-cell': string
}

/**
 * An input whose text reaches the owner when it is left. One that is refused stays, and says why, until it is mended or
 * Escape takes it back.
 */
export function BufferedInput({ value, invalidHint, ariaLabel, onCommit, ...rest }: BufferedInputProps) {
  const [draft, setDraft] = useState({ value, text: value, isRejected: false })
  // The owner's newest value wins, also over what is being typed.
  const type = (text: string) => setDraft({ value, text, isRejected: false })
  if (draft.value !== value) type(value)
  const { isRejected } = draft

  function leave() {
    const isAccepted = draft.text === value || onCommit(draft.text)
    setDraft({ ...draft, isRejected: !isAccepted })
  }

  // Scrolled away or taken off the screen while it was being typed in: it was left all the same.
  const latest = useRef(leave)
  latest.current = leave
  useEffect(() => () => latest.current(), [])

  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== 'Escape' || draft.text === value || event.nativeEvent.isComposing) return
    event.stopPropagation()
    type(value)
  }

  const control = {
    ...rest,
    'aria-label': ariaLabel,
    'aria-invalid': isRejected || undefined,
    title: isRejected ? invalidHint : draft.text,
    spellCheck: false,
    'data-own-escape': draft.text !== value || undefined,
    value: draft.text,
    onChange: ({ target }: { target: { value: string } }) => type(target.value),
    onBlur: leave,
    onKeyDown,
  }
  return (
    <>
      {/* Any other input would lose the line breaks with the first letter typed. */}
      {value.includes('\n') ? <textarea {...control} rows={1} /> : <input {...control} autoComplete="off" />}
      {isRejected && invalidHint && (
        <span role="alert" className="kr-schema-hint">
          {invalidHint}
        </span>
      )}
    </>
  )
}
