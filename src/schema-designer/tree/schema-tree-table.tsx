/*
 * Draws a schema as a list of rows and turns clicks, keys and drags into edits. `useSchemaTree`
 * holds the tree, and `flattenSchemaTree` makes from it the `nodes`, whose indexes the row keys,
 * frames, drop line and visible range share. A change to a field runs through `edit` or `move`
 * into `apply`, and `commit` says whether it changed anything. The new tree gives new nodes, and
 * the focus is sent to the row concerned. Rows outside the view are replaced by padding.
 */
import { type ReactNode, useMemo, useRef, useState } from 'react'
import type { JsonObject } from '../../base/record'
import { Button } from '../../ui-kit/button'
import { classNames } from '../../ui-kit/class-names'
import { EmptyState } from '../../ui-kit/empty-state'
import { Asterisk, ChevronsDownUp, ChevronsUpDown, ListTree, Plus } from '../../ui-kit/icons'
import { Popover } from '../../ui-kit/popover'
import { typedField } from '../../ui-kit/text-fields'
import { useVirtualRows } from '../../ui-kit/tree/use-virtual-rows'
import { SettingsPanel, settingsPopover } from '../form/settings-panel'
import { fillLabel } from '../labels/fill-label'
import { dialectOf } from '../model/dialect'
import { flattenSchemaTree, rowLimit, type SchemaTreeNode } from '../model/flatten-schema-tree'
import { type ReportError, runGuarded } from '../model/guard'
import { getAt } from '../model/paths'
import { refTargets } from '../model/ref-targets'
import { addField, editRow, placeOf, type RowEdit, type SchemaTree } from '../model/tree-edits'
import { framesOf } from './reference-frames'
import { type OpenMenu, RowMenu } from './row-menu'
import { SchemaRow, type SchemaRowHandlers } from './schema-row'
import type { SchemaTreeLabels } from './schema-tree-labels'
import { endOfBranch, useFieldDrag } from './use-field-drag'
import { useRowFocus } from './use-row-focus'
import { useRowKeys } from './use-row-keys'
import { useSchemaTree } from './use-schema-tree'
import { useTableKeys } from './use-table-keys'
import './schema-tree.css'

export interface SchemaTreeTableProps {
  schema: unknown
  /** @param field where it was typed, if it was */
  onChange: (schema: JsonObject, field?: string) => void
  labels: SchemaTreeLabels
  className?: string
  showType: boolean
  showRequired: boolean
  showDescription: boolean
  readOnly: boolean
  /** The ids of rows that are unfolded at first. */
  defaultExpanded?: Iterable<string>
  maxRows?: number
  /** What references point into; without it the schema itself. */
  document?: unknown
  renderSettings?: (node: SchemaTreeNode, fullSchema: unknown, edit: (edit: RowEdit) => void) => ReactNode
  onError?: ReportError
  strictExternalSchema: boolean
  /** False for an owner who takes back edits of this schema and of others in their order. */
  hasOwnUndo?: boolean
}

/**
 * In pixels. The visible range and the padding of the list are both reckoned with it, so each row
 * has to be this tall.
 */
const rowHeight = 34
/**
 * Edits that may come letter by letter. Just these pass the typed field on to `commit`; a delete
 * or a move goes without one.
 */
const typedKinds = new Set<RowEdit['kind']>(['rename', 'describe', 'replace'])

export function SchemaTreeTable(props: SchemaTreeTableProps) {
  const { schema, onChange, labels, readOnly, document, renderSettings, onError } = props
  const { showType, showRequired, showDescription } = props
  const { tree, setExpanded, commit, step } = useSchemaTree({
    received: schema,
    isStrict: props.strictExternalSchema,
    defaultExpanded: props.defaultExpanded,
    readOnly,
    onChange,
    onError,
  })
  const { root, expanded } = tree
  // As many as it takes to show a field that was just added.
  const [rowsWanted, setRowsWanted] = useState(0)
  // `rowsWanted` is 0 until a field is added to a full table, so the owner's limit holds at first.
  // With a limit of 5000 and a new field in row 6001, this gives 6001.
  const maxRows = Math.max(rowLimit(props.maxRows), rowsWanted)
  const { nodes, overflow } = useMemo(
    () => flattenSchemaTree({ root, document, expanded, maxRows, onError }),
    [root, document, expanded, maxRows, onError],
  )
  const frames = useMemo(() => framesOf(nodes), [nodes])
  // A key stays with its field when rows above come or go, and so an input keeps its draft and
  // focus. The index would not do.
  const keys = useRowKeys(nodes)

  const list = useRef<HTMLDivElement>(null)
  const { start, end, measure } = useVirtualRows(list, nodes.length, rowHeight)
  const { focusRow, handlers: focusHandlers } = useRowFocus(nodes, list, { start, measure, rowHeight })

  // Commits a tree and returns whether that changed anything. A field that was added gets the
  // focus in its name.
  function apply(next: SchemaTree, field?: string): boolean {
    const isChanged = commit(next, field)
    if (isChanged && next.added !== undefined) {
      // Counting the rows means flattening without a limit, so it is done just when the table is
      // full. Otherwise the new row might not be among those drawn, and could not take the focus.
      if (nodes.length >= maxRows) setRowsWanted(rowsUpTo(next, next.added, document))
      focusRow(next.added, 'name')
    }
    return isChanged
  }

  function edit(node: SchemaTreeNode, change: RowEdit): boolean {
    // An input may be left because its row went.
    if (getAt(root, node.path) === undefined) return false
    // The next focus is chosen before the commit, while the row is still found in `nodes`. After a
    // property comes the row behind its whole branch, as its children go with it; if there is
    // none, or for other kinds, the row above.
    if (change.kind === 'delete') {
      const at = nodes.findIndex(({ id }) => id === node.id)
      const next = node.kind === 'property' ? nodes[endOfBranch(nodes, at)] : undefined
      focusRow((next ?? nodes[at - 1])?.id, 'delete')
    }
    const field = typedKinds.has(change.kind) ? typedField() : undefined
    if (change.kind !== 'rename') return apply(editRow(tree, node, change), field)
    const name = change.name.trim()
    // An unchanged name returns true without an edit, and a blank one returns false. ` x ` is
    // trimmed to `x` first, so on a field named `x` it changes nothing.
    return name === node.key || (name !== '' && apply(editRow(tree, node, { kind: 'rename', name }), field))
  }

  // `target` is a place among the siblings. The focus follows the row just when the move was made;
  // an error in it is reported and counts as not moved.
  function move(node: SchemaTreeNode, target: number, cell?: string) {
    const action = () => apply(editRow(tree, node, { kind: 'move', target }))
    if (runGuarded('reorder', action, false, onError, node.parentPath)) focusRow(node.id, cell)
  }

  const [menu, setMenu] = useState<OpenMenu>()
  /** By the key of its row, which goes where the field goes. */
  const [settings, setSettings] = useState<{ row: number; anchor: HTMLElement }>()
  // Once the row is gone, `indexOf` gives -1 and there is no node at that index, so the settings
  // disappear with their row.
  const shownNode = settings && nodes[keys.indexOf(settings.row)]
  const hasSettings = renderSettings !== undefined
  const dialect = dialectOf(document)
  // The node must come from the current `nodes`; for another one there is no key.
  const rowOf = (node: SchemaTreeNode) => keys[nodes.findIndex(({ id }) => id === node.id)]!
  const latest = useRef({ edit, rowOf })
  // Renewed at each render. `edit` closes over the tree and rows of one render, so the memoized
  // handlers below go through this ref and do not work on an old state.
  latest.current = { edit, rowOf }
  const handlers = useMemo(
    (): SchemaRowHandlers => ({
      labels,
      editable: !readOnly,
      columns: { type: showType, required: showRequired, description: showDescription },
      dialect,
      edit: (node, change) => latest.current.edit(node, change),
      // Makes a new set instead of changing the old one, because the rows are recomputed when the
      // identity of `expanded` changes.
      toggle: ({ id }) =>
        setExpanded((ids) =>
          ids.has(id) ? new Set([...ids].filter((other) => other !== id)) : new Set(ids).add(id),
        ),
      openMenu(kind, node, button) {
        const { left, bottom } = button.getBoundingClientRect()
        setMenu({ kind, node, x: left, y: bottom })
      },
      openSettings: hasSettings
        ? (node, anchor) => {
            const row = latest.current.rowOf(node)
            // A second click on the button of the same row closes its settings; a click in another
            // row moves them there.
            setSettings((open) => (open?.row === row ? undefined : { row, anchor }))
          }
        : undefined,
    }),
    [labels, readOnly, showType, showRequired, showDescription, dialect, setExpanded, hasSettings],
  )

  // The drag names the row it was dropped on, and `placeOf` turns that into a place among
  // siblings.
  const { line, handlers: dragHandlers } = useFieldDrag(nodes, !readOnly, (dragged, target) =>
    move(dragged, placeOf(tree, target), 'name'),
  )
  // Without `step` the table leaves undo to its owner. Leaving `hasOwnUndo` out counts as true.
  const onKeyDown = useTableKeys({
    nodes,
    editable: !readOnly,
    dialect,
    edit: handlers.edit,
    toggle: handlers.toggle,
    step: props.hasOwnUndo === false ? undefined : step,
    focus: (node, cell) => focusRow(node.id, cell),
    // A step by keys is relative: from place 2, -1 asks for place 1.
    move: (node, by, cell) => move(node, placeOf(tree, node) + by, cell),
  })

  const isAnyOpen = expanded.size > 0
  // Closes everything if even one row is open. To open, it flattens with all branches unfolded and
  // collects the ids that can unfold, no further than `maxRows` reaches.
  function toggleAll() {
    if (isAnyOpen) return setExpanded(new Set())
    const all = flattenSchemaTree({ root, document, expanded, expandAll: true, maxRows, onError })
    setExpanded(new Set(all.nodes.filter(({ expandable }) => expandable).map(({ id }) => id)))
  }

  // Counts the fields of the top level alone, whatever is unfolded, and gives 0 when `properties`
  // is missing or null.
  const count =
    typeof root.properties === 'object' && root.properties ? Object.keys(root.properties).length : 0
  const addButton = (
    <Button size="xs" leadingIcon={<Plus />} disabled={readOnly} onClick={() => apply(addField(tree))}>
      {labels.add}
    </Button>
  )
  return (
    <section className={classNames('kr-schema-tree', props.className)} aria-label={labels.title}>
      <header>
        <h4>{labels.title}</h4>
        <span>{fillLabel(labels.count, { count })}</span>
        <Button
          size="xs"
          variant="ghost"
          leadingIcon={isAnyOpen ? <ChevronsDownUp /> : <ChevronsUpDown />}
          disabled={!nodes.some(({ expandable }) => expandable)}
          onClick={toggleAll}
        >
          {isAnyOpen ? labels.collapse : labels.expand}
        </Button>
        {addButton}
      </header>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: hears of what happens to the controls in it */}
      <div
        ref={list}
        tabIndex={-1}
        className="kr-schema-list"
        onScroll={measure}
        onKeyDown={onKeyDown}
        {...focusHandlers}
        {...dragHandlers}
      >
        <div className="kr-schema-row kr-schema-columns" aria-hidden="true">
          <span className="kr-schema-name">{labels.name}</span>
          {showType && <span className="kr-schema-type">{labels.type}</span>}
          {showRequired && (
            <span className="kr-schema-required" title={labels.required}>
              <Asterisk />
            </span>
          )}
          {showDescription && <span className="kr-schema-description">{labels.description}</span>}
          <span className="kr-schema-actions" />
        </div>
        <ul
          aria-label={labels.title}
          style={{ paddingBlock: `${start * rowHeight}px ${(nodes.length - end) * rowHeight}px` }}
        >
          {nodes.slice(start, end).map((node, at) => {
            // `at` counts from the first row drawn. Keys, frames and the drop line go by the place
            // in the whole list, so `start` is added.
            const index = start + at
            // A drop behind the last row has the line number `nodes.length`, which no row has, so
            // the last row draws it below itself.
            const isLast = index === nodes.length - 1
            return (
              <SchemaRow
                key={keys[index]}
                node={node}
                index={index}
                handlers={handlers}
                frame={frames[index]}
                dropLine={line === index ? 'above' : isLast && line === nodes.length ? 'below' : undefined}
              />
            )
          })}
        </ul>
        {nodes.length === 0 && (
          <EmptyState
            size="compact"
            icon={<ListTree />}
            title={labels.empty}
            description={labels.emptyHint}
            action={addButton}
          />
        )}
      </div>
      {overflow && (
        <p role="status" className="kr-schema-overflow">
          {fillLabel(labels.overflow, { count: maxRows })}
        </p>
      )}
      {shownNode && (
        <Popover
          key={settings.row}
          anchor={settings.anchor}
          onClose={() => setSettings(undefined)}
          className={settingsPopover}
          placement="bottom-end"
          ariaLabel={shownNode.key || labels.title}
        >
          <SettingsPanel title={shownNode.key || labels.title}>
            {renderSettings?.(shownNode, document ?? root, (change) => edit(shownNode, change))}
          </SettingsPanel>
        </Popover>
      )}
      {menu && (
        <RowMenu
          {...menu}
          targets={refTargets(document ?? root)}
          handlers={handlers}
          onClose={() => setMenu(undefined)}
        />
      )}
    </section>
  )
}

/**
 * How many rows it takes to include the one with this id, with no limit on the flattening. A row
 * at index 6000 gives 6001; an id that is not found gives 0, which leaves the usual limit in
 * force.
 */
function rowsUpTo({ root, expanded }: SchemaTree, id: string, document: unknown): number {
  const { nodes } = flattenSchemaTree({ root, document, expanded, maxRows: Number.MAX_SAFE_INTEGER })
  return nodes.findIndex((node) => node.id === id) + 1
}
