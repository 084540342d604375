import type { ComponentProps } from 'react'
import { classNames } from './class-names'
import { Check } from './icons'
import './checkbox.css'

/** A native checkbox laid over a drawn box; `className` goes to the wrapper, everything else to the checkbox. */
export function Checkbox({ className, ...rest }: Omit<ComponentProps<'input'>, 'type'>) {
  return (
    <span className={classNames('kr-checkbox', className)}>
      <input {...rest} type="checkbox" />
      <Check aria-hidden="true" />
    </span>
  )
}
