/*
 * Keeps the open menu of a row together with its place. Opening finds the node by the id of the
 * row and asks the host for items; they are stored until closeMenu clears them.
 */
import { useCallback, useState } from 'react'
import type { TreeMetadata, TreeNode } from '../../base/tree'
import type { NodeIndex } from './node-index'
import type { OpenTreeMenu, TreeMenuItem } from './tree-context-menu'

export interface RowMenu<M extends TreeMetadata> {
  contextMenuItems?(node: TreeNode<M>): TreeMenuItem<M>[]
  onContextMenuOpen?(place: { node: TreeNode<M>; x: number; y: number }): void
}

/** The menu of a row: the tree's own, or whatever its host opens at that place. */
export function useRowMenu<M extends TreeMetadata>(
  { contextMenuItems, onContextMenuOpen }: RowMenu<M>,
  index: NodeIndex<M>,
) {
  const [menu, setMenu] = useState<OpenTreeMenu | null>(null)
  return {
    menu,
    closeMenu: useCallback(() => setMenu(null), []),
    hasMenu: Boolean(contextMenuItems || onContextMenuOpen),
    openMenu(row: { id: string; element: HTMLElement }, x: number, y: number) {
      const { node } = index.get(row.id)!
      // Nothing is stored for a host that opens its own menu, so `menu` stays null.
      if (!contextMenuItems) return onContextMenuOpen?.({ node, x, y })
      const items = contextMenuItems(node)
      // With no items, nothing opens, and a menu that is already open stays.
      if (items.length > 0) setMenu({ node, items, x, y, row: row.element })
    },
  }
}
