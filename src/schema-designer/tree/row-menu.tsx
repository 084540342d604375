import { Check } from 'lucide-react'
import { formatShortcut } from '../../platform/shortcuts/combo'
import { ContextMenu, type ContextMenuItem } from '../../ui-kit/context-menu'
import type { SchemaTreeNode } from '../model/flatten-schema-tree'
import { mayHoldFields } from '../model/tree-edits'
import { declaredType, schemaTreeTypes } from '../model/tree-types'
import type { SchemaRowHandlers } from './schema-row'

export interface OpenMenu {
  kind: 'type' | 'add'
  node: SchemaTreeNode
  x: number
  y: number
}

interface RowMenuProps extends OpenMenu {
  handlers: SchemaRowHandlers
  onClose: () => void
}

/** One menu for all rows, so that they stay light. */
export function RowMenu({ kind, node, x, y, handlers, onClose }: RowMenuProps) {
  const { labels } = handlers
  return (
    <ContextMenu
      open
      onOpenChange={(open) => !open && onClose()}
      x={x}
      y={y}
      ariaLabel={kind === 'type' ? labels.type : labels.add}
      items={kind === 'type' ? typeItems(node, handlers) : addItems(node, handlers)}
    />
  )
}

function typeItems(node: SchemaTreeNode, { edit }: SchemaRowHandlers): ContextMenuItem[] {
  const current = declaredType(node.resolved)
  return schemaTreeTypes.map((type) => ({
    key: type,
    label: type,
    icon: type === current ? <Check /> : <span />,
    onSelect: () => edit(node, { kind: 'type', type }),
  }))
}

function addItems(node: SchemaTreeNode, { edit, labels }: SchemaRowHandlers): ContextMenuItem[] {
  const withKeys = (text: string, combo: string) => (
    <span className="kr-schema-menu-entry">
      {text}
      <kbd>{formatShortcut(combo)}</kbd>
    </span>
  )
  return [
    {
      key: 'below',
      label: withKeys(labels.addBelow, 'shift+enter'),
      disabled: node.kind !== 'property',
      onSelect: () => edit(node, { kind: 'add-below' }),
    },
    ...(mayHoldFields(node)
      ? [
          {
            key: 'nested',
            label: withKeys(labels.addNested, 'alt+enter'),
            onSelect: () => void edit(node, { kind: 'add-nested' }),
          },
        ]
      : []),
  ]
}
