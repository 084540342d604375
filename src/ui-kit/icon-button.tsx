/*
 * Renders a button that shows only an icon, and so takes its accessible name from `label`. While
 * it loads, a spinner replaces the icon and the button is disabled.
 */
import type { ComponentProps, ReactNode } from 'react'
import { classNames } from './class-names'
import type { ControlSize } from './control-size'
import { Spinner } from './spinner'
import { useKeptFocus } from './use-kept-focus'
import './button.css'

export interface IconButtonProps extends Omit<ComponentProps<'button'>, 'children'> {
  icon: ReactNode
  /** The accessible name, and the tooltip unless `title` is given. */
  label: string
  variant?: 'ghost' | 'secondary' | 'primary' | 'danger'
  size?: ControlSize
  /** The pressed look of a toggle. */
  active?: boolean
  loading?: boolean
}

/**
 * `title` falls back to `label` only when it is undefined: an empty one leaves no tooltip, while
 * the name stays.
 */
export function IconButton({
  icon,
  label,
  title = label,
  variant = 'ghost',
  size = 'xs',
  active = false,
  loading = false,
  disabled = false,
  type = 'button',
  className,
  ref,
  ...rest
}: IconButtonProps) {
  // Loading counts as disabled, for the attribute and for `useKeptFocus` alike.
  const isOff = disabled || loading
  return (
    <button
      {...rest}
      ref={useKeptFocus(isOff, ref)}
      type={type}
      className={classNames('kr-icon-button', className)}
      aria-label={label}
      title={title}
      disabled={isOff}
      aria-busy={loading || rest['aria-busy']}
      data-variant={variant}
      data-size={size}
      data-active={active || undefined}
      data-loading={loading || undefined}
    >
      {loading ? <Spinner /> : icon}
    </button>
  )
}
