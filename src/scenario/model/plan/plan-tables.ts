import { literalPattern } from '../../../base/literal-pattern'
import { isRecord, type JsonObject, listOf } from '../../../base/record'
import { writtenValue } from '../written-value'
import { shownRow } from './private-values'
import type { DataRow, ScenarioDefinition } from './scenario-plan'

/**
 * Rows that the user keeps. A plan names them: a model would copy hundreds of cells with mistakes, and they may tell of
 * people.
 */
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
  firstRow: rows[0] && shownRow(rows[0]),
})

/** A plan that names its rows, and these rows. */
export function withRowsAside(plan: ScenarioDefinition): { plan: JsonObject; tables: PlanTable[] } {
  const tables: PlanTable[] = []
  const aside = <Holder extends { data?: DataRow[] }>(holder: Holder, name: string) => {
    const { data: rows } = holder
    if (!rows?.length) return holder
    tables.push({ name, about: '', columns: [...new Set(rows.flatMap((row) => Object.keys(row)))], rows })
    return { ...holder, data: name }
  }
  const whole = aside(plan, 'rows of the scenario')
  const steps = plan.steps.map((step, index) =>
    step.request ? { ...step, request: aside(step.request, `rows of step ${index + 1}`) } : step,
  )
  return { plan: { ...whole, steps }, tables }
}

/**
 * The rows that a plan means: its own, those of a table, or some of these. Fails where it speaks of one that nobody has,
 * so that the model can look again.
 */
export function rowsMeant(data: unknown, tables: readonly PlanTable[]): unknown {
  const { table = data, only, without, set, add } = isRecord(data) ? data : {}
  if (typeof table !== 'string') return data
  const rows = tables.find(({ name }) => name === table.trim().toLowerCase())?.rows
  if (!rows) return data
  const fits = (wanted: unknown) => {
    const words = [wanted ?? []].flat().map(writtenValue)
    const lacking = words.find((word) => !rows.some((row) => holds(row, word)))
    if (lacking !== undefined) throw new Error(`No row of "${table}" holds "${lacking}".`)
    return (row: DataRow) => words.some((word) => holds(row, word))
  }
  const isOut = fits(without)
  const isIn = only === undefined ? () => true : fits(only)
  return [
    ...rows.filter((row) => isIn(row) && !isOut(row)).map((row) => ({ ...row, ...(isRecord(set) && set) })),
    ...listOf(add),
  ]
}

/** Whether a cell has these words: "Eva" is in "Eva Meier" and not in "Evans". */
function holds(row: DataRow, words: string): boolean {
  const text = literalPattern(words.trim())
  if (!text) return false
  const whole = /\p{sc=Han}/u.test(text) ? text : `(?<![\\p{L}\\p{N}])${text}(?![\\p{L}\\p{N}])`
  const pattern = new RegExp(whole, 'iu')
  return Object.values(row).some((cell) => pattern.test(cell))
}
