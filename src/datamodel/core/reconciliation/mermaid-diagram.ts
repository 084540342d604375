/*
 * Draws the reconciled tables, the orphans and their relationships as a Mermaid
 * entity-relationship diagram. Both kinds of table are brought into one shape and get an id that
 * the grammar accepts; tables are printed first, then the lines between them. Size is capped for
 * tables and for columns, and a comment in the diagram says how much was left out. Types are
 * reduced to a few plain words, whether they come from the model or from the database.
 */
import { uniqueName } from '../../../base/unique-name'
import type { EntityColumn } from '../entities/entity'
import { tableKey } from '../entities/naming'
import type { ReconciledColumn, Reconciliation } from './reconciliation'

/** A diagram to paste into documents and chats has to stay readable. */
const mostTables = 40
/**
 * Counted for each table on its own.
 */
const mostColumns = 20

interface DiagramTable {
  table: string
  columns: ReconciledColumn[]
  compositePrimaryKey?: string[]
}

export function mermaidErDiagram({ tables, orphanTables, relationships }: Reconciliation): string {
  // Orphans have no modeled side, so their columns carry only the live one. That makes columnLines
  // take type and key from there.
  const orphans = orphanTables.map(({ table, columns }) => ({
    table,
    columns: columns.map(({ name, dataType, isPrimaryKey }) => ({
      name,
      live: { dataType, primaryKey: isPrimaryKey },
    })),
  }))
  // Modeled tables come first, so that the limit cuts off orphans before them.
  const all: DiagramTable[] = [...tables, ...orphans]
  const ids = diagramIds(all)
  const shown = all.slice(0, mostTables)
  // Relationships name their tables by text, possibly in another spelling, so they find the ids by
  // table key.
  const shownIds = new Map(shown.map((entry) => [tableKey(entry.table), ids.get(entry)!]))

  // Taken from all relationships, including those that aren't drawn: a column is still marked as a
  // foreign key when its parent was cut off.
  const foreignKeys = new Set(
    relationships.map(({ fromTable, fromColumn }) => columnKey(fromTable, fromColumn)),
  )
  const lines = ['erDiagram']
  for (const entry of shown) {
    lines.push(`  ${ids.get(entry)} {`, ...columnLines(entry, foreignKeys), '  }')
  }
  for (const { fromTable, toTable, fromColumn, enforced } of relationships) {
    const child = shownIds.get(tableKey(fromTable))
    const parent = shownIds.get(tableKey(toTable))
    // With one end left out, the line would make Mermaid draw an empty box for an unknown id.
    if (!child || !parent) continue
    // The parent stands on the left as exactly one, the child on the right as none or many.
    lines.push(`  ${parent} ||--o{ ${child} : "${safeName(fromColumn)}"`)
    // A comment beside the relationship is a syntax error.
    if (!enforced) lines.push('  %% not enforced in live database')
  }
  if (all.length > mostTables) {
    const omitted = all.length - mostTables
    lines.push(`  %% ${omitted} tables omitted; see reconciliation.json for the full graph`)
  }
  return lines.join('\n')
}

/**
 * Ids are kept by entry and not by name, so two tables whose names come out the same still get one
 * each. "dbo.Users" becomes "t_dbo_users", and a name without a single Latin letter or digit
 * becomes "t_table". The prefix makes each id begin with a letter.
 */
function diagramIds(tables: DiagramTable[]): Map<DiagramTable, string> {
  const ids = new Map<DiagramTable, string>()
  const taken = new Set<string>()
  for (const entry of tables) {
    const name = entry.table
      .toLowerCase()
      .replace(/[^a-z0-9_]/g, '_')
      .replace(/^_+|_+$/g, '')
    const id = uniqueName(`t_${name || 'table'}`, (id) => taken.has(id))
    taken.add(id)
    ids.set(entry, id)
  }
  return ids
}

/**
 * The line break keeps the two parts apart, so that "a_b" with "c" can't be taken for "a" with
 * "b_c".
 */
const columnKey = (table: string, column: string): string => `${tableKey(table)}\n${column.toLowerCase()}`

/** Letters, digits and underscores are all that the diagram's grammar takes. */
const safeName = (name: string): string => name.replace(/\W/g, '_').replace(/^(?=\d|$)/, '_')

function columnLines(
  { table, columns, compositePrimaryKey = [] }: DiagramTable,
  foreignKeys: ReadonlySet<string>,
): string[] {
  const composite = new Set(compositePrimaryKey.map((name) => name.toLowerCase()))
  const lines = columns.slice(0, mostColumns).map(({ name, modeled, live }) => {
    const type = modeled ? modeledType(modeled) : liveType(live?.dataType)
    const isKey = modeled?.primaryKey || live?.primaryKey || composite.has(name.toLowerCase())
    // There is room for one mark, and the primary key wins: in a link table, a column that is both
    // shows as PK.
    const mark = isKey ? ' PK' : foreignKeys.has(columnKey(table, name)) ? ' FK' : ''
    return `    ${type} ${safeName(name)}${mark}`
  })
  // 23 columns print 20 lines and "3 more columns omitted". At 20 or fewer the number is zero or
  // negative, and no comment is added.
  const omitted = columns.length - mostColumns
  return omitted > 0 ? [...lines, `    %% ${omitted} more columns omitted`] : lines
}

const formatTypes: Record<string, string> = {
  date: 'date',
  'date-time': 'datetime',
  timestamp: 'datetime',
  time: 'time',
  uuid: 'char',
  binary: 'blob',
  byte: 'blob',
}

function modeledType({ jsonType, format = '' }: Pick<EntityColumn, 'jsonType' | 'format'>): string {
  switch (jsonType) {
    case 'integer':
      return format === 'int64' ? 'bigint' : 'int'
    case 'number':
      return 'decimal'
    case 'boolean':
      return 'boolean'
    case 'object':
    case 'array':
      return 'json'
    default:
      // The format is free text from the document. The check for an own member sends one like
      // "toString" to varchar and not to an inherited function.
      return Object.hasOwn(formatTypes, format) ? formatTypes[format]! : 'varchar'
  }
}

/** The first that matches, on the type without white space. */
const liveTypes: [RegExp, string][] = [
  [/^(?:bit|bool|boolean|tinyint\(1\))$/, 'boolean'],
  [/^(?:bigint|serial$|bigserial$)/, 'bigint'],
  [/^(?:tinyint|smallint|mediumint|int(?!erval))/, 'int'],
  [/^(?:number|real|money)$|^(?:decimal|numeric|float|double)/, 'decimal'],
  [/^(?:datetime|timestamp|smalldatetime)/, 'datetime'],
  [/^date/, 'date'],
  [/^time/, 'time'],
  [/^jsonb?$/, 'json'],
  [/^(?:blob|varbinary|binary|image|bytea)/, 'blob'],
  [/^(?:uniqueidentifier|uuid)$/, 'char'],
  [/^(?:text|clob|nclob|long)/, 'text'],
]

/**
 * Without white space, "TINYINT (1)" turns into "tinyint(1)" and is boolean, ahead of the broader
 * pattern for whole numbers. "timestamp with time zone" is caught as datetime before the pattern
 * for time is tried. An absent or unlisted type ends as varchar.
 */
function liveType(dataType = ''): string {
  const type = dataType.toLowerCase().replace(/\s/g, '')
  return liveTypes.find(([pattern]) => pattern.test(type))?.[1] ?? 'varchar'
}
