import type { DataModelEntity, EntityColumn } from '../entities/entity'
import { clampRowCount, columnValues } from '../sample-rows'
import { comparedText, type DialectId, sqlStringLiteral } from './dialects'
import { lengthOf, primaryKeyNames, type StoredColumn, storedColumns } from './stored-columns'
import type { TablePlan } from './table-plan'

interface SampleInserts {
  /** With their end marks. */
  statements: string[]
  rowCount: number
}

/** Rows that fit the tables of the plan and each other. Link tables stay empty. */
export function sampleInserts(plan: TablePlan, count: number): SampleInserts {
  const keys: WrittenKeys = new Map()
  const statements: string[] = []
  let rowCount = 0
  for (const entity of plan.order) {
    if (entity.source === 'junction' || plan.twinOf(entity)) continue
    const rows = rowsOf(plan, entity, clampRowCount(count), keys)
    if (rows.length === 0) continue
    rowCount += rows.length
    statements.push(...insertStatements(plan, entity, rows))
  }
  return { statements, rowCount }
}

/** The keys of the rows that stand already, as they are written, by entity. */
type WrittenKeys = Map<string, string[]>

function insertStatements(plan: TablePlan, entity: DataModelEntity, rows: string[][]): string[] {
  const table = plan.quoteTable(entity)
  const names = entity.columns.map(({ columnName }) => plan.quote(columnName)).join(', ')
  const head = `INSERT INTO ${table} (${names}) VALUES\n`
  const lines = rows.map((values) => `  (${values.join(', ')})`)
  if (plan.dialectId === 'oracle') return lines.map((line) => `${head}${line};`)
  if (plan.dialectId === 'mysql') {
    // A second run finds its rows there and leaves them alone.
    const column = plan.quote(entity.columns[0]!.columnName)
    return [`${head}${lines.join(',\n')}\nON DUPLICATE KEY UPDATE ${column} = ${column};`]
  }
  const statement = `${head}${lines.join(',\n')};`
  const hasIdentity = storedColumns(plan.dialectId, entity).some(({ isIdentity }) => isIdentity)
  if (plan.dialectId !== 'sqlserver' || !hasIdentity) return [statement]
  return [`SET IDENTITY_INSERT ${table} ON;\n${statement}\nSET IDENTITY_INSERT ${table} OFF;`]
}

/** None where a reference that must not be empty has nothing to point to yet. */
function rowsOf(plan: TablePlan, entity: DataModelEntity, count: number, keys: WrittenKeys): string[][] {
  const columns = storedColumns(plan.dialectId, entity)
  const key = columns.find(({ column }) => column.primaryKey)
  const isToSelf = ({ column }: StoredColumn) => column.refEntityId === entity.id
  /** What an enforced reference can hold. */
  const knownKeys = ({ column }: StoredColumn) =>
    plan.foreignKey(entity, column) && (keys.get(column.refEntityId!) ?? [])
  const literals = new Map(columns.map((stored) => [stored, plainLiterals(plan.dialectId, stored, count)]))
  /** How many rows differ in the column; all where it points to its own table. */
  const differing = (stored: StoredColumn) =>
    isToSelf(stored) ? count : (knownKeys(stored) ?? literals.get(stored)!).length
  const total = Math.min(count, differentRows(entity, columns, differing))

  const written: string[] = []
  keys.set(entity.id, written)
  const rows: string[][] = []
  for (let number = 1; number <= total; number++) {
    const literalFor = (stored: StoredColumn): string | undefined => {
      const known = knownKeys(stored)
      const own = literals.get(stored)!
      if (!known) return own[(number - 1) % own.length]
      // A row that has to point somewhere may point to itself, and where no two may point to one, all do.
      const itself = isToSelf(stored) && key && key !== stored ? literalFor(key) : undefined
      if (stored.column.unique && !stored.isNullable && itself !== undefined) return itself
      const place = (number + 1) % (isToSelf(stored) ? total : known.length || 1)
      return known[place] ?? (stored.isNullable ? 'NULL' : itself)
    }
    const values = columns.map(literalFor)
    if (values.includes(undefined)) return []
    rows.push(values as string[])
    if (key) written.push(values[columns.indexOf(key)]!)
  }
  return rows
}

/** How many rows the keys and unique indexes of a table let differ. */
function differentRows(
  entity: DataModelEntity,
  columns: StoredColumn[],
  differing: (stored: StoredColumn) => number,
): number {
  const uniqueLists = [
    primaryKeyNames(entity),
    ...entity.columns.filter(({ unique }) => unique).map(({ columnName }) => [columnName]),
    ...(entity.compositeIndexes ?? []).filter(({ unique }) => unique).map((index) => index.columns),
  ]
  const counts = uniqueLists
    .map((names) => columns.filter(({ column }) => names.includes(column.columnName)))
    .filter((list) => list.length > 0)
    .map((list) => Math.max(...list.map(differing)))
  return Math.min(...counts)
}

/** What the rows of a column hold in turn, as it is written in SQL; each different from the others. */
function plainLiterals(dialectId: DialectId, stored: StoredColumn, count: number): string[] {
  const { column, type, isNullable } = stored
  const { jsonType } = column
  const text = (value: string) => (dialectId === 'sqlserver' ? 'N' : '') + sqlStringLiteral(value, dialectId)
  const numbers = Array.from({ length: count }, (_, row) => row + 1)
  if (column.refEntityId !== undefined && jsonType === 'integer')
    return numbers.map((number) => String(((number + 1) % count) + 1))
  if (/BLOB|VARBINARY/.test(type)) return [isNullable ? 'NULL' : emptyBytes[dialectId]]
  if (jsonType === 'object' || jsonType === 'array')
    return [isNullable ? 'NULL' : text(jsonType === 'array' ? '[]' : '{}')]
  if (column.primaryKey && jsonType !== 'string') return numbers.map(String)

  const values = columnValues(storable(stored), count).map((value) => {
    // "1" is a value of a list, 1 the first one.
    if (jsonType === 'string' && value !== null && typeof value !== 'string') return text(String(value))
    if (typeof value === 'boolean') return String(Number(value))
    if (typeof value === 'number') return String(Number(value.toFixed(2)))
    const moment = momentText(column, String(value))
    if (moment === undefined) return text(String(value))
    return (dialectId === 'oracle' ? (oracleLiteral[column.format!] ?? '') : '') + text(moment)
  })
  return [...new Map(values.map((value) => [comparedText(value), value])).values()]
}

/** The column with what its type in the database has no room for left out. */
function storable({ column, type }: StoredColumn): EntityColumn {
  const { jsonType, format, example, maxLength = Number.POSITIVE_INFINITY } = column
  if (jsonType === 'integer' || jsonType === 'number') {
    const most = jsonType === 'number' ? 1e14 : format === 'int64' ? Number.MAX_SAFE_INTEGER : 2 ** 31 - 1
    return Math.abs(Number(example)) <= most ? column : { ...column, example: undefined }
  }
  return /CHAR|TEXT|CLOB/.test(type)
    ? { ...column, maxLength: Math.min(maxLength, lengthOf(type) || longestText) }
    : column
}

/** Databases know no letters in moments, and no time zones. */
function momentText({ jsonType, format }: EntityColumn, value: string): string | undefined {
  if (jsonType !== 'string') return undefined
  switch (format) {
    case 'date':
      return value
    case 'date-time':
    case 'timestamp':
      return value.slice(0, 19).replace(/t/i, ' ')
    case 'time':
      return value.slice(0, 8)
  }
}

/** Oracle takes no longer literals, in bytes. */
const longestText = 1000

const emptyBytes: Record<DialectId, string> = { mysql: "X'00'", sqlserver: '0x00', oracle: "HEXTORAW('00')" }

const oracleLiteral: Record<string, string> = {
  date: 'DATE ',
  'date-time': 'TIMESTAMP ',
  timestamp: 'TIMESTAMP ',
}
