/*
 * Renders the form for one table of a draft, with a row for each column. It keeps no state: each
 * input hands a function from design to design to the caller, either through edit or, for names,
 * through rename after beginName. columnTitles sets the order of both the header and the cells, so
 * the two can't drift apart. Choice wraps the select boxes and turns their empty option into
 * undefined.
 */
import { memo, type ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui-kit/button'
import { Checkbox } from '../../ui-kit/checkbox'
import { IconButton } from '../../ui-kit/icon-button'
import { Plus, Trash2, X } from '../../ui-kit/icons'
import { LinesInput } from '../../ui-kit/lines-input'
import { NativeSelect } from '../../ui-kit/native-select'
import { TextInput } from '../../ui-kit/text-input'
import {
  columnFormats,
  columnTypes,
  type DatabaseDesign,
  type DesignColumn,
  type DesignTable,
} from '../core/design/database-design'
import {
  referenceTo,
  updateColumn,
  updateTable,
  withNewColumn,
  withoutColumn,
} from '../core/design/edit-design'

/**
 * Gets a design and returns the changed one, so that the caller decides which state of the draft
 * it applies to.
 */
export type Edit = (design: DatabaseDesign) => DatabaseDesign

interface TableFieldsProps {
  table: DesignTable
  /** Among the tables. */
  index: number
  /** Of all tables. */
  names: readonly string[]
  /**
   * Browsers let one radio button be checked among those that share a name, so each table needs a
   * group of its own. With a shared one, choosing a key here would uncheck the key of another
   * table.
   */
  radioGroup: string
  disabled: boolean
  /**
   * For all changes but those of names. Each one builds on the design that the caller passes in.
   */
  edit: (change: Edit) => void
  /** A field with a name got the focus; `rename` changes the design as it was then. */
  beginName: () => void
  /**
   * Each keystroke starts again from the design at the time of focus. Typing "ab" over "x"
   * therefore changes "x" to "a" and then "x" to "ab", never "a" to "ab". This needs beginName to
   * have run first, which the focus handlers see to.
   */
  rename: (change: Edit) => void
}

/** One table of a draft. */
export const TableFields = memo(function TableFields(props: TableFieldsProps) {
  // memo compares the props one by one, so editing one table spares the others only as long as
  // names and the callbacks keep their identity.
  const { table, index, names, disabled, edit, beginName, rename } = props
  const { t } = useTranslation()
  const { columns, indexes } = table
  // Lays the patch over the table as it was rendered and puts the result in its place by index.
  // The name field instead starts from the table in the design that it is given, since rename
  // works on an earlier state.
  const change = (patch: Partial<DesignTable>) =>
    edit((design) => updateTable(design, index, { ...table, ...patch }))

  return (
    <section className="kr-design-table" aria-label={table.name}>
      <header>
        <label>
          {t('database.design.table')}
          <TextInput
            size="xs"
            disabled={disabled}
            value={table.name}
            onFocus={beginName}
            onChange={({ target: { value: name } }) =>
              rename((design) => updateTable(design, index, { ...design.tables[index]!, name }))
            }
          />
        </label>
        <label>
          {t('database.design.purpose')}
          <LinesInput
            size="xs"
            spellCheck
            disabled={disabled}
            value={table.description ?? ''}
            onChange={(event) => change({ description: event.target.value })}
          />
        </label>
        <Button
          size="xs"
          variant="ghost"
          leadingIcon={<Trash2 />}
          disabled={disabled || names.length === 1}
          title={names.length === 1 ? t('database.design.lastTable') : undefined}
          onClick={() => edit((design) => ({ ...design, tables: design.tables.toSpliced(index, 1) }))}
        >
          {t('database.design.deleteTable')}
        </Button>
      </header>
      <div className="kr-design-columns">
        <table>
          <thead>
            <tr>
              {Object.values(columnTitles).map((title) => (
                <th key={title}>{t(`database.design.${title}`)}</th>
              ))}
              <th />
            </tr>
          </thead>
          <tbody>
            {columns.map((column, position) => (
              <ColumnFields key={position} {...props} column={column} position={position} />
            ))}
          </tbody>
        </table>
      </div>
      <footer>
        <Button
          size="xs"
          leadingIcon={<Plus />}
          disabled={disabled}
          onClick={() => change(withNewColumn(table))}
        >
          {t('database.design.addColumn')}
        </Button>
        {indexes.length > 0 && <span>{t('database.design.indexes')}</span>}
        {indexes.map((each, position) => {
          // A unique index on a and b reads "UNIQUE (a, b)", a plain one "(a, b)".
          const text = `${each.unique ? 'UNIQUE ' : ''}(${each.columns.join(', ')})`
          return (
            <code key={position}>
              {text}
              <IconButton
                icon={<X />}
                size="xs"
                label={t('database.design.removeIndex', { name: each.columns.join(', ') })}
                disabled={disabled}
                onClick={() => change({ indexes: indexes.toSpliced(position, 1) })}
              />
            </code>
          )
        })}
      </footer>
    </section>
  )
})

/** What people choose of a column, in this order. Its length comes from a model, or from the key that it points to. */
const columnTitles = {
  name: 'column',
  type: 'type',
  format: 'format',
  primaryKey: 'key',
  nullable: 'nullable',
  unique: 'unique',
  references: 'references',
  description: 'purpose',
} as const satisfies Record<Exclude<keyof DesignColumn, 'maxLength'>, string>
type ColumnField = keyof typeof columnTitles
/**
 * Object.keys and Object.values go through the titles in the same order, so the cells of a row
 * line up with the header. A new field needs only its title here and its cell in ColumnFields.
 */
const columnFields = Object.keys(columnTitles) as ColumnField[]

interface ColumnFieldsProps extends TableFieldsProps {
  column: DesignColumn
  /**
   * Index in the columns of the table, and also the React key of the row. A key made from the name
   * would change with each keystroke, remount the input and lose the focus.
   */
  position: number
}

function ColumnFields(props: ColumnFieldsProps) {
  const { table, index, names, radioGroup, disabled, edit, beginName, rename, column, position } = props
  const { t } = useTranslation()
  const { name, type, format, primaryKey, nullable, unique, references, description } = column
  // Makes the labels for screen readers distinct: the field title is followed by, say,
  // "orders.id".
  const place = `${table.name}.${name}`
  // Patches the column at this position in the design that edit passes in, so it takes nothing but
  // the patch from this render.
  const change = (patch: Partial<DesignColumn>) =>
    edit((design) => updateColumn(design, index, position, patch))
  const nameOf = (field: ColumnField) => `${t(`database.design.${columnTitles[field]}`)}: ${place}`

  // The Record type demands a cell for each titled field. Making a column the key also sets
  // nullable and unique to false, and both boxes are then disabled and shown unchecked. Otherwise
  // a missing nullable shows as checked and a missing unique as unchecked. A table isn't offered
  // as a target for its own references, and a chosen target goes through referenceTo, which may
  // patch more than that one field.
  const cells: Record<ColumnField, ReactNode> = {
    name: (
      <TextInput
        size="xs"
        aria-label={nameOf('name')}
        disabled={disabled}
        value={name}
        onFocus={beginName}
        onChange={(event) =>
          rename((design) => updateColumn(design, index, position, { name: event.target.value }))
        }
      />
    ),
    type: (
      <Choice
        label={nameOf('type')}
        value={type}
        options={columnTypes}
        disabled={disabled}
        onChange={(next) => change({ type: next as DesignColumn['type'] })}
      />
    ),
    format: (
      <Choice
        isOptional
        label={nameOf('format')}
        value={format}
        options={columnFormats}
        disabled={disabled}
        onChange={(next) => change({ format: next })}
      />
    ),
    primaryKey: (
      <input
        type="radio"
        name={radioGroup}
        aria-label={nameOf('primaryKey')}
        disabled={disabled}
        checked={primaryKey ?? false}
        onChange={() => change({ primaryKey: true, nullable: false, unique: false })}
      />
    ),
    nullable: (
      <Checkbox
        aria-label={nameOf('nullable')}
        disabled={disabled || primaryKey}
        checked={!primaryKey && (nullable ?? true)}
        onChange={(event) => change({ nullable: event.target.checked })}
      />
    ),
    unique: (
      <Checkbox
        aria-label={nameOf('unique')}
        disabled={disabled || primaryKey}
        checked={!primaryKey && (unique ?? false)}
        onChange={(event) => change({ unique: event.target.checked })}
      />
    ),
    references: (
      <Choice
        isOptional
        label={nameOf('references')}
        value={references}
        options={names.filter((each) => each !== table.name)}
        disabled={disabled}
        onChange={(next) =>
          edit((design) => updateColumn(design, index, position, referenceTo(design, next)))
        }
      />
    ),
    description: (
      <LinesInput
        size="xs"
        spellCheck
        aria-label={nameOf('description')}
        disabled={disabled}
        value={description ?? ''}
        onChange={(event) => change({ description: event.target.value })}
      />
    ),
  }

  // The last cell, with the delete button, stands under the empty header cell that follows the
  // titles.
  return (
    <tr>
      {columnFields.map((field) => (
        <td key={field}>{cells[field]}</td>
      ))}
      <td>
        <IconButton
          icon={<X />}
          size="xs"
          label={t('database.design.deleteColumn', { name })}
          disabled={disabled}
          onClick={() =>
            edit((design) => updateTable(design, index, withoutColumn(design.tables[index]!, position)))
          }
        />
      </td>
    </tr>
  )
}

interface ChoiceProps {
  label: string
  value: string | undefined
  options: readonly string[]
  /**
   * Adds the empty option, the one way to clear a value. Leave it out for fields that must have
   * one.
   */
  isOptional?: true
  disabled: boolean
  /**
   * Gets undefined, not an empty string, for the empty option, so that an optional field is unset.
   */
  onChange: (value: string | undefined) => void
}

/** Also shows what a draft holds and can't stay. */
function Choice({ label, value, options, isOptional, disabled, onChange }: ChoiceProps) {
  // A value outside the options is put in front: "c" with the options a and b gives c, a, b.
  // Without it the select would have no option that matches the draft and would hide what the
  // draft holds. An empty or missing value adds nothing.
  const known = !value || options.includes(value) ? options : [value, ...options]
  return (
    <NativeSelect
      size="xs"
      fluid
      aria-label={label}
      disabled={disabled}
      value={value ?? ''}
      onChange={(event) => onChange(event.target.value || undefined)}
    >
      {isOptional && <option value="">—</option>}
      {known.map((option) => (
        <option key={option}>{option}</option>
      ))}
    </NativeSelect>
  )
}
