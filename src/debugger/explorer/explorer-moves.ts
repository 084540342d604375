import { findTreeNode } from '../../base/tree'
import type { NavigatorMove } from '../../documents/active-document/folder-actions'
import type { EndpointLocation } from '../../openapi/move-operation'
import type { DropPosition } from '../../ui-kit/tree/drop-rules'
import { type ExplorerNode, folderOf, specSectionId } from './explorer-tree'

const kindOf = ({ id, metadata }: ExplorerNode) => (id === specSectionId ? 'root' : metadata?.kind)

/** The place of a tag in a group of tags is the group's own affair. */
const isGrouped = ({ metadata }: ExplorerNode) => metadata?.source === 'tag-group'

export const canDrag = (node: ExplorerNode): boolean =>
  kindOf(node) === 'operation' || (kindOf(node) === 'tag' && !isGrouped(node))

/** Operations and folders mix freely; quick requests and webhooks stay among themselves. */
export function canDrop(_dragged: ExplorerNode, target: ExplorerNode, position: DropPosition): boolean {
  switch (kindOf(target)) {
    case 'tag':
      return position === 'child' || !isGrouped(target)
    case 'operation':
      return position !== 'child'
    case 'root':
      return position === 'child'
    default:
      return false
  }
}

/**
 * What a drag asks of the document. A node that was merely put into another folder takes its place there by name: that
 * leaves the other requests, and their lines in the file, alone.
 *
 * @param nodes the tree as it looks after the move
 * @param isReorder the node has kept its parent
 */
export function describeMove(
  nodes: ExplorerNode[],
  moved: ExplorerNode,
  parentId: string | null,
  isReorder = false,
): NavigatorMove | undefined {
  const siblings = (parentId === null ? undefined : findTreeNode(nodes, parentId)?.children) ?? nodes
  const isPutInto = !isReorder && siblings.at(-1)?.id === moved.id
  const siblingOrder = isPutInto
    ? undefined
    : siblings.flatMap((node) => folderOf(node.id) ?? refOf(node) ?? [])
  const parent = folderOf(parentId)
  const ref = refOf(moved)
  const name = folderOf(moved.id)
  if (ref) return { kind: 'operation', ref, folder: parent, isReorder, siblingOrder }
  return name === null ? undefined : { kind: 'folder', name, parent, siblingOrder }
}

function refOf({ metadata }: ExplorerNode): EndpointLocation | undefined {
  const { kind, path, method } = metadata ?? {}
  return kind === 'operation' && path !== undefined && method ? { path, method } : undefined
}
