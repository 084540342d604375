/*
 * Shows one entity: its name and source, a field for the physical table name, SQL buttons and one
 * of four views. The parent owns the view and the typed name. Typing reports each keystroke
 * through onTableName, while onNamed goes through a HeldEdit so that it comes for a finished name.
 * The SQL is worked out once and serves both the buttons and the DDL view; the sample view works
 * out its own rows, for the table and the CSV alike.
 */
import { useEffect, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { HeldEdit } from '../../base/held-edits'
import { plainMarkdown } from '../../base/plain-markdown'
import { downloadCsv } from '../../platform/files/download'
import { sanitizeFileName } from '../../platform/files/file-name'
import { Button } from '../../ui-kit/button'
import { Download, KeyRound } from '../../ui-kit/icons'
import { SegmentedControl } from '../../ui-kit/segmented-control'
import { TextInput } from '../../ui-kit/text-input'
import type { DataModelEntity, EntityColumn } from '../core/entities/entity'
import type { DialectId } from '../core/sql/dialects'
import { LiveTableView } from '../live/live-table-view'
import { entitySql } from '../model-sql'
import { SqlButtons } from '../sql-buttons'
import { alignedSampleRows } from './aligned-sample-rows'
import { EntitySourceChip } from './entity-source-chip'

/**
 * These values are also the options of the switch and the conditions of the view area, so a new
 * one needs an entry in both.
 */
export type EntityView = 'columns' | 'ddl' | 'sample' | 'live'

export interface EntityDetailProps {
  entity: DataModelEntity
  /**
   * The whole set, as the SQL and the sample rows of one entity can depend on the tables it refers
   * to.
   */
  entities: readonly DataModelEntity[]
  dialect: DialectId
  view: EntityView
  onView: (view: EntityView) => void
  /** Absent while a saved design names the tables. */
  onTableName?: (name: string) => void
  /** The user has typed a whole name. */
  onNamed: (entityId: string) => void
  /** What the user typed; the derived name stands in the empty field. */
  typedName: string | undefined
}

export function EntityDetail({
  entity,
  entities,
  dialect,
  view,
  onView,
  onTableName,
  onNamed,
  typedName,
}: EntityDetailProps) {
  const { t } = useTranslation()
  const end = useRef(() => {})
  // The HeldEdit below is made once and lives as long as the component. Going through this ref, it
  // calls the onNamed of the latest render and not that of the first one.
  end.current = () => onNamed(entity.id)
  // Whoever saves wants the name that stands there, but no half one.
  const [naming] = useState(() => new HeldEdit(() => end.current()))
  // Leaving the entity or closing the view may come before the field loses focus, so a held name
  // is flushed on unmount as well.
  useEffect(() => () => naming.flush(), [naming])
  // Keystrokes render this component again; the SQL is written anew when the dialect or the
  // entities change, not for a mere switch of the view.
  const sql = useMemo(() => entitySql(dialect, entity, entities), [dialect, entity, entities])
  return (
    <div className="kr-entity-detail">
      <header>
        <h2>{entity.name}</h2>
        <EntitySourceChip entity={entity} />
      </header>
      <div className="kr-entity-tools">
        <label>
          {t('database.model.tableLabel')}
          <TextInput
            size="xs"
            aria-label={t('database.model.physicalTableAria')}
            value={typedName ?? entity.tableName}
            placeholder={entity.tableName}
            readOnly={!onTableName}
            onChange={({ target }) => {
              // The parent has the new text at once and sends it back as typedName. An emptied
              // field comes back as '', which ?? keeps, so the field stays empty and shows the
              // placeholder instead of filling itself again.
              onTableName?.(target.value)
              naming.hold()
              naming.rest()
            }}
            onBlur={() => naming.flush()}
          />
        </label>
        <SqlButtons sql={sql} name={entity.tableName} downloadLabel={<bdi dir="ltr">.sql</bdi>} />
        <SegmentedControl
          ariaLabel={t('database.model.entityViewAria')}
          value={view}
          onValueChange={(next) => onView(next as EntityView)}
          options={[
            { value: 'columns', label: t('database.model.viewColumns') },
            { value: 'ddl', label: t('database.model.viewDdl') },
            { value: 'sample', label: t('database.model.viewSample') },
            { value: 'live', label: t('database.model.viewLive') },
          ]}
        />
      </div>
      <div className="kr-entity-view">
        {view === 'columns' && <ColumnTable columns={entity.columns} />}
        {view === 'ddl' && <pre dir="ltr">{sql}</pre>}
        {view === 'sample' && <SampleTable entity={entity} entities={entities} />}
        {view === 'live' && <LiveTableView entity={entity} entities={entities} />}
      </div>
    </div>
  )
}

/** "ref → User", "uuid", "string(20)". */
function entityTypeLabel({ refEntityId, format, jsonType, maxLength }: EntityColumn): string {
  // Takes the prefix off a schema's id: 'schema:User' becomes 'ref → User'. An id with another
  // prefix is shown whole.
  if (refEntityId !== undefined) return `ref → ${refEntityId.replace(/^schema:/, '')}`
  // The format wins over the JSON type, so a string with format uuid reads 'uuid'. A length that
  // is missing or 0 adds no brackets.
  return (format ?? jsonType) + (maxLength ? `(${maxLength})` : '')
}

/**
 * A primary key that is also a reference gets the key icon and no FK, but its type still reads
 * 'ref → …'. The column name is the React key of a row, so it has to be unique within the entity.
 */
function ColumnTable({ columns }: { columns: EntityColumn[] }) {
  const { t } = useTranslation()
  return (
    <table>
      <thead>
        <tr>
          <th>{t('database.model.colColumn')}</th>
          <th>{t('database.model.colType')}</th>
          <th>{t('database.model.colKey')}</th>
          <th>{t('database.model.colNullable')}</th>
          <th>{t('database.model.colDescription')}</th>
        </tr>
      </thead>
      <tbody>
        {columns.map((column) => (
          <tr key={column.columnName}>
            <td>
              <code>{column.columnName}</code>
            </td>
            <td>
              <code>{entityTypeLabel(column)}</code>
            </td>
            <td>
              {column.primaryKey && <KeyRound aria-label={t('database.model.primaryKey')} />}
              {!column.primaryKey && column.refEntityId !== undefined && <b>FK</b>}
            </td>
            <td>{t(column.nullable ? 'database.model.yes' : 'database.model.no')}</td>
            <td>
              <bdi>{plainMarkdown(column.description ?? '')}</bdi>
            </td>
          </tr>
        ))}
      </tbody>
    </table>
  )
}

function SampleTable({ entity, entities }: Pick<EntityDetailProps, 'entity' | 'entities'>) {
  const { t } = useTranslation()
  // The download takes these same rows, so the file holds what the table shows. Each row needs as
  // many values as there are columns, since a cell finds its key by position.
  const { columns, rows } = useMemo(() => alignedSampleRows(entity, entities), [entity, entities])
  return (
    <>
      <Button
        size="xs"
        leadingIcon={<Download />}
        onClick={() => downloadCsv(`${sanitizeFileName(`${entity.tableName}_sample`)}.csv`, columns, rows)}
      >
        {t('database.model.downloadCsv')}
      </Button>
      <table>
        <thead>
          <tr>
            {columns.map(({ key }) => (
              <th key={key}>{key}</th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.map((row, number) => (
            <tr key={number}>
              {row.map((value, index) => (
                <td key={columns[index]!.key}>{value === null ? <i>NULL</i> : String(value)}</td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </>
  )
}
