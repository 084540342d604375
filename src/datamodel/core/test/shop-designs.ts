/*
 * Builds two stages of one shop as database designs, for tests that compare a design with its
 * successor. Small helpers fill in each field that a table or column leaves out, and both stages
 * share the same id, email and order columns, so what differs between them is what was added.
 */
import type { DatabaseDesign, DesignColumn, DesignTable } from '../design/database-design'

/**
 * Columns are nullable strings without a key unless told otherwise; what is passed in comes last
 * and wins.
 */
const column = (name: string, more: Partial<DesignColumn> = {}): DesignColumn => ({
  name,
  type: 'string',
  primaryKey: false,
  nullable: true,
  unique: false,
  description: '',
  ...more,
})
const number = { type: 'integer', format: 'int64' } as const
const id = column('id', { ...number, primaryKey: true, nullable: false })
/**
 * Cuts the last letter off the table name: customers gives customer_id. That only suits plurals
 * that end in a single s.
 */
const to = (table: string, more: Partial<DesignColumn> = {}) =>
  column(`${table.slice(0, -1)}_id`, { ...number, references: table, ...more })
const table = (name: string, columns: DesignColumn[], indexes: DesignTable['indexes'] = []): DesignTable => ({
  name,
  description: '',
  columns,
  indexes,
})

const email = column('email', { maxLength: 120, nullable: false, unique: true })
const orders = [id, to('customers', { nullable: false }), column('placed_at', { format: 'date-time' })]

const design = (...tables: DesignTable[]): DatabaseDesign => ({
  version: 1,
  summary: 'A shop',
  assumptions: [],
  tables,
})

export const firstShop = design(table('customers', [id, email]), table('orders', orders))

/** The shop sells products with coupons now, and knows more of its customers. */
export const grownShop = design(
  table('customers', [id, email, column('nickname', { maxLength: 40 })]),
  table('orders', [...orders, to('coupons'), column('note')], [{ columns: ['note'], unique: false }]),
  table('coupons', [id, column('code', { maxLength: 12, nullable: false, unique: true })]),
  table('products', [id, column('price', { type: 'number', nullable: false }), to('products')]),
  table(
    'order_products',
    [id, to('orders', { nullable: false }), to('products', { nullable: false })],
    [{ columns: ['order_id', 'product_id'], unique: true }],
  ),
  // Its key is that of the customer.
  table('profiles', [{ ...id, references: 'customers' }, column('about', { maxLength: 16_000 })]),
)
