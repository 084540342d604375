import type { ComponentProps } from 'react'
import type { ControlSize } from './control-size'
import './text-input.css'

export interface TextAreaProps extends ComponentProps<'textarea'> {
  size?: ControlSize
}

/** A class of the caller takes the place of the kit's own, so that a composer can look nothing like a field. */
export function TextArea({ size = 'sm', className = 'kr-text-area', ...rest }: TextAreaProps) {
  return <textarea spellCheck={false} autoComplete="off" {...rest} className={className} data-size={size} />
}
