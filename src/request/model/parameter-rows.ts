import { newId } from '../../base/id'
import type { Parameter } from '../../openapi/document'
import { type ParameterValues, parameterKeys } from './saved-debug-request'

/** A parameter as a table shows it: its row stays the same while its name is typed. */
export interface ParameterRow {
  id: string
  parameter: Parameter
}

/** Under which key each row has its value. */
export function rowKeys(rows: readonly ParameterRow[]): ReadonlyMap<ParameterRow, string> {
  const keys = parameterKeys(rows.map(({ parameter }) => parameter))
  return new Map(rows.map((row, place) => [row, keys[place]!]))
}

/** The row at the end where a new parameter is typed. */
export const isBlank = ({ parameter }: ParameterRow): boolean => parameter.name === ''

/**
 * The rows of a list of parameters, with as many of the old rows as still belong to one.
 * @param blankLocation where a new parameter would go; without it there is no blank row
 */
export function rowsOf(
  parameters: readonly Parameter[],
  old: readonly ParameterRow[],
  blankLocation?: string,
): ParameterRow[] {
  const free = new Set(old.filter((row) => blankLocation === undefined || !isBlank(row)))
  const take = (row: ParameterRow | undefined) => (row && free.delete(row) ? row : undefined)
  const sameObject = new Map([...free].map((row) => [row.parameter, row]))
  const unchanged = parameters.map((parameter) => take(sameObject.get(parameter)))
  const sameName = new Map([...rowKeys(old)].map(([row, key]) => [key, row]))
  const keys = parameterKeys(parameters)
  const known = parameters.map((_, place) => unchanged[place] ?? take(sameName.get(keys[place]!)))
  const rows = parameters.map((parameter, place): ParameterRow => {
    const row = known[place] ?? take(old[place])
    if (row?.parameter === parameter) return row
    return { ...(row ?? { id: newId() }), parameter }
  })
  const place = old.findIndex(isBlank)
  // Whoever types a new name may have emptied the old one first: that row waits where it is.
  if (blankLocation !== undefined && place >= 0 && place < old.length - 1 && !rows.some(isBlank)) {
    return rows.toSpliced(place, 0, old[place]!)
  }
  return withBlankRow(rows, old[place], blankLocation)
}

export function withBlankRow(
  rows: ParameterRow[],
  blank: ParameterRow | undefined,
  location: string | undefined,
): ParameterRow[] {
  if (location === undefined || rows.some(isBlank)) return rows
  return [
    ...rows,
    blank ?? { id: newId(), parameter: { name: '', in: location, schema: { type: 'string' } } },
  ]
}

/** Values follow their rows when these are renamed or moved, and go with them. */
export function moveValues(
  values: ParameterValues,
  before: readonly ParameterRow[],
  after: readonly ParameterRow[],
): ParameterValues {
  const old = new Map(Array.from(rowKeys(before), ([{ id }, key]) => [id, key]))
  const oldKeys = new Set(old.values())
  const moved = Object.fromEntries(Object.entries(values).filter(([key]) => !oldKeys.has(key)))
  for (const [{ id }, key] of rowKeys(after)) {
    const value = values[old.get(id) ?? '']
    if (value) moved[key] = value
  }
  const isSame =
    Object.keys(moved).length === Object.keys(values).length &&
    Object.entries(moved).every(([key, value]) => values[key] === value)
  return isSame ? values : moved
}
