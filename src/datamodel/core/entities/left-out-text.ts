/*
 * Words one sentence about left-out tables, naming at most 20: for 23 tables it ends with "and 3
 * more".
 */
import type { NamedTable } from './entity'

const mostNames = 20

/** For scripts and reports, which speak English. */
export function leftOutText(tables: readonly NamedTable[]): string {
  const names = tables.slice(0, mostNames).map(({ name }) => name)
  const others = tables.length - names.length
  return `The document describes ${tables.length} more table(s) that are not here: ${names.join(', ')}${others > 0 ? ` and ${others} more` : ''}.`
}
