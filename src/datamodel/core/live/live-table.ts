import type { DataModelEntity } from '../entities/entity'
import { physicalName } from '../entities/naming'

/** How a live database's catalogue names a table. */
export interface LiveTableName {
  schema?: string
  name: string
}

export interface LiveTable extends LiveTableName {
  columns: LiveColumn[]
}

export interface LiveColumn {
  name: string
  /** As the catalogue writes it, in any case. */
  dataType?: string
  nullable?: boolean
  isPrimaryKey: boolean
}

/** A foreign key that the database enforces. */
export interface LiveForeignKey {
  table: string
  column: string
  refTable: string
  refColumn: string
}

export const qualifiedTableName = ({ schema, name }: LiveTableName): string =>
  schema ? `${schema}.${name}` : name

/** By its name or its qualified one, in any case. */
export function findLiveTable<Table extends LiveTableName>(
  tables: readonly Table[],
  name: string,
): Table | undefined {
  const wanted = name.toLowerCase()
  return tables.find((table) =>
    [table.name, qualifiedTableName(table)].some((known) => known.toLowerCase() === wanted),
  )
}

/** In any case, or else by the name that we would give it: many databases have "userId" for our "user_id". */
export const findLiveColumn = ({ columns }: LiveTable, name: string): LiveColumn | undefined =>
  columns.find((column) => column.name.toLowerCase() === name.toLowerCase()) ??
  columns.find((column) => physicalName(column.name) === name)

/** The entity with the column names of its live table, as statements have to write them. */
export function namedAsLive(entity: DataModelEntity, table: LiveTable | undefined): DataModelEntity {
  if (!table) return entity
  const { columns, compositePrimaryKey, compositeIndexes } = entity
  const liveName = (name: string) => findLiveColumn(table, name)?.name ?? name
  return {
    ...entity,
    columns: columns.map((column) => ({ ...column, columnName: liveName(column.columnName) })),
    ...(compositePrimaryKey && { compositePrimaryKey: compositePrimaryKey.map(liveName) }),
    ...(compositeIndexes && {
      compositeIndexes: compositeIndexes.map((index) => ({ ...index, columns: index.columns.map(liveName) })),
    }),
  }
}
