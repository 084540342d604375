/*
 * Builds the menu that a row opens from its type button or its add button. RowMenu picks the
 * entries by kind, and each entry, when selected, sends one RowEdit for the node through the
 * handlers' edit function. The menu changes nothing itself and reports its closing through
 * onClose.
 */
import { formatShortcut } from '../../platform/shortcuts/combo'
import { ContextMenu, type ContextMenuItem } from '../../ui-kit/context-menu'
import { Check } from '../../ui-kit/icons'
import { mayBeNull } from '../model/dialect'
import type { SchemaTreeNode } from '../model/flatten-schema-tree'
import { targetName } from '../model/ref-targets'
import { mayHoldFields } from '../model/tree-edits'
import { declaredType, typesIn } from '../model/tree-types'
import type { SchemaRowHandlers } from './schema-row'

/**
 * What has to be remembered while a menu is open: which of the two it is, the row it acts on and
 * where it stands.
 */
export interface OpenMenu {
  kind: 'type' | 'add'
  node: SchemaTreeNode
  x: number
  y: number
}

interface RowMenuProps extends OpenMenu {
  /** The references that a field can be. */
  targets: readonly string[]
  handlers: SchemaRowHandlers
  onClose: () => void
}

/** One menu for all rows, so that they stay light. */
export function RowMenu({ kind, node, x, y, targets, handlers, onClose }: RowMenuProps) {
  const { labels } = handlers
  return (
    <ContextMenu
      open
      onOpenChange={(open) => !open && onClose()}
      x={x}
      y={y}
      ariaLabel={kind === 'type' ? labels.type : labels.add}
      items={kind === 'type' ? typeItems(node, targets, handlers) : addItems(node, handlers)}
    />
  )
}

/**
 * Lists the plain types, then null besides the current type where that can be chosen, then the
 * references.
 */
function typeItems(
  node: SchemaTreeNode,
  targets: readonly string[],
  { edit, dialect, labels }: SchemaRowHandlers,
): ContextMenuItem[] {
  // Taken from what the row resolves to, so a reference to an object ticks object here and its
  // target in the submenu.
  const current = declaredType(node.resolved)
  const mark = (isChosen: boolean) => (isChosen ? <Check /> : <span />)
  const types = typesIn(dialect).map((type) => ({
    key: type,
    label: type,
    icon: mark(type === current),
    onSelect: () => void edit(node, { kind: 'type', type }),
  }))
  const schemas = {
    key: 'schema',
    label: labels.title,
    icon: <span />,
    separator: true,
    items: targets.map((target) => ({
      key: target,
      label: targetName(target),
      icon: mark(target === node.schema.$ref),
      onSelect: () => void edit(node, { kind: 'refer', target }),
    })),
  }
  // With nothing to refer to, the submenu is left out instead of opening empty.
  const named = targets.length > 0 ? [schemas] : []
  // The type itself, null besides: what a reference leads to decides that for itself.
  const isOpen = declaredType(node.schema) === current && current !== 'null' && dialect !== 'swagger'
  // Two undefined types are equal too, so isOpen alone would let a schema without a type through
  // and offer "undefined | null". On a reference the row's own type is undefined while the
  // resolved one is, say, object, which closes the entry.
  if (!current || !isOpen) return [...types, ...named]
  return [
    ...types,
    {
      key: 'nullable',
      label: `${current} | null`,
      icon: mark(mayBeNull(node.schema)),
      // The edit carries no direction, as editRow looks at the schema and switches to the
      // opposite.
      onSelect: () => void edit(node, { kind: 'null' }),
    },
    ...named,
  ]
}

/**
 * Adding below needs a property, whose key marks the place among its siblings; on other rows the
 * entry stays but is disabled. Adding inside is left out altogether where the row cannot hold
 * fields.
 */
function addItems(node: SchemaTreeNode, { edit, labels }: SchemaRowHandlers): ContextMenuItem[] {
  // Only displays the keys: pressing them is not handled in this menu.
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
