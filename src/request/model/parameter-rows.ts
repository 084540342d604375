import { newId } from '../../base/id'
import type { Parameter } from '../../openapi/document'
import { type ParameterValue, type ParameterValues, parameterKey } from './saved-debug-request'

/** A parameter as a table shows it: its row stays the same while its name is typed. */
export interface ParameterRow {
  id: string
  parameter: Parameter
  /** Waits while another row of the same name has its value in the request. */
  aside?: ParameterValue
}

export const rowKey = ({ parameter }: Pick<ParameterRow, 'parameter'>): string =>
  parameterKey(parameter.in ?? '', parameter.name ?? '')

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
  const sameName = new Map([...free].map((row) => [rowKey(row), row]))
  const known = parameters.map(
    (parameter, place) => unchanged[place] ?? take(sameName.get(rowKey({ parameter }))),
  )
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

/**
 * Values follow their rows when these are renamed, and go with them. On its way to "limit2" a name passes "limit": the
 * value that another row has under that name stays that row's.
 */
export function moveValues(
  values: ParameterValues,
  before: readonly ParameterRow[],
  after: readonly ParameterRow[],
): { values: ParameterValues; rows: ParameterRow[] } {
  const old = new Map(before.map((row) => [row.id, row]))
  const isMoved = (row: ParameterRow) => old.has(row.id) && rowKey(old.get(row.id)!) !== rowKey(row)
  const staying = after.filter((row) => !isMoved(row))
  const settled = new Set(staying.map(rowKey))
  const stayingIds = new Set(staying.map(({ id }) => id))

  const moved = { ...values }
  for (const row of before) {
    if (!stayingIds.has(row.id) && !settled.has(rowKey(row))) delete moved[rowKey(row)]
  }
  const rows = after.map((row) => {
    if (!isMoved(row)) return row
    const { aside, ...rest } = row
    const oldKey = rowKey(old.get(row.id)!)
    const value = aside ?? (settled.has(oldKey) ? undefined : values[oldKey])
    if (!value) return rest
    if (settled.has(rowKey(row))) return { ...rest, aside: value }
    moved[rowKey(row)] = value
    return rest
  })
  const isSame =
    Object.keys(moved).length === Object.keys(values).length &&
    Object.entries(moved).every(([key, value]) => values[key] === value)
  return { values: isSame ? values : moved, rows }
}
