/*
 * Fits an entity's single key column to the primary key of its live table when that goes by
 * another name. Entities with no key or several, and tables without a primary key, come back
 * unchanged.
 */
import { type DataModelEntity, type EntityColumn, type JsonType, keyColumns } from '../entities/entity'
import { physicalName } from '../entities/naming'
import { jsonSchemaForSqlType } from '../sql/sql-types'
import { findLiveColumn, type LiveColumn, type LiveTable } from './live-table'

/** Where the table has a key of its own, the model's "id" is that one: it needs no second. */
export function withLiveKey(entity: DataModelEntity, table: LiveTable): DataModelEntity {
  const [key, ...others] = keyColumns(entity)
  const liveKeys = table.columns.filter(({ isPrimaryKey }) => isPrimaryKey)
  if (!key || others.length > 0 || liveKeys.length === 0 || findLiveColumn(table, key.columnName))
    return entity
  const columns = entity.columns.flatMap((column) => {
    if (column !== key) return [column]
    // Several live key columns can't be matched to one: an added key is dropped, a modeled one
    // stays.
    return liveKeys.length === 1 ? [asLiveKey(entity, column, liveKeys[0]!)] : column.isAdded ? [] : [column]
  })
  return { ...entity, columns }
}

function asLiveKey({ columns }: DataModelEntity, key: EntityColumn, { name, dataType }: LiveColumn) {
  const { type, format, maxLength } = jsonSchemaForSqlType(dataType)
  const kind = { jsonType: type as JsonType, format: format as string, maxLength: maxLength as number }
  if (key.isAdded) return { ...key, ...kind, columnName: name }
  // A modeled key takes just the live name, and only if the types agree and no column has that
  // name yet: with "customer_id" modeled beside "id", renaming would make two of it.
  const isModeled = columns.some(({ columnName }) => physicalName(columnName) === physicalName(name))
  return !isModeled && type === key.jsonType ? { ...key, columnName: name } : key
}
