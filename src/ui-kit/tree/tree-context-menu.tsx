/*
 * Draws the context menu of a tree row at a given point, outside the tree's own elements. On
 * opening it takes over the row's look, enters the top layer, places itself within the window and
 * focuses its first enabled item. From then on window listeners close it on a press or scroll
 * outside, a resize, Escape or Tab, while arrow keys move between its items. When it goes away,
 * the focus returns to the row if it was still in the menu.
 */
import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import type { TreeMetadata, TreeNode } from '../../base/tree'
import { classNames } from '../class-names'
import '../menu-surface.css'

export interface TreeMenuItem<M extends TreeMetadata = TreeMetadata> {
  label: string
  icon?: ReactNode
  disabled?: boolean
  danger?: boolean
  /** Draws a line above the item. */
  separator?: boolean
  /** Asks for a second click. */
  confirm?: boolean
  confirmLabel?: string
  onClick(node: TreeNode<M>): void
}

export interface OpenTreeMenu {
  node: TreeNode
  items: TreeMenuItem[]
  x: number
  y: number
  /** The row that it belongs to; the focus goes back there. */
  row: HTMLElement
}

interface TreeContextMenuProps extends OpenTreeMenu {
  label: string
  confirmLabel: string
  onClose: () => void
}

const margin = 8

export function TreeContextMenu({
  node,
  items,
  x,
  y,
  row,
  label,
  confirmLabel,
  onClose,
}: TreeContextMenuProps) {
  const menu = useRef<HTMLDivElement>(null)
  // Matched by identity, so the items have to stay the same objects between the two clicks;
  // otherwise the second click asks again.
  const [confirming, setConfirming] = useState<TreeMenuItem | null>(null)

  // Read from the page at each use, so the order is the one on screen and disabled items are
  // passed over.
  const enabledButtons = () => [...menu.current!.querySelectorAll<HTMLButtonElement>('button:enabled')]

  // A layout effect runs before the browser paints, so the menu is not seen at a wrong place
  // first.
  useLayoutEffect(() => {
    const element = menu.current!
    // Comes before placing, because copied fonts can change the size that is measured there.
    copyLook(row, element)
    // The top layer: no dialog covers it and no scrolling box clips it.
    element.showPopover?.()
    const place = () => {
      // A menu 200 wide at x 950 in a window of 1000 moves to 792, which leaves the margin of 8.
      // One larger than the window starts at 8 and runs over the far edge.
      const fit = (at: number, size: number, room: number) =>
        Math.max(margin, Math.min(at, room - size - margin))
      element.style.left = `${fit(x, element.offsetWidth, window.innerWidth)}px`
      element.style.top = `${fit(y, element.offsetHeight, window.innerHeight)}px`
    }
    place()
    // The size can change while the menu is open, as when a label turns into its longer or shorter
    // confirm text.
    const sizes = new ResizeObserver(place)
    sizes.observe(element)
    enabledButtons()[0]?.focus({ preventScroll: true })
    return () => {
      sizes.disconnect()
      // If the focus has already gone elsewhere, it is left there. The row may also have
      // disappeared in the meantime.
      if (element.contains(document.activeElement) && row.isConnected) row.focus({ preventScroll: true })
    }
  }, [row, x, y])

  useEffect(() => {
    const closeOutside = (event: Event) => {
      if (!menu.current!.contains(event.target as Node)) onClose()
    }
    // On the window, before any dialog around the tree takes Escape for itself.
    const pressKey = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' && event.key !== 'Tab') return
      // Without this, Tab would also take its usual step away from the row.
      event.preventDefault()
      event.stopPropagation()
      onClose()
    }
    window.addEventListener('pointerdown', closeOutside, true)
    // Scroll events of elements don't bubble, so only the capture phase shows them to the window.
    // Scrolling within the menu itself leaves it open.
    window.addEventListener('scroll', closeOutside, true)
    window.addEventListener('resize', onClose)
    window.addEventListener('keydown', pressKey, true)
    return () => {
      window.removeEventListener('pointerdown', closeOutside, true)
      window.removeEventListener('scroll', closeOutside, true)
      window.removeEventListener('resize', onClose)
      window.removeEventListener('keydown', pressKey, true)
    }
  }, [onClose])

  const moveFocus = (event: React.KeyboardEvent) => {
    // React events bubble through a portal to the component's parents, so these keys would
    // otherwise reach key handlers around the menu.
    event.stopPropagation()
    const buttons = enabledButtons()
    const current = buttons.indexOf(document.activeElement as HTMLButtonElement)
    const next = { ArrowDown: current + 1, ArrowUp: current - 1, Home: 0, End: -1 }[event.key]
    if (next === undefined) return
    event.preventDefault()
    // With three buttons, down from the last is 3 % 3 = 0, the first, and up from the first is -1,
    // which at() reads as the last. With no enabled button the remainder is NaN and nothing gets
    // the focus.
    buttons.at(next % buttons.length)?.focus()
  }

  const choose = (item: TreeMenuItem) => {
    // The first click only marks the item; a click on another item that asks moves the mark there.
    if (item.confirm && confirming !== item) return setConfirming(item)
    onClose()
    item.onClick(node)
  }

  // Within a dialog the menu goes into that dialog, because a modal one makes everything outside
  // it inert.
  return createPortal(
    <div
      ref={menu}
      popover="manual"
      role="menu"
      tabIndex={-1}
      aria-label={label}
      className="kr-menu-surface kre-tree-contextMenu"
      onKeyDown={moveFocus}
      onContextMenu={(event) => event.preventDefault()}
    >
      {items.map((item, position) => {
        const isConfirming = confirming === item
        return (
          <div key={position} role="none">
            {item.separator && <hr className="kre-tree-contextMenuSeparator" />}
            <button
              type="button"
              role="menuitem"
              tabIndex={-1}
              disabled={item.disabled}
              className={classNames(
                'kr-menu-row kre-tree-contextMenuItem',
                item.danger ? 'kre-tree-contextMenuItemDanger' : undefined,
                isConfirming ? 'kre-tree-contextMenuItemConfirming' : undefined,
              )}
              onClick={() => choose(item)}
            >
              {item.icon && <span className="kr-menu-icon kre-tree-contextMenuIcon">{item.icon}</span>}
              {isConfirming ? (item.confirmLabel ?? confirmLabel) : item.label}
            </button>
          </div>
        )
      })}
    </div>,
    row.closest('dialog, [role="dialog"], [role="alertdialog"]') ?? document.body,
  )
}

const lookVariable = /^--(tree|color|radius|font|shadow)-/

/** A host may set its own colours on the tree; the menu stands outside it and takes them along. */
function copyLook(row: HTMLElement, menu: HTMLElement) {
  // Where the browser has no computedStyleMap, the menu keeps the look of its own style sheet.
  const styles = row.closest('.kre-tree-root')?.computedStyleMap?.()
  if (!styles) return
  for (const [name, value] of styles) {
    if (lookVariable.test(name)) menu.style.setProperty(name, value.toString())
  }
}
