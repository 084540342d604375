import type { DataModelEntity, EntityColumn } from '../entities/entity'
import { clampRowCount, sampleInstant, sampleTime, sampleUuid } from '../sample-rows'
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
  const total = Math.min(
    count,
    differentRows(entity, columns, (stored) => (isToSelf(stored) ? undefined : knownKeys(stored)?.length)),
  )

  const written: string[] = []
  keys.set(entity.id, written)
  const rows: string[][] = []
  for (let number = 1; number <= total; number++) {
    const literalFor = (stored: StoredColumn): string | undefined => {
      const known = knownKeys(stored)
      if (!known) return plainValue(plan.dialectId, stored, number, total)
      const place = (number + 1) % (isToSelf(stored) ? total : known.length || 1)
      if (known[place] !== undefined) return known[place]
      if (stored.isNullable) return 'NULL'
      // A row that has to point somewhere may point to itself.
      return isToSelf(stored) && key && key !== stored ? literalFor(key) : undefined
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
  keyCount: (stored: StoredColumn) => number | undefined,
): number {
  const uniqueLists = [
    primaryKeyNames(entity),
    ...entity.columns.filter(({ unique }) => unique).map(({ columnName }) => [columnName]),
    ...(entity.compositeIndexes ?? []).filter(({ unique }) => unique).map((index) => index.columns),
  ]
  const differing = uniqueLists
    .map((names) => columns.filter(({ column }) => names.includes(column.columnName)))
    .filter((list) => list.length > 0)
    .map((list) => Math.max(...list.map((stored) => keyCount(stored) ?? differentValues(stored))))
  return Math.min(...differing)
}

/** How many values the column's rule gives. */
function differentValues({ column, type }: StoredColumn): number {
  const allowed = allowedTexts(column)
  if (allowed.length > 0) return allowed.length
  if (column.jsonType === 'boolean') return typeof column.example === 'boolean' ? 1 : 2
  if (column.jsonType === 'object' || column.jsonType === 'array') return 1
  return /CHAR/.test(type) ? 10 ** Math.min(9, lengthOf(type)) - 1 : Number.POSITIVE_INFINITY
}

const allowedTexts = ({ jsonType, enumValues = [] }: EntityColumn): string[] =>
  jsonType === 'string'
    ? [...new Map(enumValues.map(String).map((value) => [comparedText(value), value])).values()]
    : []

function plainValue(dialectId: DialectId, stored: StoredColumn, number: number, count: number): string {
  const { column, type, isNullable } = stored
  const { jsonType, format, example } = column
  const text = (value: string) => (dialectId === 'sqlserver' ? 'N' : '') + sqlStringLiteral(value, dialectId)
  const fitting = (value: string) =>
    text(type.startsWith('ENUM') ? value : cut(value, lengthOf(type) || longestText, column.unique && number))
  if (column.refEntityId !== undefined && jsonType === 'integer') return String(((number + 1) % count) + 1)
  if (/BLOB|VARBINARY/.test(type)) return isNullable ? 'NULL' : emptyBytes[dialectId]
  if (jsonType === 'string') {
    const allowed = allowedTexts(column)
    const formatted = type.startsWith('ENUM') ? undefined : formattedText(format, number - 1)
    if (allowed.length > 0 && !formatted) return fitting(allowed[(number - 1) % allowed.length]!)
    if (formatted) return (dialectId === 'oracle' ? (oracleLiteral[format!] ?? '') : '') + text(formatted)
  }
  if (column.primaryKey) return String(number)
  switch (jsonType) {
    case 'boolean':
      return Number(typeof example === 'boolean' ? example : number % 2 === 0).toString()
    case 'integer': {
      const value = typeof example === 'number' ? Math.trunc(example) + number : Number.NaN
      const most = format === 'int64' ? Number.MAX_SAFE_INTEGER : 2 ** 31 - 1
      return String(Math.abs(value) <= most ? value : 10 * number + 1)
    }
    case 'number': {
      const value = typeof example === 'number' ? example + number : Number.NaN
      return Math.abs(value) < 1e14 ? String(Number(value.toFixed(2))) : (1.5 * number + 0.99).toFixed(2)
    }
    case 'object':
    case 'array':
      return isNullable ? 'NULL' : text(jsonType === 'array' ? '[]' : '{}')
    default:
      return fitting(sampleText(column, number))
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

function formattedText(format: string | undefined, index: number): string | undefined {
  switch (format) {
    case 'uuid':
      return sampleUuid(index + 1)
    case 'date':
      return sampleInstant(index).slice(0, 10)
    case 'date-time':
    case 'timestamp':
      return sampleInstant(index).replace('T', ' ')
    case 'time':
      return sampleTime(index)
  }
}

function sampleText({ columnName, example, unique }: EntityColumn, number: number): string {
  if (typeof example === 'string' && example.trim()) return number === 1 ? example : `${example} ${number}`
  if (typeof example === 'number' || typeof example === 'boolean') {
    return unique ? `${example} ${number}` : String(example)
  }
  const words = columnName.split(/[_\s]+/).filter(Boolean)
  const label = words.map((word) => word.charAt(0).toUpperCase() + word.slice(1)).join(' ')
  return `${label || 'Value'} ${number}`
}

/** What must stay different keeps its number at the end. */
function cut(text: string, length: number, number: number | false): string {
  if (text.length <= length) return text
  const end = number === false ? '' : String(number)
  return text.slice(0, length - end.length).replace(/[\uD800-\uDBFF]$/, '') + end
}
