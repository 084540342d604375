/*
 * Shows a floating panel on top of Ark UI's popover, in one of two modes. With a `trigger` Ark
 * keeps the open state and `isOpen` merely follows it; with an `anchor` `isOpen` is what opens and
 * closes the panel. `useFirstFocus` says where the focus goes, and `Panel` ties that to the
 * content. `besidePanel` supplies the rectangle that the panel is placed against.
 */
import { Popover as ArkPopover, usePopoverContext } from '@ark-ui/react/popover'
import { type ComponentProps, type ReactElement, type ReactNode, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { classNames } from './class-names'
import { IconButton } from './icon-button'
import { X } from './icons'
import { keepOwnEscape } from './own-escape'
import type { Placement } from './placement'
import { type FirstFocus, useEnterLayer, useFirstFocus } from './use-first-focus'
import './menu-surface.css'
import './popover.css'

export interface PopoverProps {
  trigger?: ReactElement
  /** Instead of a trigger: open from the start beside this element. For long lists, whose rows must stay light. */
  anchor?: HTMLElement
  /**
   * Comes when the exit has completed, not when closing begins, so the caller can unmount an
   * anchored popover here without cutting its exit short.
   */
  onClose?: () => void
  title?: ReactNode
  /** The accessible name where there is no title. */
  ariaLabel?: string
  /**
   * A function receives a `close` to call, for content that is done after a choice.
   */
  children: ReactNode | ((close: () => void) => ReactNode)
  placement?: Placement
  /** A close button beside the title. */
  showClose?: boolean
  size?: 'sm' | 'md'
  className?: string
}

export function Popover({
  trigger,
  anchor,
  onClose,
  title,
  ariaLabel,
  children,
  placement = 'bottom-start',
  showClose = false,
  size = 'md',
  className,
}: PopoverProps) {
  const { t } = useTranslation()
  // Opened after it was mounted: only then does the focus move into it.
  const [isOpen, setIsOpen] = useState(false)
  // Runs again for another anchor, which opens the panel even if it had been closed; without an
  // anchor it stays closed until Ark reports otherwise.
  useEffect(() => setIsOpen(anchor !== undefined), [anchor])
  const focus = useFirstFocus(isOpen, undefined, anchor && (() => anchor))
  return (
    <ArkPopover.Root
      open={anchor && isOpen}
      onOpenChange={({ open }) => setIsOpen(open)}
      onExitComplete={onClose}
      positioning={{
        placement,
        gutter: 6,
        overflowPadding: 12,
        strategy: 'fixed',
        // An anchor goes before the element that Ark passes in.
        getAnchorRect: (own) => besidePanel(anchor ?? own, placement),
      }}
      persistentElements={anchor && [() => anchor]}
      initialFocusEl={focus.initialFocusEl}
      finalFocusEl={anchor && focus.finalFocusEl}
      onEscapeKeyDown={keepOwnEscape}
      lazyMount
      unmountOnExit
    >
      {trigger && <ArkPopover.Trigger asChild>{trigger}</ArkPopover.Trigger>}
      <ArkPopover.Positioner>
        <Panel
          focus={focus}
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
        </Panel>
      </ArkPopover.Positioner>
    </ArkPopover.Root>
  )
}

/**
 * A component of its own because `usePopoverContext` works only below `ArkPopover.Root`, which
 * `Popover` itself renders.
 */
function Panel({ focus, ...props }: ComponentProps<typeof ArkPopover.Content> & { focus: FirstFocus }) {
  useEnterLayer(usePopoverContext().open, focus)
  return <ArkPopover.Content {...props} ref={focus.layer} />
}

/** A panel that opens sideways from within another one stands beside that one, where there is room for both. */
function besidePanel(opener: unknown, placement: Placement) {
  if (!(opener instanceof Element)) return null
  const own = opener.getBoundingClientRect()
  const panel = /^(left|right)/.test(placement) && opener.closest('.kr-popover')?.getBoundingClientRect()
  // The roomier side must hold a panel as wide as the outer one, plus 20. If that one reaches from
  // 300 to 620, 340 are needed: a window of 1000 leaves 380 at the right, which will do, but one
  // of 900 leaves 300 and 280, so the opener's own rectangle is used.
  if (!panel || Math.max(panel.left, innerWidth - panel.right) < panel.width + 20) return own
  // Across, the outer panel counts, so that the new one clears all of it; down, the opener does,
  // so that both are level.
  return { x: panel.x, y: own.y, width: panel.width, height: own.height }
}
