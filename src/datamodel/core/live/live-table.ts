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
