import type { ComponentProps, KeyboardEvent } from 'react'
import { classNames } from './class-names'
import type { ControlSize } from './control-size'
import './text-input.css'

export interface LinesInputProps extends ComponentProps<'textarea'> {
  size?: ControlSize
}

/**
 * A field as high as its text, which keeps its line breaks. Enter makes one where there are others; the first takes
 * Shift, so that who ends a word with Enter has that word.
 */
export function LinesInput({ size = 'sm', className, onKeyDown, ...rest }: LinesInputProps) {
  function keepOneLine(event: KeyboardEvent<HTMLTextAreaElement>) {
    onKeyDown?.(event)
    const { key, shiftKey, currentTarget, nativeEvent } = event
    if (key === 'Enter' && !shiftKey && !nativeEvent.isComposing && !currentTarget.value.includes('\n'))
      event.preventDefault()
  }
  return (
    <textarea
      spellCheck={false}
      autoComplete="off"
      rows={1}
      {...rest}
      className={classNames('kr-text-area kr-lines-input', className)}
      data-size={size}
      onKeyDown={keepOneLine}
    />
  )
}
