import type { ComponentProps } from 'react'
import { classNames } from './class-names'
import './switch.css'

export interface SwitchProps extends Omit<ComponentProps<'input'>, 'type' | 'size' | 'onChange'> {
  checked: boolean
  onChange?: (checked: boolean) => void
  /** The accessible name; a visible text is the caller's. */
  label: string
  size?: 'sm' | 'xs'
}

export function Switch({ onChange, label, size = 'sm', className, ...rest }: SwitchProps) {
  return (
    <input
      {...rest}
      type="checkbox"
      // biome-ignore lint/a11y/useAriaPropsForRole: a native checkbox reports its own state
      role="switch"
      className={classNames('kr-switch', className)}
      aria-label={label}
      data-size={size}
      onChange={(event) => onChange?.(event.target.checked)}
    />
  )
}
