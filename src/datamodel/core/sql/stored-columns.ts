import { type DataModelEntity, type EntityColumn, keyColumns } from '../entities/entity'
import { type DialectId, sqlDialects } from './dialects'
import { integerSize } from './sql-types'

/** A column as the database holds it: its table's other columns have a say in that. */
export interface StoredColumn {
  column: EntityColumn
  type: string
  /** Where the column can't have that of its table. */
  collation?: string
  /** The key that the database numbers itself. */
  isIdentity: boolean
  isNullable: boolean
}

/** The characters that an index of MySQL holds. */
const longestIndex = 768

export const lengthOf = (type: string): number => Number(/\((\d+)/.exec(type)?.[1] ?? 0)

/** The columns of the table's key. */
export const primaryKeyNames = (entity: DataModelEntity): string[] =>
  entity.compositePrimaryKey?.length
    ? entity.compositePrimaryKey
    : keyColumns(entity).map(({ columnName }) => columnName)

export function storedColumns(dialectId: DialectId, entity: DataModelEntity): StoredColumn[] {
  const dialect = sqlDialects[dialectId]
  const key = primaryKeyNames(entity)
  const lists = [key, ...(entity.compositeIndexes ?? []).map(({ columns }) => columns)]
  /** The characters that the column may take in its indexes; none for one without. */
  const roomFor = ({ columnName, unique, refEntityId }: EntityColumn): number | undefined => {
    const shares = lists.filter((list) => list.includes(columnName)).map(({ length }) => length)
    if (unique || refEntityId !== undefined) shares.push(1)
    if (shares.length === 0) return
    return dialectId === 'mysql' ? Math.floor(longestIndex / Math.max(...shares)) : longestIndex
  }

  const stored = entity.columns.map((column): StoredColumn => {
    const isKey = key.includes(column.columnName)
    const isIdentity =
      isKey && key.length === 1 && column.jsonType === 'integer' && column.refEntityId === undefined
    const { dataType, collation } = column.liveKey ?? {}
    // What stands in a live key fits an index.
    if (dataType)
      return { column, type: keyType(dataType), collation, isIdentity, isNullable: column.nullable && !isKey }
    const type = dialect.columnType(isIdentity ? { ...column, format: 'int64' } : column)
    const room = roomFor(column)
    const isIndexable =
      room === undefined || (!isUnbounded(type) && (!/CHAR/.test(type) || lengthOf(type) <= room))
    const storedType = isIndexable
      ? type
      : dialect.columnType({ jsonType: 'string', maxLength: Math.min(255, room) })
    return {
      column,
      type: storedType,
      ...(isText(storedType) && lettersOf(dialectId, column, collation)),
      isIdentity,
      isNullable: !isKey && (column.nullable || (dialectId === 'oracle' && canBeEmpty(column))),
    }
  })
  if (dialectId === 'mysql') fitRow(stored, (column) => roomFor(column) !== undefined)
  return stored
}

/** Oracle keeps an empty text as NULL. */
const canBeEmpty = ({ jsonType, format, enumValues }: EntityColumn): boolean =>
  jsonType === 'string' && format === undefined && (!enumValues || enumValues.includes(''))

/** A database may know no other letters than those of its own country, and would keep question marks. */
function lettersOf(
  dialectId: DialectId,
  { enumValues = [] }: EntityColumn,
  collation?: string,
): Pick<StoredColumn, 'collation'> {
  if (collation) return { collation }
  const isForeign = dialectId === 'mysql' && /[^ -~]/.test(enumValues.join(''))
  return isForeign ? { collation: 'CHARACTER SET utf8mb4' } : {}
}

/** What a column has to be to hold such a key. */
const keyType = (liveType: string): string =>
  integerSize(liveType) ?? (liveType.includes("'") ? liveType : liveType.toUpperCase())

export const isText = (type: string): boolean => /CHAR|TEXT|ENUM/i.test(type)

/** No database puts these into an index. */
const isUnbounded = (type: string): boolean => /^(?:TEXT|JSON|CLOB|BLOB)$|\(MAX\)/.test(type)

/** The bytes that MySQL allows a row. */
export const longestRow = 65_000

/** What a column takes of them. */
export function rowBytes(type: string, collation = ''): number {
  const width = /SET (?:latin|ascii|binary)/.test(collation) ? 1 : 4
  return /CHAR|BINARY/i.test(type) ? width * lengthOf(type) + 2 : 12
}

/** Moves the longest texts out of a row that would be too long: MySQL keeps no more than a pointer to a TEXT there. */
function fitRow(stored: StoredColumn[], isIndexed: (column: EntityColumn) => boolean) {
  const bytes = ({ type }: StoredColumn) => rowBytes(type)
  let total = stored.reduce((sum, column) => sum + bytes(column), 0)
  if (total <= longestRow) return
  const movable = stored
    .filter(({ column, type }) => type.startsWith('VARCHAR') && !isIndexed(column))
    .toReversed()
    .sort((a, b) => lengthOf(b.type) - lengthOf(a.type))
  for (const column of movable) {
    total -= bytes(column)
    column.type = 'TEXT'
    total += bytes(column)
    if (total <= longestRow) return
  }
}
