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

export const findLiveColumn = ({ columns }: LiveTable, name: string): LiveColumn | undefined =>
  columns.find((column) => column.name.toLowerCase() === name.toLowerCase())

/** The entity with the column names of its live table, which may have "userId" for our "user_id". */
export function namedAsLive(entity: DataModelEntity, table: LiveTable | undefined): DataModelEntity {
  if (!table) return entity
  const { columns, compositePrimaryKey, compositeIndexes } = entity
  const liveNames = new Map(
    [physicalName, (name: string) => name.toLowerCase()].flatMap((keyOf) =>
      table.columns.map(({ name }) => [keyOf(name), name]),
    ),
  )
  const liveName = (name: string) => liveNames.get(name.toLowerCase()) ?? name
  return {
    ...entity,
    columns: columns.map((column) => ({ ...column, columnName: liveName(column.columnName) })),
    ...(compositePrimaryKey && { compositePrimaryKey: compositePrimaryKey.map(liveName) }),
    ...(compositeIndexes && {
      compositeIndexes: compositeIndexes.map((index) => ({ ...index, columns: index.columns.map(liveName) })),
    }),
  }
}
