/*
 * Writes INSERT statements with made-up rows for the tables of a plan. Tables are taken in the
 * plan's order, and the key literals of each are kept in one shared map, from which later tables
 * fill their foreign keys; a parent therefore has to come before its children. For each table the
 * number of rows is first lowered to what its unique columns can bear, then each column gets a
 * value that depends on the row number, and at last the rows are put into the form the dialect
 * takes.
 */
import { type DialectId, sqlStringLiteral } from './dialects'
import type { DataModelEntity, EntityColumn } from './entity'
import { clampRowCount, sampleInstant, sampleTime, sampleUuid } from './sample-rows'
import { lengthOf, primaryKeyNames, type StoredColumn, storedColumns } from './stored-columns'
import type { TablePlan } from './table-plan'

export interface SampleInserts {
  /** With their end marks. */
  statements: string[]
  /**
   * Rows really written, which may be fewer than were asked for.
   */
  rowCount: number
}

/** Rows that fit the tables of the plan and each other. Link tables stay empty. */
export function sampleInserts(plan: TablePlan, count: number): SampleInserts {
  const keys: WrittenKeys = new Map()
  const statements: string[] = []
  let rowCount = 0
  for (const entity of plan.order) {
    // A skipped entity records no keys, so an enforced reference to it finds nothing to point to.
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
  // Oracle gets one INSERT for each row, the others one statement with all rows.
  if (plan.dialectId === 'oracle') return lines.map((line) => `${head}${line};`)
  const statement = `${head}${lines.join(',\n')};`
  const hasIdentity = storedColumns(plan.dialectId, entity).some(({ isIdentity }) => isIdentity)
  if (plan.dialectId !== 'sqlserver' || !hasIdentity) return [statement]
  // SQL Server refuses explicit values for an identity column unless this is on, and allows it for
  // one table at a time in a session, so it has to go off again before the next table.
  return [`SET IDENTITY_INSERT ${table} ON;\n${statement}\nSET IDENTITY_INSERT ${table} OFF;`]
}

/** None where a reference that must not be empty has nothing to point to yet. */
function rowsOf(plan: TablePlan, entity: DataModelEntity, count: number, keys: WrittenKeys): string[][] {
  const columns = storedColumns(plan.dialectId, entity)
  const isKey = ({ column }: StoredColumn) => primaryKeyNames(entity).includes(column.columnName)
  const isEnforced = ({ column }: StoredColumn) => plan.foreignKey(entity, column) !== undefined
  const parentKeys = ({ column }: StoredColumn) => keys.get(column.refEntityId!) ?? []
  const isToSelf = ({ column }: StoredColumn) => column.refEntityId === entity.id

  // An enforced reference can take no more different values than its parent has rows; with an
  // empty parent that is 0.
  const distinct = (stored: StoredColumn) =>
    isEnforced(stored) && !isToSelf(stored) ? parentKeys(stored).length : distinctValues(stored)
  const uniqueGroups = [
    columns.filter(isKey),
    ...columns.filter(({ column }) => column.unique).map((stored) => [stored]),
    ...(entity.compositeIndexes ?? [])
      .filter(({ unique }) => unique)
      .map((index) => columns.filter(({ column }) => index.columns.includes(column.columnName))),
  ].filter((group) => group.length > 0)
  // The columns of a group must differ together, so its most varied column sets the limit. A
  // unique flag allows 2 rows, while a unique pair of a flag and an enum of three allows 3.
  const total = Math.min(count, ...uniqueGroups.map((group) => Math.max(...group.map(distinct))))

  const written: string[] = []
  // Registered before the first row is made, so that a reference to the same table sees the rows
  // written so far.
  keys.set(entity.id, written)
  const rows: string[][] = []
  for (let number = 1; number <= total; number++) {
    const key = columns.find(({ column }) => column.primaryKey)
    const literalFor = (stored: StoredColumn): string | undefined => {
      if (!isEnforced(stored)) return plainValue(plan.dialectId, stored, number, total)
      const known = parentKeys(stored)
      // For three parent rows the places are 2, 0, 1. In a table of five rows that points to
      // itself they are 2, 3, 4, 0, 1: the first three are not written yet, so only the last two
      // rows find a parent.
      const wanted = (number + 1) % (isToSelf(stored) ? total : known.length || 1)
      // A row may point to itself when it has to point somewhere.
      const own = isToSelf(stored) && key && key !== stored ? literalFor(key) : undefined
      return known[wanted] ?? (stored.isNullable ? 'NULL' : own)
    }
    const values = columns.map(literalFor)
    // A required reference without a target shows in the first row already, before any key of this
    // table is recorded.
    if (values.includes(undefined)) return []
    rows.push(values as string[])
    // Kept as a finished literal with its quotes, so children can insert it unchanged.
    if (key) written.push(values[columns.indexOf(key)]!)
  }
  return rows
}

/** How many different values the column's rule gives. */
function distinctValues({ column, type }: StoredColumn): number {
  if (column.enumValues?.length) return column.enumValues.length
  if (column.jsonType === 'boolean') return 2
  if (column.jsonType === 'object' || column.jsonType === 'array') return 1
  // A shortened unique text keeps its row number, so the digits that fit set the limit: one
  // character allows the numbers 1 to 9, two allow 99.
  return /CHAR/.test(type) ? 10 ** Math.min(9, lengthOf(type)) - 1 : Number.POSITIVE_INFINITY
}

function plainValue(dialectId: DialectId, stored: StoredColumn, number: number, count: number): string {
  const { column, type, isNullable } = stored
  const { jsonType, format, example } = column
  const text = (value: string) => (dialectId === 'sqlserver' ? 'N' : '') + sqlStringLiteral(value, dialectId)
  // Reached only for references without a foreign key in the plan. With three rows it gives 3, 1,
  // 2, the same turn that enforced references take.
  if (column.refEntityId !== undefined && jsonType === 'integer') return String(((number + 1) % count) + 1)
  if (/BLOB|VARBINARY/.test(type)) return isNullable ? 'NULL' : emptyBytes[dialectId]
  if (jsonType === 'string') {
    const { enumValues = [] } = column
    if (enumValues.length > 0) return text(String(enumValues[(number - 1) % enumValues.length]))
    const formatted = formattedText(format, number - 1)
    if (formatted) return (dialectId === 'oracle' ? (oracleLiteral[format!] ?? '') : '') + text(formatted)
  }
  if (column.primaryKey) return String(number)
  switch (jsonType) {
    case 'boolean':
      return Number(typeof example === 'boolean' ? example : number % 2 === 0).toString()
    case 'integer': {
      // Without a numeric example the value is NaN, which fails the comparison below and leads to
      // 11, 21, 31. An example of 10 gives 11, 12, 13.
      const value = typeof example === 'number' ? Math.trunc(example) + number : Number.NaN
      // An example of 2147483647 would leave the 32-bit range in row 1, so that row falls back to
      // 11.
      const most = format === 'int64' ? Number.MAX_SAFE_INTEGER : 2 ** 31 - 1
      return String(Math.abs(value) <= most ? value : 10 * number + 1)
    }
    case 'number': {
      const value = typeof example === 'number' ? example + number : Number.NaN
      // NaN and very large examples take the second form, which gives 2.49, 3.99, 5.49.
      return Math.abs(value) < 1e14 ? String(Number(value.toFixed(2))) : (1.5 * number + 0.99).toFixed(2)
    }
    case 'object':
    case 'array':
      return isNullable ? 'NULL' : text(jsonType === 'array' ? '[]' : '{}')
    default:
      // The number is handed on only for unique columns; other texts may become equal when they
      // are cut.
      return text(cut(sampleText(column, number), lengthOf(type) || longestText, column.unique && number))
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

/**
 * A column order_state without an example gives "Order State 1"; an example text stands unchanged
 * in row 1 and gets the number from row 2 on.
 */
function sampleText({ columnName, example }: EntityColumn, number: number): string {
  if (typeof example === 'string' && example.trim()) return number === 1 ? example : `${example} ${number}`
  if (typeof example === 'number' || typeof example === 'boolean') return String(example)
  const words = columnName.split(/[_\s]+/).filter(Boolean)
  const label = words.map((word) => word.charAt(0).toUpperCase() + word.slice(1)).join(' ')
  return `${label || 'Value'} ${number}`
}

/** What must stay different keeps its number at the end. */
function cut(text: string, length: number, number: number | false): string {
  if (text.length <= length) return text
  const end = number === false ? '' : String(number)
  // Cutting "Initial 12" to 3 characters gives "I12". The pattern removes the first half of a
  // surrogate pair that the cut has split, which would be no valid character.
  return text.slice(0, length - end.length).replace(/[\uD800-\uDBFF]$/, '') + end
}
