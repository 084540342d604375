/*
 * Opens a menu at the caller's own trigger element and reports the picked entry's `value` through
 * `onSelect`. Without a `value` of its own the menu holds plain commands; with one, its entries
 * become radio entries and the matching one is marked. The component stores no choice itself, so
 * the mark moves only when the caller passes another `value`.
 */
import { Menu } from '@ark-ui/react/menu'
import type { ReactElement, ReactNode } from 'react'
import { classNames } from './class-names'
import { Check } from './icons'
import { MenuSurface, MenuTrigger } from './menu-surface'
import type { Placement } from './placement'

/**
 * `value` serves as React key, as the menu's own identifier and as what `onSelect` receives, so it
 * must be unique within one menu.
 */
export interface DropdownMenuItem {
  value: string
  label: ReactNode
  icon?: ReactNode
  /** Of the shortcut that does the same. */
  keys?: string
  title?: string
  disabled?: boolean
  /** It takes something away. */
  danger?: boolean
}

export interface DropdownMenuProps {
  trigger: ReactElement
  /** What all entries are about. */
  heading?: ReactNode
  items: readonly DropdownMenuItem[]
  /** Marks the entry with this value as the current one. */
  value?: string
  onSelect?: (value: string) => void
  ariaLabel?: string
  placement?: Placement
  /**
   * When false, just the check mark is left out; the entry still counts as selected for styles and
   * screen readers.
   */
  showCheck?: boolean
  minWidth?: number
  className?: string
}

export function DropdownMenu({
  trigger,
  heading,
  items,
  value,
  onSelect,
  ariaLabel,
  placement = 'bottom-start',
  showCheck = true,
  minWidth = 180,
  className,
}: DropdownMenuProps) {
  return (
    <Menu.Root
      aria-label={ariaLabel}
      onSelect={(details) => onSelect?.(details.value)}
      positioning={{ placement, gutter: 4, strategy: 'fixed' }}
      lazyMount
      unmountOnExit
    >
      <MenuTrigger asChild>{trigger}</MenuTrigger>
      <Menu.Positioner>
        <MenuSurface className={classNames('kr-dropdown-menu', className)} style={{ minWidth }}>
          {heading && <div className="kr-menu-heading">{heading}</div>}
          {items.map((item) => {
            // With `value` undefined nothing is selected, and the entries keep their ordinary
            // role. An empty string does count as a value and turns them into radio entries.
            const selected = value !== undefined && item.value === value
            return (
              <Menu.Item
                key={item.value}
                value={item.value}
                disabled={item.disabled}
                title={item.title}
                className="kr-menu-row"
                data-selected={selected || undefined}
                data-danger={item.danger || undefined}
                {...(value !== undefined && { role: 'menuitemradio', 'aria-checked': selected })}
              >
                {item.icon && (
                  <span className="kr-menu-icon" aria-hidden="true">
                    {item.icon}
                  </span>
                )}
                <span className="kr-menu-label">{item.label}</span>
                {item.keys && <kbd>{item.keys}</kbd>}
                {selected && showCheck && <Check aria-hidden="true" />}
              </Menu.Item>
            )
          })}
        </MenuSurface>
      </Menu.Positioner>
    </Menu.Root>
  )
}
