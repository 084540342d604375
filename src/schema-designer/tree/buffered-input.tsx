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

/** Long enough to read why. */
const rejectedFor = 2500

/** An input whose text reaches the owner when it is left. Escape takes back what was typed. */
export function BufferedInput({ value, invalidHint, ariaLabel, onCommit, ...rest }: BufferedInputProps) {
  const [draft, setDraft] = useState({ value, text: value })
  const [isRejected, setIsRejected] = useState(false)
  // The owner's newest value wins, also over what is being typed.
  if (draft.value !== value) setDraft({ value, text: value })

  useEffect(() => {
    if (!isRejected) return
    const timer = setTimeout(setIsRejected, rejectedFor, false)
    return () => clearTimeout(timer)
  }, [isRejected])

  function leave() {
    const isAccepted = draft.text === value || onCommit(draft.text)
    if (!isAccepted) setDraft({ value, text: value })
    setIsRejected(!isAccepted)
  }

  // Scrolled away or taken off the screen while it was being typed in: it was left all the same.
  const latest = useRef(leave)
  latest.current = leave
  useEffect(() => () => latest.current(), [])

  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== 'Escape' || draft.text === value || event.nativeEvent.isComposing) return
    event.stopPropagation()
    setDraft({ value, text: value })
  }

  return (
    <>
      <input
        {...rest}
        aria-label={ariaLabel}
        aria-invalid={isRejected || undefined}
        title={isRejected ? invalidHint : draft.text}
        spellCheck={false}
        autoComplete="off"
        data-own-escape={draft.text !== value || undefined}
        value={draft.text}
        onChange={({ target }) => setDraft({ value, text: target.value })}
        onBlur={leave}
        onKeyDown={onKeyDown}
      />
      {isRejected && invalidHint && (
        <span role="alert" className="kr-schema-hint">
          {invalidHint}
        </span>
      )}
    </>
  )
}
