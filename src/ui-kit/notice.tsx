/*
 * Renders a message box whose `variant` sets its icon and how insistently a screen reader
 * announces it. Children that are strings pass through `said` one by one, other nodes are shown as
 * they are. It keeps no state of its own: the close button calls `onDismiss`, and the notice stays
 * until the caller stops rendering it.
 */
import { Children, type ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { said } from '../locales/said'
import { Button } from './button'
import { classNames } from './class-names'
import { IconButton } from './icon-button'
import { CircleCheck, CircleX, Info, TriangleAlert, X } from './icons'
import './notice.css'

/**
 * The keys double as the type of `variant`: an entry added here is accepted from callers at once,
 * but is announced as a mere status unless `urgent` names it too.
 */
const icons = { info: Info, success: CircleCheck, warning: TriangleAlert, danger: CircleX }

export interface NoticeProps {
  children?: ReactNode
  title?: ReactNode
  variant?: keyof typeof icons
  action?: { label: ReactNode; onClick: () => void; primary?: boolean }
  dismissible?: boolean
  dismissLabel?: string
  /** The caller removes the notice. */
  onDismiss?: () => void
  className?: string
}

export function Notice({
  children,
  title,
  variant = 'info',
  action,
  dismissible = false,
  dismissLabel,
  onDismiss,
  className,
}: NoticeProps) {
  const { t } = useTranslation()
  const Icon = icons[variant]
  // An alert interrupts what a screen reader is saying, a status waits for a pause.
  const urgent = variant === 'warning' || variant === 'danger'
  return (
    <div
      role={urgent ? 'alert' : 'status'}
      className={classNames('kr-notice', className)}
      data-variant={variant}
    >
      <Icon className="kr-notice-icon" aria-hidden="true" />
      <div className="kr-notice-text">
        {title && <div className="kr-notice-title">{title}</div>}
        {Children.map(children, (child) => (typeof child === 'string' ? said(child) : child))}
      </div>
      {(action || dismissible) && (
        <div className="kr-notice-actions">
          {action && (
            <Button size="xs" variant={action.primary ? 'secondary' : 'ghost'} onClick={action.onClick}>
              {action.label}
            </Button>
          )}
          {dismissible && (
            <IconButton icon={<X />} label={dismissLabel ?? t('common.gotIt')} onClick={onDismiss} />
          )}
        </div>
      )}
    </div>
  )
}
