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

export const findLiveColumn = ({ columns }: LiveTable, name: string): LiveColumn | undefined =>
  columns.find((column) => column.name.toLowerCase() === name.toLowerCase())
