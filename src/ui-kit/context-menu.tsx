import { Menu, useMenuContext } from '@ark-ui/react/menu'
import { Fragment, type ReactNode, useId, useState } from 'react'
import { createPortal } from 'react-dom'
import { useTranslation } from 'react-i18next'
import { ChevronRight } from './icons'
import { MenuSurface } from './menu-surface'
import { useReturnFocus } from './use-return-focus'

export interface ContextMenuItem {
  /** Needed where labels repeat. */
  key?: string
  label?: ReactNode
  icon?: ReactNode
  title?: string
  disabled?: boolean
  danger?: boolean
  /** A line before this entry; without a label, the line alone. */
  separator?: boolean
  items?: readonly ContextMenuItem[]
  /** Acts only when activated a second time, with `confirmLabel` shown in between. */
  confirm?: boolean
  confirmLabel?: string
  onSelect?: () => void
}

export interface ContextMenuProps {
  open: boolean
  onOpenChange: (open: boolean) => void
  /** The point to open at, in viewport pixels. */
  x: number
  y: number
  items: readonly ContextMenuItem[]
  ariaLabel?: string
}

export function ContextMenu({ open, onOpenChange, x, y, items, ariaLabel }: ContextMenuProps) {
  const [place, setPlace] = useState<HTMLSpanElement | null>(null)
  // A modal dialog keeps the focus to itself, so a menu that is called from within must live in it.
  const host = place?.closest('[aria-modal="true"]') ?? document.body
  return (
    <>
      <span ref={setPlace} hidden />
      {place && (
        <Menu.Root
          // A right click elsewhere closes the menu a frame later than its caller opens it there: that is another menu.
          key={`${x},${y}`}
          open={open}
          onOpenChange={(details) => onOpenChange(details.open)}
          aria-label={ariaLabel}
          positioning={{
            placement: 'bottom-start',
            gutter: 4,
            strategy: 'fixed',
            getAnchorRect: () => ({ x, y, width: 0, height: 0 }),
          }}
          lazyMount
          unmountOnExit
        >
          {createPortal(
            <Menu.Positioner>
              <MenuSurface className="kr-context-menu">
                <TopEntries items={items} host={host} close={() => onOpenChange(false)} />
              </MenuSurface>
            </Menu.Positioner>,
            host,
          )}
        </Menu.Root>
      )}
    </>
  )
}

const keyOf = (item: ContextMenuItem, place: number) =>
  item.key ?? (typeof item.label === 'string' ? item.label : String(place))

interface EntriesProps {
  items: readonly ContextMenuItem[]
  /** Where submenus are put. */
  host: Element
  close: () => void
}

function TopEntries({ close, ...props }: EntriesProps) {
  const returnFocus = useReturnFocus()
  function closeAndReturn() {
    close()
    returnFocus()
  }
  return <Entries {...props} close={closeAndReturn} />
}

function Entries({ items, host, close }: EntriesProps) {
  const { t } = useTranslation()
  const [pending, setPending] = useState<string>()

  function activate(item: ContextMenuItem, key: string) {
    if (item.confirm && pending !== key) {
      setPending(key)
      return
    }
    close()
    item.onSelect?.()
  }

  return items.map((item, place) => {
    const key = keyOf(item, place)
    return (
      <Fragment key={key}>
        {item.separator && <Menu.Separator className="kr-menu-separator" />}
        {item.items?.length ? (
          <Submenu item={item} items={item.items} host={host} close={close} />
        ) : (
          item.label !== undefined && (
            <Menu.Item
              value={key}
              disabled={item.disabled}
              title={item.title}
              className="kr-menu-row"
              data-danger={item.danger || undefined}
              data-confirming={pending === key || undefined}
              closeOnSelect={false}
              onClick={() => !item.disabled && activate(item, key)}
              onPointerEnter={() => setPending(undefined)}
            >
              <Face
                item={item}
                label={pending === key ? (item.confirmLabel ?? t('baseUi.confirm')) : item.label}
              />
            </Menu.Item>
          )
        )}
      </Fragment>
    )
  })
}

function Submenu({ item, ...entries }: { item: ContextMenuItem } & EntriesProps) {
  const id = useId()
  // Of entries that are there before it opens, the first is marked at once; else a frame later, over a key's choice.
  const isNear = useMenuContext().highlightedValue === id
  return (
    <Menu.Root
      ids={{ trigger: id }}
      open={item.disabled ? false : undefined}
      positioning={{ strategy: 'fixed' }}
      lazyMount={!isNear}
      unmountOnExit={!isNear}
    >
      <Menu.TriggerItem
        title={item.title}
        className="kr-menu-row"
        data-danger={item.danger || undefined}
        data-disabled={item.disabled || undefined}
        aria-disabled={item.disabled}
      >
        <Face item={item} label={item.label} />
        <ChevronRight className="kr-directional" aria-hidden="true" />
      </Menu.TriggerItem>
      {createPortal(
        <Menu.Positioner>
          <MenuSurface className="kr-context-menu kr-submenu">
            <Entries {...entries} />
          </MenuSurface>
        </Menu.Positioner>,
        entries.host,
      )}
    </Menu.Root>
  )
}

function Face({ item, label }: { item: ContextMenuItem; label: ReactNode }) {
  return (
    <>
      {item.icon && (
        <span className="kr-menu-icon" aria-hidden="true">
          {item.icon}
        </span>
      )}
      <span className="kr-menu-label">{label}</span>
    </>
  )
}
