import type { ComponentProps } from 'react'
import { classNames } from './class-names'
import type { ControlSize } from './control-size'
import { ChevronDown } from './icons'
import './native-select.css'

export interface NativeSelectProps extends Omit<ComponentProps<'select'>, 'size'> {
  size?: ControlSize
  /** Fills the width of its container. */
  fluid?: boolean
  /** Somebody is about to choose. Thousands of options can wait for that: each is styled with all around it. */
  onApproach?: () => void
}

export function NativeSelect({
  size = 'sm',
  fluid = false,
  className,
  onApproach,
  ...rest
}: NativeSelectProps) {
  return (
    <span
      className={classNames('kr-native-select', className)}
      data-size={size}
      data-fluid={fluid || undefined}
      data-disabled={rest.disabled || undefined}
    >
      <select {...rest} onPointerDown={onApproach} onFocus={onApproach} />
      <ChevronDown aria-hidden="true" />
    </span>
  )
}
