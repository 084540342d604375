import { type ReactNode, useLayoutEffect, useRef } from 'react'
import { classNames } from '../ui-kit/class-names'
import { IconButton } from '../ui-kit/icon-button'
import { X } from '../ui-kit/icons'
import { useText } from './localization'
import './drawer.css'

interface ViewerDrawerProps {
  open: boolean
  onClose: () => void
  label: string
  side: 'left' | 'right'
  className?: string
  children: ReactNode
}

/** What narrow windows have no room for beside the content. */
export function ViewerDrawer({ open, onClose, label, side, className, children }: ViewerDrawerProps) {
  const text = useText()
  const dialog = useRef<HTMLDialogElement>(null)
  // Together with its content: nobody meets a drawer that is filled but closed.
  useLayoutEffect(() => {
    if (!open) return
    const shown = dialog.current!
    shown.showModal()
    return () => shown.close()
  }, [open])

  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: Escape does what a click beside the drawer does
    <dialog
      ref={dialog}
      className={classNames('kre-oas-drawer', className)}
      data-side={side}
      aria-label={label}
      onCancel={(event) => {
        event.preventDefault()
        onClose()
      }}
      onClick={(event) => event.target === dialog.current && onClose()}
    >
      {open && (
        <div className="kre-oas-drawer-content">
          <header>
            <h2>{label}</h2>
            <IconButton icon={<X />} label={`${text('Close')} ${label.toLowerCase()}`} onClick={onClose} />
          </header>
          {children}
        </div>
      )}
    </dialog>
  )
}
