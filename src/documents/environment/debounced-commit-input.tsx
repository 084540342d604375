import type { KeyboardEvent } from 'react'
import { LinesInput, type LinesInputProps } from '../../ui-kit/lines-input'
import { TextInput, type TextInputProps } from '../../ui-kit/text-input'
import { useHeldText } from '../../ui-kit/use-held-text'

interface Committed {
  value: string
  onCommit: (value: string) => void
}
type Field<Props> = Omit<Props, 'onChange' | 'onBlur' | 'defaultValue'> & Committed

/** What a field needs to hand its text on when the typing pauses, and never later than the user leaves it. */
function useCommitted<Element>({
  value,
  onCommit,
  onKeyDown,
}: Committed & { onKeyDown?: ((event: KeyboardEvent<Element>) => void) | undefined }) {
  const { text, leave, onChange, onCompositionEnd } = useHeldText(value, onCommit)
  return {
    value: text,
    onChange,
    onCompositionEnd,
    onBlur: leave,
    onKeyDown(event: KeyboardEvent<Element>) {
      if (event.key === 'Enter' && !event.nativeEvent.isComposing) leave()
      onKeyDown?.(event)
    },
  }
}

export const DebouncedCommitInput = ({ value, onCommit, onKeyDown, ...rest }: Field<TextInputProps>) => (
  <TextInput {...rest} {...useCommitted({ value, onCommit, onKeyDown })} />
)

/** The same for a text that may have lines: those of a key must stay what they are. */
export const DebouncedCommitLines = ({ value, onCommit, onKeyDown, ...rest }: Field<LinesInputProps>) => (
  <LinesInput {...rest} {...useCommitted({ value, onCommit, onKeyDown })} />
)
