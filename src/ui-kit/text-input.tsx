import type { ComponentProps } from 'react'
import { classNames } from './class-names'
import type { ControlSize } from './control-size'
import './text-input.css'

export interface TextInputProps extends Omit<ComponentProps<'input'>, 'size'> {
  size?: ControlSize
}

/** Here as in every field, the browser is told to remember nothing: it writes what is typed into its session's files. */
export function TextInput({ size = 'sm', className, ...rest }: TextInputProps) {
  return (
    <input
      spellCheck={false}
      autoComplete="off"
      {...rest}
      className={classNames('kr-text-input', className)}
      data-size={size}
    />
  )
}
