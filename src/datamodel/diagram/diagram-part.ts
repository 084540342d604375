import { tableKey } from '../core/entities/naming'
import type { Reconciliation } from '../core/reconciliation/reconciliation'

/** More tables than that nobody reads in one picture. */
export const mostAtOnce = 150
const wantedTables = 25

/** The keys of all tables, those with most relationships first. */
export function tablesByWeight({ tables, orphanTables, relationships }: Reconciliation): string[] {
  const weights = new Map([...tables, ...orphanTables].map(({ table }) => [tableKey(table), 0]))
  for (const { fromTable, toTable } of relationships) {
    for (const key of new Set([tableKey(fromTable), tableKey(toTable)])) {
      if (weights.has(key)) weights.set(key, weights.get(key)! + 1)
    }
  }
  return [...weights].sort(([, a], [, b]) => b - a).map(([key]) => key)
}

/** A table and what it is joined to, ring by ring, until there is something to look at. */
export function partAround(reconciliation: Reconciliation, table: string): Reconciliation {
  const pairs = reconciliation.relationships.map(({ fromTable, toTable }) => [
    tableKey(fromTable),
    tableKey(toTable),
  ])
  const part = new Set([table])
  for (let size = 0; size < part.size && part.size < wantedTables; ) {
    size = part.size
    const ring = pairs.filter((pair) => pair.some((key) => part.has(key!))).flat()
    for (const key of ring) part.add(key!)
  }
  const isIn = ({ table }: { table: string }) => part.has(tableKey(table))
  return {
    ...reconciliation,
    tables: reconciliation.tables.filter(isIn),
    orphanTables: reconciliation.orphanTables.filter(isIn),
  }
}
