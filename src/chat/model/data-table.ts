import { uniqueName } from '../../base/unique-name'
import type { Translate } from '../../request/model/translate'
import type { DataTableCard } from './cards'

export type DataTable = Pick<DataTableCard, 'columns' | 'rows'>

export const tableLimits = { columns: 50, rows: 1000, cell: 2000 } as const

/** Why a table can't be kept; nothing for one that can. */
export function tableProblem({ columns, rows }: DataTable, t: Translate): string | undefined {
  const say = (key: string, values?: object) => t(`aiChat.cards.dataTable.${key}`, { ...values })
  if (columns.length === 0) return say('csvNoHeader')
  if (columns.length > tableLimits.columns) {
    return say('csvTooManyColumns', { count: columns.length, max: tableLimits.columns })
  }
  if (rows.length === 0) return say('csvNoData')
  if (rows.length > tableLimits.rows) {
    return say('csvTooManyRows', { count: rows.length, max: tableLimits.rows })
  }
  for (const [row, cells] of rows.entries()) {
    const column = cells.findIndex((cell) => String(cell ?? '').length > tableLimits.cell)
    if (column >= 0) return say('csvCellTooLong', { row: row + 1, column: column + 1, max: tableLimits.cell })
  }
  return undefined
}

/** "Order ID" as order_id; of two columns with one name the second is name_2. */
export function columnsNamed(headers: readonly string[]): DataTable['columns'] {
  const taken = new Set<string>()
  return headers.map((header) => {
    const label = header.trim()
    const word = label
      .toLowerCase()
      .replace(/[^a-z\d_]+/g, '_')
      .replace(/^_+|_+$/g, '')
    const key = uniqueName(word || 'column', (name) => taken.has(name), '_')
    taken.add(key)
    return key === label ? { key } : { key, label }
  })
}

/** A file's table. Under the headers that the card has, its columns keep what is known of them. */
export function tableFromCsv(
  { header, rows }: { header: string[]; rows: string[][] },
  { columns: known }: DataTable,
): DataTable {
  const names = header.map((name) => name.trim())
  const isKnown =
    names.length === known.length &&
    known.every(({ key, label = key }, index) => names[index] === label || names[index] === key)
  const columns = isKnown ? known : names.some(Boolean) ? columnsNamed(names) : []
  return { columns, rows: rows.map((row) => columns.map((_, index) => row[index] ?? '')) }
}

/** The table that a card's operation or title speaks of: "GET /users/{id}/orders" of orders. */
export function guessTableName({ ref, title }: Pick<DataTableCard, 'ref' | 'title'>): string | undefined {
  return (ref ?? title ?? '')
    .split(/[/\s]+/)
    .filter((word) => word.length > 1 && !/[{}()]/.test(word))
    .filter((word) => !/^(?:get|post|put|patch|delete|head|options)$/i.test(word))
    .map((word) => word.replace(/[^\w$#]/g, ''))
    .findLast(Boolean)
}
