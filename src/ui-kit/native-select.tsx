import { ChevronDown } from 'lucide-react'
import type { ComponentProps } from 'react'
import { classNames } from './class-names'
import type { ControlSize } from './control-size'
import './native-select.css'

export interface NativeSelectProps extends Omit<ComponentProps<'select'>, 'size'> {
  size?: ControlSize
  /** Fills the width of its container. */
  fluid?: boolean
}

export function NativeSelect({ size = 'sm', fluid = false, className, ...rest }: NativeSelectProps) {
  return (
    <span
      className={classNames('kr-native-select', className)}
      data-size={size}
      data-fluid={fluid || undefined}
      data-disabled={rest.disabled || undefined}
    >
      <select {...rest} />
      <ChevronDown aria-hidden="true" />
    </span>
  )
}
