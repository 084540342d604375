import { Popover as ArkPopover } from '@ark-ui/react/popover'
import { X } from 'lucide-react'
import type { ReactElement, ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { classNames } from './class-names'
import { IconButton } from './icon-button'
import type { Placement } from './placement'
import './menu-surface.css'
import './popover.css'

export interface PopoverProps {
  trigger: ReactElement
  title?: ReactNode
  /** The accessible name where there is no title. */
  ariaLabel?: string
  children: ReactNode | ((close: () => void) => ReactNode)
  placement?: Placement
  /** A close button beside the title. */
  showClose?: boolean
  size?: 'sm' | 'md'
  className?: string
}

export function Popover({
  trigger,
  title,
  ariaLabel,
  children,
  placement = 'bottom-start',
  showClose = false,
  size = 'md',
  className,
}: PopoverProps) {
  const { t } = useTranslation()
  return (
    <ArkPopover.Root positioning={{ placement, gutter: 6, strategy: 'fixed' }} lazyMount unmountOnExit>
      <ArkPopover.Trigger asChild>{trigger}</ArkPopover.Trigger>
      <ArkPopover.Positioner>
        <ArkPopover.Content
          className={classNames('kr-popover', className)}
          aria-label={title ? undefined : ariaLabel}
          data-size={size}
        >
          {title && (
            <ArkPopover.Title asChild>
              <div className="kr-popover-title">{title}</div>
            </ArkPopover.Title>
          )}
          {typeof children === 'function' ? (
            <ArkPopover.Context>{(popover) => children(() => popover.setOpen(false))}</ArkPopover.Context>
          ) : (
            children
          )}
          {title && showClose && (
            <ArkPopover.CloseTrigger asChild>
              <IconButton className="kr-popover-close" icon={<X />} label={t('common.close')} />
            </ArkPopover.CloseTrigger>
          )}
        </ArkPopover.Content>
      </ArkPopover.Positioner>
    </ArkPopover.Root>
  )
}
