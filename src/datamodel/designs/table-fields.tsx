import { Plus, Trash2, X } from 'lucide-react'
import { memo } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui-kit/button'
import { Checkbox } from '../../ui-kit/checkbox'
import { IconButton } from '../../ui-kit/icon-button'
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

export type Edit = (design: DatabaseDesign) => DatabaseDesign

interface TableFieldsProps {
  table: DesignTable
  /** Among the tables. */
  index: number
  /** Of all tables. */
  names: readonly string[]
  radioGroup: string
  disabled: boolean
  edit: (change: Edit) => void
  /** A field with a name got the focus; `rename` changes the design as it was then. */
  beginName: () => void
  rename: (change: Edit) => void
}

/** One table of a draft. */
export const TableFields = memo(function TableFields(props: TableFieldsProps) {
  const { table, index, names, disabled, edit, beginName, rename } = props
  const { t } = useTranslation()
  const { columns, indexes } = table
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
              {columnTitles.map((title) => (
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

const columnTitles = [
  'column',
  'type',
  'format',
  'key',
  'nullable',
  'unique',
  'references',
  'purpose',
] as const

interface ColumnFieldsProps extends TableFieldsProps {
  column: DesignColumn
  position: number
}

function ColumnFields(props: ColumnFieldsProps) {
  const { table, index, names, radioGroup, disabled, edit, beginName, rename, column, position } = props
  const { t } = useTranslation()
  const { name, type, format, primaryKey, nullable, unique, references, description } = column
  const place = `${table.name}.${name}`
  const change = (patch: Partial<DesignColumn>) =>
    edit((design) => updateColumn(design, index, position, patch))
  const nameOf = (title: (typeof columnTitles)[number]) => `${t(`database.design.${title}`)}: ${place}`

  return (
    <tr>
      <td>
        <TextInput
          size="xs"
          aria-label={nameOf('column')}
          disabled={disabled}
          value={name}
          onFocus={beginName}
          onChange={(event) =>
            rename((design) => updateColumn(design, index, position, { name: event.target.value }))
          }
        />
      </td>
      <td>
        <Choice
          label={nameOf('type')}
          value={type}
          options={columnTypes}
          disabled={disabled}
          onChange={(next) => change({ type: next as DesignColumn['type'] })}
        />
      </td>
      <td>
        <Choice
          isOptional
          label={nameOf('format')}
          value={format}
          options={columnFormats}
          disabled={disabled}
          onChange={(next) => change({ format: next })}
        />
      </td>
      <td>
        <input
          type="radio"
          name={radioGroup}
          aria-label={nameOf('key')}
          disabled={disabled}
          checked={primaryKey ?? false}
          onChange={() => change({ primaryKey: true, nullable: false, unique: false })}
        />
      </td>
      <td>
        <Checkbox
          aria-label={nameOf('nullable')}
          disabled={disabled || primaryKey}
          checked={!primaryKey && (nullable ?? true)}
          onChange={(event) => change({ nullable: event.target.checked })}
        />
      </td>
      <td>
        <Checkbox
          aria-label={nameOf('unique')}
          disabled={disabled || primaryKey}
          checked={!primaryKey && (unique ?? false)}
          onChange={(event) => change({ unique: event.target.checked })}
        />
      </td>
      <td>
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
      </td>
      <td>
        <LinesInput
          size="xs"
          spellCheck
          aria-label={nameOf('purpose')}
          disabled={disabled}
          value={description ?? ''}
          onChange={(event) => change({ description: event.target.value })}
        />
      </td>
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
  isOptional?: true
  disabled: boolean
  onChange: (value: string | undefined) => void
}

/** Also shows what a draft holds and can't stay. */
function Choice({ label, value, options, isOptional, disabled, onChange }: ChoiceProps) {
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
