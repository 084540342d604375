/*
 * Lays out an icon, a title, a description and a way on, leaving out whichever of the optional
 * parts is missing. `tone` also picks the role: `danger` gives `alert`, which screen readers
 * announce at once, while the default gives `status`, which waits for a pause. `action` wins over
 * `children` when both are given.
 */
import type { ReactNode } from 'react'
import { classNames } from './class-names'
import './empty-state.css'

export interface EmptyStateProps {
  icon?: ReactNode
  title: ReactNode
  description?: ReactNode
  action?: ReactNode
  /** Shown where there is no `action`. */
  children?: ReactNode
  tone?: 'default' | 'danger'
  size?: 'default' | 'compact'
  className?: string
}

/** What a view shows when it has nothing to show, or failed. */
export function EmptyState({
  icon,
  title,
  description,
  action,
  children,
  tone = 'default',
  size = 'default',
  className,
}: EmptyStateProps) {
  return (
    <div
      role={tone === 'danger' ? 'alert' : 'status'}
      className={classNames('kr-empty-state', className)}
      data-tone={tone}
      data-size={size}
    >
      {icon && (
        <span className="kr-empty-state-icon" aria-hidden="true">
          {icon}
        </span>
      )}
      <div className="kr-empty-state-title">{title}</div>
      {description && <div className="kr-empty-state-description">{description}</div>}
      {(action || children) && <div className="kr-empty-state-action">{action || children}</div>}
    </div>
  )
}
