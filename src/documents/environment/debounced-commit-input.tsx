import { LinesInput, type LinesInputProps } from '../../ui-kit/lines-input'
import { TextInput, type TextInputProps } from '../../ui-kit/text-input'
import { useHeldText } from '../../ui-kit/use-held-text'

interface DebouncedCommitInputProps extends Omit<TextInputProps, 'onChange' | 'onBlur' | 'defaultValue'> {
  value: string
  onCommit: (value: string) => void
}

/** A field that hands its text on when the typing pauses, and never later than the user leaves it. */
export function DebouncedCommitInput({ value, onCommit, onKeyDown, ...rest }: DebouncedCommitInputProps) {
  const { text, leave, onChange, onCompositionEnd } = useHeldText(value, onCommit)
  return (
    <TextInput
      {...rest}
      value={text}
      onChange={onChange}
      onCompositionEnd={onCompositionEnd}
      onBlur={leave}
      onKeyDown={(event) => {
        if (event.key === 'Enter' && !event.nativeEvent.isComposing) leave()
        onKeyDown?.(event)
      }}
    />
  )
}

interface DebouncedCommitLinesProps extends Omit<LinesInputProps, 'onChange' | 'onBlur' | 'defaultValue'> {
  value: string
  onCommit: (value: string) => void
}

/** The same for a text that may have lines: those of a key must stay what they are. */
export function DebouncedCommitLines({ value, onCommit, onKeyDown, ...rest }: DebouncedCommitLinesProps) {
  const { text, leave, onChange, onCompositionEnd } = useHeldText(value, onCommit)
  return (
    <LinesInput
      {...rest}
      value={text}
      onChange={onChange}
      onCompositionEnd={onCompositionEnd}
      onBlur={leave}
      onKeyDown={(event) => {
        if (event.key === 'Enter' && !event.nativeEvent.isComposing) leave()
        onKeyDown?.(event)
      }}
    />
  )
}
