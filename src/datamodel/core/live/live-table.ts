/** How a live database's catalogue names a table. */
export interface LiveTableName {
  schema?: string
  name: string
  /** Of the texts in new tables, where a new column of this one would get another, as `LiveColumn` has it. */
  otherCollation?: string
}

export interface LiveTable extends LiveTableName {
  columns: LiveColumn[]
  /** The user has no right to see its columns: it is there, and nothing more can be said of it. */
  isHidden?: true
}

export interface LiveColumn {
  name: string
  /** As the catalogue writes it, in any case. */
  dataType?: string
  nullable?: boolean
  isPrimaryKey: boolean
  /** Of a text, as a definition names it: "COLLATE latin1_bin". A column that points here has to share it. */
  collation?: string
  /** False where no foreign key may point to: its values may repeat, or the table's engine knows none. */
  isReferable?: boolean
  /** The server keeps what its table once held, and refuses a change until it is told what becomes of that. */
  isVersioned?: true
  /** What a changed definition has to repeat, or it is lost: default, comment, how the value is generated. */
  attributes?: string
}

/** A foreign key that the database enforces. */
export interface LiveForeignKey {
  table: string
  column: string
  refTable: string
  refColumn: string
}

export interface LiveIndex {
  table: string
  columns: string[]
  unique: boolean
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
