/*
 * Draws one row of the field table and reports what is done in it. The schema is not kept here:
 * each control calls the shared handlers with the row's node, and the outcome comes back as a new
 * node in the props. Name and description go through a buffered input, which holds on to a text
 * that was refused. Rows are memoized with a comparison of their own, so an edit redraws only
 * those that look different. The data-row and data-cell attributes let rowAt find the row and the
 * control behind an event.
 */
import { type CSSProperties, memo, useEffect, useRef, useState } from 'react'
import { IconButton } from '../../ui-kit/icon-button'
import {
  Asterisk,
  ChevronRight,
  GripVertical,
  Link2,
  Plus,
  Repeat,
  Settings2,
  Trash2,
} from '../../ui-kit/icons'
import { fillLabel } from '../labels/fill-label'
import { type Dialect, mayBeNull } from '../model/dialect'
import type { SchemaTreeNode } from '../model/flatten-schema-tree'
import { compositionKeywords } from '../model/sub-schemas'
import { mayHoldFields, type RowEdit } from '../model/tree-edits'
import { declaredType, typeDetail, typeSummary } from '../model/tree-types'
import { BufferedInput } from './buffered-input'
import type { SchemaTreeLabels } from './schema-tree-labels'

/** One object for all rows, the same from one drawing to the next. */
export interface SchemaRowHandlers {
  labels: SchemaTreeLabels
  /** The table may be edited. */
  editable: boolean
  /**
   * Name and actions are drawn in any case; these three columns can be switched off.
   */
  columns: { type: boolean; required: boolean; description: boolean }
  /**
   * Not read by the row itself, but by the type menu, which offers its choices by it.
   */
  dialect: Dialect
  /** False when the edit was refused. */
  edit: (node: SchemaTreeNode, edit: RowEdit) => boolean
  /**
   * Whether a row is unfolded is read from its node, so this only asks the owner of that state to
   * change it.
   */
  toggle: (node: SchemaTreeNode) => void
  openMenu: (kind: 'type' | 'add', node: SchemaTreeNode, button: HTMLElement) => void
  /** Without it rows have no settings. */
  openSettings?: (node: SchemaTreeNode, button: HTMLElement) => void
}

interface SchemaRowProps {
  node: SchemaTreeNode
  /**
   * Written to data-row, from which rowAt reads it back as a number.
   */
  index: number
  handlers: SchemaRowHandlers
  /** The place in the frame around an unfolded reference. */
  frame?: 'first' | 'inner' | 'last'
  /**
   * On which side of this row a dragged one would land. It is only passed to the styles, as
   * data-drop.
   */
  dropLine?: 'above' | 'below'
}

export const SchemaRow = memo(function SchemaRow({ node, index, handlers, frame, dropLine }: SchemaRowProps) {
  const { labels, columns, edit, toggle, openMenu } = handlers
  const { key, depth, expandable, expanded, resolved, required } = node
  // Both have to agree: the table as a whole and this row, which may be read-only within an
  // editable table.
  const isEditable = handlers.editable && !node.readOnly
  // Only a property has a name to change and can be required. For other kinds of rows those
  // controls are drawn disabled.
  const isProperty = node.kind === 'property'
  const named = (label: string) => fillLabel(label, { name: key })
  // A schema that is just true or false has no room for a description, so that input is disabled.
  const isFlag = typeof node.value === 'boolean'

  return (
    <li
      aria-label={key || labels.title}
      className="kr-schema-row"
      data-row={index}
      data-frame={frame}
      data-drop={dropLine}
      onDragEnd={({ currentTarget }) => {
        // Once a drag has begun, the browser cancels the pointer and the grip hears no pointerup,
        // so the row is reset here. Otherwise it would stay draggable.
        currentTarget.draggable = false
      }}
      style={{ '--depth': depth } as CSSProperties}
    >
      <div className="kr-schema-name">
        {isEditable && node.sortable ? (
          <span
            role="img"
            className="kr-schema-grip"
            aria-label={named(labels.reorder)}
            title={labels.dragHint}
            onPointerDown={(event) => setDraggable(event.currentTarget, true)}
            onPointerUp={(event) => setDraggable(event.currentTarget, false)}
          >
            <GripVertical aria-hidden="true" />
          </span>
        ) : (
          <span className="kr-schema-grip" />
        )}
        {expandable ? (
          <button
            type="button"
            className="kr-schema-toggle"
            data-cell="toggle"
            aria-label={named(expanded ? labels.collapseField : labels.expandField)}
            aria-expanded={expanded}
            onClick={() => toggle(node)}
          >
            <ChevronRight className="kr-directional" aria-hidden="true" />
          </button>
        ) : (
          <span className="kr-schema-toggle" />
        )}
        <BufferedInput
          name={`${node.id} name`}
          data-cell="name"
          className="kr-schema-input kr-schema-code"
          value={key}
          placeholder="fieldName"
          ariaLabel={labels.fieldName}
          invalidHint={labels.invalidName}
          disabled={!isEditable || !isProperty}
          onCommit={(name) => edit(node, { kind: 'rename', name })}
        />
        {node.refName !== undefined && (
          <span className="kr-schema-badge" title={fillLabel(labels.reference, { name: node.refName })}>
            <Link2 aria-hidden="true" />
            <span>{node.refName}</span>
          </span>
        )}
        {node.recursive && (
          <span className="kr-schema-badge" data-warning title={labels.recursive}>
            <Repeat aria-hidden="true" />
            <span className="kr-visually-hidden">{labels.recursive}</span>
          </span>
        )}
      </div>
      {columns.type && (
        <div className="kr-schema-type">
          <TypeCell node={node} labels={labels} isEditable={isEditable} openMenu={openMenu} />
        </div>
      )}
      {columns.required && (
        <div className="kr-schema-required">
          <button
            type="button"
            data-cell="required"
            aria-pressed={required}
            aria-label={required ? labels.makeOptional : labels.makeRequired}
            title={required ? labels.required : labels.optional}
            disabled={!isEditable || !isProperty}
            onClick={() => edit(node, { kind: 'required', required: !required })}
          >
            <Asterisk aria-hidden="true" />
          </button>
        </div>
      )}
      {columns.description && (
        <div className="kr-schema-description">
          <BufferedInput
            name={`${node.id} description`}
            data-cell="description"
            className="kr-schema-input"
            // Beside a reference it speaks for this field alone.
            value={[node.schema, resolved].map(({ description }) => description).find(isText) ?? ''}
            placeholder={isFlag ? labels.boolean : labels.describe}
            ariaLabel={labels.description}
            disabled={!isEditable || isFlag}
            onCommit={(text) => {
              // The result of the edit is passed over: any text will do as a description, so the
              // input never shows it as refused.
              edit(node, { kind: 'describe', text })
              return true
            }}
          />
        </div>
      )}
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset is for what is filled in */}
      <div role="group" aria-label={labels.actions} className="kr-schema-actions">
        {handlers.openSettings && (
          <IconButton
            data-cell="advanced"
            icon={<Settings2 />}
            label={labels.advanced}
            aria-haspopup="dialog"
            onClick={(event) => handlers.openSettings!(node, event.currentTarget)}
          />
        )}
        {isEditable && (
          <IconButton
            data-cell="add"
            icon={<Plus />}
            label={labels.add}
            aria-haspopup="menu"
            disabled={!isProperty && !mayHoldFields(node)}
            onClick={(event) => openMenu('add', node, event.currentTarget)}
          />
        )}
        {isEditable && node.kind !== 'root' && (
          <DeleteButton name={key} labels={labels} onDelete={() => edit(node, { kind: 'delete' })} />
        )}
      </div>
    </li>
  )
}, isSameRow)

/**
 * An empty string counts as a text. An empty description beside a reference therefore hides the
 * target's, while a missing one lets it show.
 */
const isText = (value: unknown) => typeof value === 'string'

/**
 * The row is draggable only while the grip is held. If it were so all the time, selecting text in
 * its inputs with the mouse could start a drag. The grip has to sit inside an element with
 * data-row.
 */
function setDraggable(grip: HTMLElement, isDraggable: boolean) {
  grip.closest<HTMLElement>('[data-row]')!.draggable = isDraggable
}

interface TypeCellProps extends Pick<SchemaRowHandlers, 'labels' | 'openMenu'> {
  node: SchemaTreeNode
  isEditable: boolean
}

/**
 * Shows words for a schema that is true or false, plain text where nothing can be edited, and
 * otherwise the button that opens the type menu.
 */
function TypeCell({ node, labels, isEditable, openMenu }: TypeCellProps) {
  const { resolved, resolvedValue } = node
  // True allows any value and false allows none. The resolved value is asked, so a reference to
  // such a schema reads the same.
  if (typeof resolvedValue === 'boolean') return <span>{resolvedValue ? labels.any : labels.never}</span>
  const type = declaredType(resolved)
  // Asked only when there is a type, because typeSummary falls back to string and would claim a
  // type that the schema does not declare.
  const summary = type && typeSummary(resolved, labels.arrayOf)
  // An enum of open, paid and sent gives "open | paid | sent"; a string with the format email
  // gives "email".
  const detail = type && typeDetail(resolved)
  // A schema may be all alternatives, or a reference that leads nowhere: it needs no type beside them.
  const keyword = ['$ref', ...compositionKeywords].find((name) => resolved[name])
  if (!isEditable) {
    return (
      <span data-type={type} title={summary}>
        {summary ?? keyword ?? labels.any}
      </span>
    )
  }
  // The type comes first, then the keyword that stands in for it, such as $ref for a reference
  // that could not be followed, and last the invitation to choose one.
  const text = type ?? keyword ?? labels.selectType
  // A string with the format email reads "string email" and has the title "string: email". Without
  // a detail the title is the summary, which for a list also names the type of its items.
  return (
    <button
      type="button"
      data-cell="type"
      data-type={type}
      aria-haspopup="menu"
      aria-label={`${labels.type}: ${[text, detail].filter(Boolean).join(' ')}`}
      title={detail ? `${text}: ${detail}` : (summary ?? text)}
      onClick={(event) => openMenu('type', node, event.currentTarget)}
    >
      {text}
      {mayBeNull(resolved) && type && type !== 'null' && <i> | null</i>}
      {detail && <small> {detail}</small>}
    </button>
  )
}

interface DeleteButtonProps {
  name: string
  labels: SchemaTreeLabels
  onDelete: () => void
}

/**
 * In milliseconds, as it goes to setTimeout.
 */
const armedFor = 2600

/** Deletes when it is pressed a second time soon enough. */
function DeleteButton({ name, labels, onDelete }: DeleteButtonProps) {
  const [isArmed, setIsArmed] = useState(false)
  const button = useRef<HTMLButtonElement>(null)
  useEffect(() => {
    // The timer and the listeners exist only while the button is armed, so idle rows cost nothing.
    if (!isArmed) return
    const disarm = () => setIsArmed(false)
    const timer = setTimeout(disarm, armedFor)
    // These are heard in the capture phase because the scrolling of an inner element does not
    // bubble up to the window.
    const events = ['scroll', 'resize', 'visibilitychange']
    for (const event of events) window.addEventListener(event, disarm, true)
    // Not in the capture phase: that would hear of every element that loses the focus.
    window.addEventListener('blur', disarm)
    // Leaving the row with the pointer disarms as well, so a press after coming back arms it anew
    // instead of deleting.
    const row = button.current!.closest('[data-row]')!
    row.addEventListener('pointerleave', disarm)
    // Runs on disarming and when the row goes away. The capture flag has to match the one used for
    // adding, or the listeners would stay.
    return () => {
      row.removeEventListener('pointerleave', disarm)
      clearTimeout(timer)
      for (const event of events) window.removeEventListener(event, disarm, true)
      window.removeEventListener('blur', disarm)
    }
  }, [isArmed])
  return (
    <IconButton
      ref={button}
      data-cell="delete"
      variant={isArmed ? 'danger' : 'ghost'}
      icon={<Trash2 />}
      label={fillLabel(isArmed ? labels.confirmDelete : labels.delete, { name })}
      title={isArmed ? labels.confirm : labels.deleteField}
      onClick={() => {
        // The next item of a list moves up into this row.
        setIsArmed(!isArmed)
        // This is still the value from the last drawing, so disarming just before does not stop
        // the deletion. The first press finds false and only arms.
        if (isArmed) onDelete()
      }}
    />
  )
}

/**
 * The fields of a node that decide whether its row is drawn again. A new thing to show needs its
 * field here, unless one of these changes along with it. A row that is skipped also keeps its old
 * node in its callbacks, so a difference that edits depend on has to show up in these fields too.
 */
const shown: (keyof SchemaTreeNode)[] = [
  'id',
  'key',
  'value',
  'resolvedValue',
  'required',
  'expanded',
  'expandable',
  'depth',
  'readOnly',
  'sortable',
  'recursive',
  'refName',
]

/** The rows are made anew with each edit; most of them say the same as before. */
function isSameRow(before: SchemaRowProps, now: SchemaRowProps): boolean {
  // Compared by identity, which for value means the very same object: a schema that was rebuilt
  // with equal contents still redraws its row. New handlers redraw all rows, which is why they
  // have to stay the same object between drawings.
  return (
    shown.every((field) => before.node[field] === now.node[field]) &&
    before.index === now.index &&
    before.handlers === now.handlers &&
    before.frame === now.frame &&
    before.dropLine === now.dropLine
  )
}
