/*
 * Tests how edits of a design keep its names, references, indexes and keys in step. The shop
 * designs are used again and again as starting points, which works because an edit returns a new
 * design and leaves the given one alone. Where new tables or columns are made, the result must
 * also pass validation and come back unchanged.
 */
import { expect, test } from 'vitest'
import { firstShop, grownShop } from '../test/shop-designs'
import { type DatabaseDesign, validateDatabaseDesign } from './database-design'
import {
  updateColumn,
  updateTable,
  withLinkTable,
  withNewColumn,
  withNewTable,
  withoutColumn,
} from './edit-design'

const tableOf = (design: DatabaseDesign, name: string) => design.tables.find((table) => table.name === name)!
/**
 * Lists each reference as "table.column → target", in the order of tables and columns.
 */
const referencesOf = ({ tables }: DatabaseDesign) =>
  tables.flatMap(({ name, columns }) =>
    columns.flatMap((column) => (column.references ? `${name}.${column.name} → ${column.references}` : [])),
  )
const rename = (design: DatabaseDesign, index: number, name: string) =>
  updateTable(design, index, { ...design.tables[index]!, name })

test('whatever points to a name follows it, letter by letter, past the name of another table', () => {
  let design = updateColumn(firstShop, 1, 1, { references: 'customers.id' })
  // The first name is free, so the reference becomes customer.id. Then the table is called
  // "orders" like its neighbour, and the reference stays. Leaving that name, two tables hold it,
  // so nothing follows; and at "members" no reference points to "order".
  for (const name of ['customer', 'orders', 'order', 'members']) design = rename(design, 0, name)
  // "orders" was taken: from there on nobody can tell which of the two is meant.
  expect(referencesOf(design)).toEqual(['orders.customer_id → customer.id'])
  // A reference to the table alone, without a column, follows too.
  expect(referencesOf(rename(firstShop, 0, 'members'))).toEqual(['orders.customer_id → members'])

  design = updateColumn(updateColumn(firstShop, 1, 1, { references: 'customers.id' }), 0, 0, { name: 'key' })
  expect(referencesOf(design)).toEqual(['orders.customer_id → customers.key'])
  const link = grownShop.tables.indexOf(tableOf(grownShop, 'order_products'))
  // An index names its columns, so it takes over the new name in the same place.
  expect(updateColumn(grownShop, link, 1, { name: 'sale' }).tables[link]!.indexes).toEqual([
    { columns: ['sale', 'product_id'], unique: true },
  ])
  // Without one of its columns the index goes as a whole.
  expect(withoutColumn(grownShop.tables[link]!, 1).indexes).toEqual([])
})

test('what points to a table or column whose name only begins alike stays where it is', () => {
  // Only "order" itself and what begins with "order." belong to the table, which are positions 0,
  // 4 and 5. When its column id is renamed, only the exact "order.id" at position 4 changes, not
  // "order.id_old".
  const names = ['order', 'order_items', 'orders', 'order_items.id', 'order.id', 'order.id_old', 'reorder']
  const [key] = firstShop.tables[0]!.columns
  const columns = names.map((references) => ({ ...key!, name: references, primaryKey: false, references }))
  const order = { name: 'order', description: '', columns: [key!, { ...key!, name: 'id_old' }], indexes: [] }
  const design = { ...firstShop, tables: [order, { ...order, name: 'notes', columns }] }
  const pointed = ({ tables }: DatabaseDesign) => tables[1]!.columns.map(({ references }) => references)
  expect(pointed(rename(design, 0, 'sale'))).toEqual(
    names.with(0, 'sale').with(4, 'sale.id').with(5, 'sale.id_old'),
  )
  expect(pointed(updateColumn(design, 0, 0, { name: 'key' }))).toEqual(names.with(4, 'order.key'))
})

test('a table has one key, and new parts make a sound design', () => {
  // The column that becomes the key takes this from the one that was it before.
  const rekeyed = updateColumn(firstShop, 0, 1, { primaryKey: true, nullable: false, unique: false })
  expect(rekeyed.tables[0]!.columns.map(({ primaryKey }) => primaryKey)).toEqual([false, true])

  const added = withNewTable(withNewTable(firstShop))
  expect(added.tables.slice(2).map(({ name }) => name)).toEqual(['table', 'table_2'])
  // One in the middle has gone before the last is added.
  const columns = withoutColumn(withNewColumn(withNewColumn(added.tables[2]!)), 1)
  const whole = updateTable(added, 2, withNewColumn(columns))
  expect(validateDatabaseDesign(JSON.stringify(whole))).toEqual(whole)
})

test('two tables are joined by a third one, whatever their names and keys', () => {
  const [customers, orders] = firstShop.tables as [DatabaseDesign['tables'][0], DatabaseDesign['tables'][0]]
  const linked = withLinkTable(firstShop, orders, customers) as DatabaseDesign
  expect(validateDatabaseDesign(JSON.stringify(linked))).toEqual(linked)
  // The first reference is the one from orders to customers that the shop had before.
  expect(referencesOf(linked).slice(1)).toEqual([
    'orders_customers.order_id → orders',
    'orders_customers.customer_id → customers',
  ])
  expect((withLinkTable(linked, orders, customers) as DatabaseDesign).tables.at(-1)!.name).toBe(
    'orders_customers_2',
  )
  expect(withLinkTable(firstShop, orders, orders)).toBe('linkSameTable')
  // This copy of customers has lost its key column, so a link has nothing to point to.
  expect(withLinkTable(firstShop, orders, withoutColumn(customers, 0))).toBe('linkNeedsKey')
})
