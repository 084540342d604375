import type { KeyboardEvent } from 'react'
import { useRefusedText } from '../../documents/records/refused-texts'
import { useHeldText } from '../../ui-kit/use-held-text'
import { useRefusedUndo } from '../form/use-refused-undo'

interface BufferedInputProps {
  /** Tells the field from the others of its schema. */
  name: string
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

/** An input with a text that may be refused: it then stays, and says why, until it is mended or Escape takes it back. */
export function BufferedInput({
  name,
  value,
  invalidHint,
  ariaLabel,
  onCommit,
  ...rest
}: BufferedInputProps) {
  const held = useHeldText(value, onCommit, useRefusedText(name))
  const { text, isRejected, isChanged, leave, takeBack, onChange, onCompositionEnd } = held
  const undoRefused = useRefusedUndo({ ...held, sound: () => value })

  function onKeyDown(event: KeyboardEvent) {
    if (undoRefused(event) || event.nativeEvent.isComposing) return
    // What was confirmed is no longer what Escape is about. Where the key leads, the table knows.
    if (event.key === 'Enter' && !value.includes('\n')) leave()
    if (event.key !== 'Escape' || !isChanged) return
    event.stopPropagation()
    takeBack()
  }

  const control = {
    ...rest,
    onChange,
    onCompositionEnd,
    'aria-label': ariaLabel,
    'aria-invalid': isRejected || undefined,
    title: isRejected ? invalidHint : text,
    spellCheck: false,
    autoComplete: 'off',
    'data-own-escape': isChanged || undefined,
    value: text,
    onBlur: leave,
    onKeyDown,
  }
  return (
    <>
      {/* Any other input would lose the line breaks with the first letter typed. */}
      {value.includes('\n') ? <textarea {...control} rows={1} /> : <input {...control} />}
      {isRejected && invalidHint && (
        <span role="alert" className="kr-schema-hint">
          {invalidHint}
        </span>
      )}
    </>
  )
}
