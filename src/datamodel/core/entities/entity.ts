export type JsonType = 'string' | 'integer' | 'number' | 'boolean' | 'object' | 'array' | 'unknown'

/** One table of the model. */
export interface DataModelEntity {
  /** Unique in its list: "schema:Pet", "request:POST /pets", "response:GET /pets:200:item", "junction:pets_tags". */
  id: string
  name: string
  /** As derived; `tableNameOf` knows what the user typed instead. */
  tableName: string
  /** The table name is written schema.table, as a live database names it. */
  isQualified?: true
  source: 'schema' | 'request' | 'response' | 'junction'
  /** The operation whose body it is: "POST /pets". */
  ref?: string
  description?: string
  columns: EntityColumn[]
  compositePrimaryKey?: string[]
  compositeIndexes?: CompositeIndex[]
  junction?: JunctionInfo
}

export interface EntityColumn {
  /** The property as the schema names it. */
  name: string
  columnName: string
  jsonType: JsonType
  format?: string
  maxLength?: number
  primaryKey: boolean
  nullable: boolean
  unique: boolean
  /** The entity that the column points to. */
  refEntityId?: string
  /** The type that the key there has in a live database, as `integerSize` knows it. */
  liveKeyType?: string
  enumValues?: (string | number | boolean)[]
  /** The schema allows more values than `enumValues` holds. */
  hasMoreValues?: true
  description?: string
  example?: unknown
  defaultValue?: unknown
}

export interface CompositeIndex {
  columns: string[]
  unique: boolean
  reason: string
  name?: string
}

interface JunctionInfo {
  table: string
  leftTable: string
  rightTable: string
  /** The array properties that made the link: "schema:Pet#tags". */
  derivedFrom: string[]
}

/** Table names that the user typed, by entity id. */
export type TableOverrides = Readonly<Record<string, string>>

export const tableNameOf = ({ id, tableName }: DataModelEntity, overrides: TableOverrides = {}): string =>
  (Object.hasOwn(overrides, id) && overrides[id]!.trim()) || tableName

export const keyColumns = ({ columns }: DataModelEntity): EntityColumn[] =>
  columns.filter(({ primaryKey }) => primaryKey)

/** The column that others point to. */
export const keyColumnName = (entity: DataModelEntity): string => keyColumns(entity)[0]?.columnName ?? 'id'
