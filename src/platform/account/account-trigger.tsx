/*
 * Lays out a button with an avatar hidden from screen readers, a name over a detail, and whatever
 * children follow.
 */
import type { ComponentProps, ReactNode } from 'react'
import './account-trigger.css'

interface AccountTriggerProps extends ComponentProps<'button'> {
  avatar: ReactNode
  name: string
  detail: string
}

/** The last line of every sidebar: who answers, and on which terms. */
export function AccountTrigger({ avatar, name, detail, children, ...rest }: AccountTriggerProps) {
  // A `type` among the rest replaces "button"; a `className` does not count.
  return (
    <button type="button" {...rest} className="kr-account-trigger">
      <span className="kr-account-avatar" aria-hidden="true">
        {avatar}
      </span>
      <span className="kr-account-name">
        <b>{name}</b>
        <span>{detail}</span>
      </span>
      {children}
    </button>
  )
}
