import type { ComponentProps } from 'react'
import { classNames } from './class-names'
import type { ControlSize } from './control-size'
import './text-input.css'

export interface TextInputProps extends Omit<ComponentProps<'input'>, 'size'> {
  size?: ControlSize
}

export function TextInput({ size = 'sm', className, ...rest }: TextInputProps) {
  return (
    <input spellCheck={false} {...rest} className={classNames('kr-text-input', className)} data-size={size} />
  )
}
