/*
 * Edits a database design without touching the one passed in: a changed copy comes back that
 * shares the parts that stayed the same. A change of a column goes through updateColumn, which
 * settles keys and indexes within the table and then hands over to updateTable, where references
 * in all tables follow a new name. Functions that take only a table return only a table, which the
 * caller puts into the design with updateTable. Indexes passed in must exist, as they aren't
 * checked.
 */
import { uniqueName } from '../../../base/unique-name'
import { singularize } from '../entities/naming'
import type { DatabaseDesign, DesignColumn, DesignTable } from './database-design'

// People type names letter by letter, so a draft may hold names that can't stay. Whatever points to a name follows it,
// unless nobody could tell any more which of two was meant.

export const newKey = (description: string): DesignColumn => ({
  name: 'id',
  type: 'integer',
  format: 'int64',
  primaryKey: true,
  nullable: false,
  unique: false,
  description,
})

/**
 * Compared without case, so a new "table" also makes way for an existing "Table".
 */
const newName = (wanted: string, { tables }: DatabaseDesign) =>
  uniqueName(wanted, (name) => tables.some((table) => table.name.toLowerCase() === name.toLowerCase()))

/**
 * False for a name that is missing as well as for one that occurs twice.
 */
const only = <Item extends { name: string }>(items: readonly Item[], name: string) =>
  items.filter((item) => item.name === name).length === 1

interface Rename {
  from: string
  to: string
}

/** Replaces a table. References follow its new name, and the one of a column. */
export function updateTable(
  design: DatabaseDesign,
  index: number,
  next: DesignTable,
  column?: Rename,
): DatabaseDesign {
  const { name: old } = design.tables[index]!
  const tables = design.tables.with(index, next)
  // Two tables have the old name, so a reference to it could mean either, and all of them stay as
  // they are.
  if (!only(design.tables, old)) return { ...design, tables }
  // If another table already has the new name, the table still gets it, but references keep the
  // old one. Otherwise they would mix with those to the other table and couldn't be told apart at
  // the next rename.
  const isRenamed = next.name !== old && !design.tables.some(({ name }) => name === next.name)
  const table = isRenamed ? next.name : old
  if (!isRenamed && !column) return { ...design, tables }

  // The exact column comes first, as the general case below changes only the table part. The dot
  // keeps "orders" from being taken for "order": with order renamed to sale, "order.id" becomes
  // "sale" plus ".id", while "orders" stays.
  const follow = (reference: string): string => {
    if (column && reference === `${old}.${column.from}`) return `${table}.${column.to}`
    const isOurs = reference === old || reference.startsWith(`${old}.`)
    return isOurs ? table + reference.slice(old.length) : reference
  }
  return {
    ...design,
    tables: tables.map((each) => {
      // A table without a reference that changes is returned as the same object, not as a copy.
      const isTouched = each.columns.some(({ references }) => references && follow(references) !== references)
      if (!isTouched) return each
      const columns = each.columns.map((one) =>
        one.references ? { ...one, references: follow(one.references) } : one,
      )
      return { ...each, columns }
    }),
  }
}

/** A table has one key; its indexes follow the new name of a column. */
export function updateColumn(
  design: DatabaseDesign,
  tableIndex: number,
  index: number,
  patch: Partial<DesignColumn>,
): DatabaseDesign {
  const table = design.tables[tableIndex]!
  const { name: from } = table.columns[index]!
  const to = patch.name ?? from
  // The same care as with tables: indexes and references follow only if one column had the old
  // name and none has the new one. The column itself takes its new name in either case.
  const isRenamed = to !== from && only(table.columns, from) && !table.columns.some(({ name }) => name === to)
  const columns = table.columns.map((column, position) => {
    if (position === index) return { ...column, ...patch }
    // Only setting a key clears the others. Taking the key away from a column gives it to no other
    // one, so a table can be without a key.
    return patch.primaryKey && column.primaryKey ? { ...column, primaryKey: false } : column
  })
  const indexes = isRenamed
    ? table.indexes.map((each) => ({
        ...each,
        columns: each.columns.map((name) => (name === from ? to : name)),
      }))
    : table.indexes
  return updateTable(design, tableIndex, { ...table, columns, indexes }, isRenamed ? { from, to } : undefined)
}

/** A column that points to a table is of the same kind as its key. */
export function referenceTo({ tables }: DatabaseDesign, references?: string): Partial<DesignColumn> {
  // Only a plain table name finds a key; for "customers.id" or no reference at all, just the
  // reference is set and the type stays. When a key is found, its format and length are copied
  // even if undefined, which clears those of the column.
  const key = tables.find(({ name }) => name === references)?.columns.find(({ primaryKey }) => primaryKey)
  return { references, ...(key && { type: key.type, format: key.format, maxLength: key.maxLength }) }
}

export function withoutColumn(table: DesignTable, index: number): DesignTable {
  const { name } = table.columns[index]!
  return {
    ...table,
    columns: table.columns.toSpliced(index, 1),
    indexes: table.indexes.filter(({ columns }) => !columns.includes(name)),
  }
}

export function withNewColumn(table: DesignTable): DesignTable {
  const { columns } = table
  const isTaken = (number: number) => columns.some(({ name }) => name.toLowerCase() === `column_${number}`)
  // Starts after the present count and goes up past names in use: with id and column_3 it tries 3,
  // finds it taken and settles on 4.
  let number = columns.length + 1
  while (isTaken(number)) number++
  const column: DesignColumn = {
    name: `column_${number}`,
    type: 'string',
    primaryKey: false,
    nullable: true,
    unique: false,
    description: '',
  }
  return { ...table, columns: [...columns, column] }
}

export function withNewTable(design: DatabaseDesign): DatabaseDesign {
  const name = newName('table', design)
  const table: DesignTable = { name, description: '', columns: [newKey('Primary key')], indexes: [] }
  return { ...design, tables: [...design.tables, table] }
}

/** Why two tables can't be linked. */
export type LinkProblem = 'linkSameTable' | 'linkNeedsKey'

/** A table whose rows join those of two others, each pair once. */
export function withLinkTable(
  design: DatabaseDesign,
  first: DesignTable,
  second: DesignTable,
): DatabaseDesign | LinkProblem {
  // Compares objects, not names, so two tables that share a name in a draft can still be linked.
  if (first === second) return 'linkSameTable'
  // The link table has its own key called id, so no joining column may take that name. Names given
  // to the first column are added, which keeps the two apart when both tables have the same
  // singular.
  const taken = ['id']
  const joins: DesignColumn[] = []
  for (const { name: table, columns } of [first, second]) {
    const key = columns.find(({ primaryKey }) => primaryKey)
    if (!key) return 'linkNeedsKey'
    const name = uniqueName(`${singularize(table)}_id`, (wanted) => taken.includes(wanted.toLowerCase()))
    taken.push(name.toLowerCase())
    // Type, format and length come from the referenced key through referenceTo. The type is also
    // set before it, because referenceTo finds nothing if the design has no key under this table
    // name.
    joins.push({
      name,
      type: key.type,
      ...referenceTo(design, table),
      primaryKey: false,
      nullable: false,
      unique: false,
      description: `References ${table}.${key.name}.`,
    })
  }
  // Linking orders and customers gives orders_customers with id, order_id and customer_id. The
  // unique index covers both columns together, so an order can stand with several customers, but
  // only once with each.
  const link: DesignTable = {
    name: newName(`${first.name}_${second.name}`, design),
    description: `Many-to-many link between ${first.name} and ${second.name}.`,
    columns: [newKey('Surrogate primary key.'), ...joins],
    indexes: [{ columns: joins.map(({ name }) => name), unique: true }],
  }
  return { ...design, tables: [...design.tables, link] }
}
