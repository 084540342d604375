/*
 * Turns what a plan gives as test data into rows of texts cut to a maximum length. A list without
 * one usable row comes back as undefined, just like an absent one, so callers have a single case
 * to handle. Nothing throws here for a wrong shape: problems are appended to the caller's
 * `warnings`.
 */
import { isRecord } from '../../../base/record'
import { writtenValue } from '../written-value'
import { type DataRow, planLimits } from './scenario-plan'

/** The rows of a plan or a step that can be used; what gets lost is told in `warnings`. */
export function normalizeDataRows(
  value: unknown,
  limit: number,
  label: string,
  warnings: string[],
): DataRow[] | undefined {
  if (value === undefined || value === null) return undefined
  if (!Array.isArray(value)) {
    warnings.push(`${label}: data rows must be an array of row objects and were ignored.`)
    return undefined
  }
  const rows: DataRow[] = []
  let dropped = 0
  let isCut = false
  for (const given of value) {
    // The limit counts kept rows, so a dropped one takes no place, and rows after the limit is
    // reached are not looked at.
    if (rows.length === limit) break
    const members = isRecord(given) ? Object.entries(given) : []
    if (members.length > planLimits.columns) isCut = true
    // Columns are cut before nameless ones are filtered out, so a nameless column within the limit
    // still uses up a place.
    const cells = members.slice(0, planLimits.columns).filter(([name]) => name)
    if (cells.length === 0) dropped++
    else rows.push(Object.fromEntries(cells.map(([name, cell]) => [name, dataCellText(cell)])))
  }
  if (value.length > limit) {
    warnings.push(`${label}: only the first ${limit} of ${value.length} data rows were kept.`)
  }
  if (dropped > 0) {
    const [rowsWere, were] = dropped === 1 ? ['row was', 'was'] : ['rows were', 'were']
    warnings.push(`${label}: ${dropped} data ${rowsWere} not an object with values and ${were} ignored.`)
  }
  if (isCut) {
    warnings.push(
      `${label}: data rows with more than ${planLimits.columns} columns had the extra columns truncated.`,
    )
  }
  return rows.length > 0 ? rows : undefined
}

export const dataCellText = (value: unknown): string => writtenValue(value).slice(0, planLimits.cell)
