import type { DataRow } from './scenario-plan'

/** Rows that the user keeps beside a plan. The plan names them: a model would copy hundreds of cells with mistakes. */
export interface PlanTable {
  name: string
  about: string
  columns: string[]
  rows: DataRow[]
}

/** What a model is told of a table. */
export const tableInShort = ({ name, about, columns, rows }: PlanTable) => ({
  name,
  ...(about && { about }),
  columns,
  rowCount: rows.length,
  firstRow: rows[0],
})

/** The rows that a plan means: its own, or those of a table. */
export const rowsMeant = (data: unknown, tables: readonly PlanTable[]): unknown =>
  typeof data === 'string'
    ? (tables.find(({ name }) => name === data.trim().toLowerCase())?.rows ?? data)
    : data
