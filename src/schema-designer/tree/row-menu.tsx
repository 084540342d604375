import { Check } from 'lucide-react'
import { formatShortcut } from '../../platform/shortcuts/combo'
import { ContextMenu, type ContextMenuItem } from '../../ui-kit/context-menu'
import { mayBeNull } from '../model/dialect'
import type { SchemaTreeNode } from '../model/flatten-schema-tree'
import { mayHoldFields } from '../model/tree-edits'
import { declaredType, typesIn } from '../model/tree-types'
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

function typeItems(node: SchemaTreeNode, { edit, dialect }: SchemaRowHandlers): ContextMenuItem[] {
  const current = declaredType(node.resolved)
  const mark = (isChosen: boolean) => (isChosen ? <Check /> : <span />)
  const types = typesIn(dialect).map((type) => ({
    key: type,
    label: type,
    icon: mark(type === current),
    onSelect: () => void edit(node, { kind: 'type', type }),
  }))
  // The type itself, null besides: what a reference leads to decides that for itself.
  const isOpen = declaredType(node.schema) === current && current !== 'null' && dialect !== 'swagger'
  if (!current || !isOpen) return types
  return [
    ...types,
    {
      key: 'nullable',
      label: `${current} | null`,
      icon: mark(mayBeNull(node.schema)),
      onSelect: () => void edit(node, { kind: 'null', dialect }),
    },
  ]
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
