/*
 * Compares two designs and lists their differences as short texts for a person to read. Tables are
 * matched by exact name and then columns by exact name within a table, so a rename shows up as one
 * removal and one addition. A column counts as changed when its text from designColumnText
 * differs, and that same text is what is shown. Changes follow the order of the new design, and
 * tables that are gone come last.
 */
import type { DatabaseDesign, DesignColumn, DesignTable } from './database-design'

export interface DesignChange {
  kind: 'added' | 'removed' | 'changed'
  /** "orders", "orders.note" or "orders · indexes". */
  target: string
  before?: string
  after?: string
}

/** What a change tells of a column, in this order; its purpose may be said in other words at any time. */
const columnWords: {
  /**
   * The mapped type demands a word for each key but these two, so a new property of DesignColumn
   * doesn't compile until it gets one here.
   */
  [Key in Exclude<keyof DesignColumn, 'name' | 'description'>]-?: (value: DesignColumn[Key]) => unknown
} = {
  type: (type) => type,
  format: (format) => format,
  // A missing length gives a falsy value, which the filter in designColumnText drops.
  maxLength: (length) => length && `(${length})`,
  primaryKey: (isKey) => isKey && 'PK',
  nullable: (isNullable) => (isNullable ? 'NULL' : 'NOT NULL'),
  unique: (isUnique) => isUnique && 'UNIQUE',
  references: (table) => table && `→ ${table}`,
}

export const designColumnText = (column: DesignColumn): string =>
  Object.entries(columnWords)
    .map(([key, word]) => (word as (value: unknown) => unknown)(column[key as keyof DesignColumn]))
    .filter(Boolean)
    .join(' ')

/** What has changed from one design to the next; without an old one every table is new. */
export function designChanges(old: DatabaseDesign | undefined, next: DatabaseDesign): DesignChange[] {
  const oldTables = new Map(old?.tables.map((table) => [table.name, table]))
  const changes = next.tables.flatMap((table): DesignChange[] => {
    const before = oldTables.get(table.name)
    // Whatever is still in the map after the walk has no partner in the new design and is reported
    // as removed.
    oldTables.delete(table.name)
    return before
      ? tableChanges(before, table)
      : [{ kind: 'added', target: table.name, after: outline(table) }]
  })
  const gone = [...oldTables.values()].map(
    ({ name, columns }): DesignChange => ({
      kind: 'removed',
      target: name,
      before: columns.map((column) => column.name).join(', '),
    }),
  )
  return [...changes, ...gone]
}

const outline = ({ columns }: DesignTable): string =>
  columns.map((column) => `${column.name}: ${designColumnText(column)}`).join('\n')

function tableChanges(old: DesignTable, { name, columns, indexes }: DesignTable): DesignChange[] {
  const changes: DesignChange[] = []
  const oldColumns = new Map(old.columns.map((column) => [column.name, designColumnText(column)]))
  for (const column of columns) {
    const target = `${name}.${column.name}`
    const before = oldColumns.get(column.name)
    const after = designColumnText(column)
    if (before === undefined) changes.push({ kind: 'added', target, after })
    else if (before !== after) changes.push({ kind: 'changed', target, before, after })
    oldColumns.delete(column.name)
  }
  for (const [column, before] of oldColumns) {
    changes.push({ kind: 'removed', target: `${name}.${column}`, before })
  }
  const [before, after] = [indexText(old), indexText({ indexes })]
  if (before !== after) changes.push({ kind: 'changed', target: `${name} · indexes`, before, after })
  return changes
}

/**
 * Sorted, so the order of the indexes makes no difference, while the order of columns within one
 * does. No indexes give an empty text.
 */
const indexText = ({ indexes }: Pick<DesignTable, 'indexes'>): string =>
  indexes
    .map(({ columns, unique }) => `${unique ? 'UNIQUE' : 'INDEX'} (${columns.join(', ')})`)
    .sort()
    .join('\n')
