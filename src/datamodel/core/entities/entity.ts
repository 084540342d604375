import type { JsonObject } from '../../../base/record'
import type { LiveColumn } from '../live/live-table'
import { withoutEmoji } from './naming'

export type JsonType = 'string' | 'integer' | 'number' | 'boolean' | 'object' | 'array' | 'unknown'

/** One table of the model. */
export interface DataModelEntity {
  /** Unique in its list: "schema:Pet", "request:POST /pets", "response:GET /pets:200:item", "junction:pets_tags". */
  id: string
  name: string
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
  /** Two references that say all about a row; whether each pair stands there once, the document doesn't tell. */
  repeatablePair?: string[]
  junction?: JunctionInfo
}

/** What finds the live table of an entity. */
export type NamedTable = Pick<DataModelEntity, 'id' | 'name' | 'tableName'>

export interface EntityColumn {
  /** The property as the schema names it. */
  name: string
  columnName: string
  jsonType: JsonType
  format?: string
  maxLength?: number
  /** What else the schema says of its values, such as a pattern or the smallest number. */
  limits?: JsonObject
  primaryKey: boolean
  /** A key that the schema does not have: it is there so that others can point to it. */
  isAdded?: true
  nullable: boolean
  unique: boolean
  /** The entity that the column points to. */
  refEntityId?: string
  /** The entity whose records the column lists. */
  listedEntityId?: string
  /** The key there, where a live database has it: the column takes its type. */
  liveKey?: LiveColumn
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

export function withTableNames(
  entities: readonly DataModelEntity[],
  typed: TableOverrides,
): DataModelEntity[] {
  return entities.map((entity) => {
    const tableName = Object.hasOwn(typed, entity.id) && withoutEmoji(typed[entity.id]!.trim())
    if (!tableName || tableName === entity.tableName) return entity
    return { ...entity, tableName, isQualified: undefined }
  })
}

export const keyColumns = ({ columns }: DataModelEntity): EntityColumn[] =>
  columns.filter(({ primaryKey }) => primaryKey)

/** The column that others point to. */
export const keyColumnName = (entity: DataModelEntity): string => keyColumns(entity)[0]?.columnName ?? 'id'

/** "created_at" and the like. */
export const isAuditColumn = (name: string): boolean =>
  /^(?:created|updated|deleted)_(?:at|on)$|^(?:create|update)_(?:time|date)$|^last_update$/i.test(name)
