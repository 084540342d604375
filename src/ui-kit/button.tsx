/*
 * Draws a native button whose looks reach the stylesheet as data attributes. Loading counts as
 * disabled, so a press can't start the same work twice, and `useKeptFocus` gets that state
 * together with the caller's ref.
 */
import type { ComponentProps, ReactNode } from 'react'
import { classNames } from './class-names'
import type { ControlSize } from './control-size'
import { Spinner } from './spinner'
import { useKeptFocus } from './use-kept-focus'
import './button.css'

export interface ButtonProps extends ComponentProps<'button'> {
  variant?: 'secondary' | 'primary' | 'ghost' | 'danger'
  size?: ControlSize
  leadingIcon?: ReactNode
  /** Busy: the button can't be pressed and shows a spinner in place of its icon. */
  loading?: boolean
}

/**
 * `type` defaults to "button" because a native button in a form would submit it. `rest` is spread
 * first, so what is worked out here wins over it; a caller's `aria-busy` still counts while
 * `loading` is false.
 */
export function Button({
  variant = 'secondary',
  size = 'sm',
  leadingIcon,
  loading = false,
  disabled = false,
  type = 'button',
  className,
  ref,
  children,
  ...rest
}: ButtonProps) {
  const icon = loading ? <Spinner /> : leadingIcon
  const isOff = disabled || loading
  return (
    <button
      {...rest}
      ref={useKeptFocus(isOff, ref)}
      type={type}
      className={classNames('kr-button', className)}
      disabled={isOff}
      aria-busy={loading || rest['aria-busy']}
      data-variant={variant}
      data-size={size}
      data-loading={loading || undefined}
    >
      {icon && (
        <span className="kr-button-icon" aria-hidden="true">
          {icon}
        </span>
      )}
      {children}
    </button>
  )
}
