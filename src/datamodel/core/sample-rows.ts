/*
 * Makes sample values for the columns of an entity and lays them out as a grid. Each column first
 * gets its own short list of values, from a usable example or default, a fixed series or the
 * example generator, and the grid then repeats each list down the rows. An example is shown only
 * if the check for secrets would leave it unchanged; otherwise values are generated without it.
 */
import type { JsonObject } from '../../base/record'
import { exampleMaker } from '../../openapi/example-value/example-maker'
import { unlessWord } from '../../openapi/secrets/stand-in'
import { publicExample } from '../../openapi/secrets/value'
import type { DataModelEntity, EntityColumn } from './entities/entity'

export type SampleValue = string | number | boolean | null

export interface SampleGrid {
  columns: { key: string; label: string; type: string }[]
  rows: SampleValue[][]
}

/**
 * Fractions are cut off first, so 2.9 gives 2; infinite counts get 5 just as NaN does.
 */
export const clampRowCount = (count: number): number =>
  Number.isFinite(count) ? Math.min(20, Math.max(1, Math.trunc(count))) : 5

/** Made-up rows to look at; the same ones each time. */
export function sampleRows({ columns }: Pick<DataModelEntity, 'columns'>, count = 5): SampleGrid {
  const rowCount = clampRowCount(count)
  // Each list holds at least one value, which the remainder by its length in the rows below relies
  // on.
  const values = columns.map((column) => shownValues(column, rowCount))
  return {
    columns: columns.map(({ columnName, format, jsonType }) => ({
      key: columnName,
      label: columnName,
      type: format ?? jsonType,
    })),
    rows: Array.from({ length: rowCount }, (_, row) => values.map((own) => own[row % own.length]!)),
  }
}

function shownValues(column: EntityColumn, count: number): SampleValue[] {
  const { name, example, defaultValue, jsonType, format } = column
  // Only the first value present is considered: an object as example is found here, fails isPlain,
  // and the default is not tried after it.
  const given = [example, defaultValue].find((value) => value !== undefined && value !== null)
  if (isPlain(given) && isOpen(name, given)) return [given]
  if (column.primaryKey && jsonType === 'integer') return Array.from({ length: count }, (_, row) => row + 1)
  // A fixed turn through five parent numbers, whatever the column's type; it starts again in row
  // 6.
  if (column.refEntityId !== undefined) return [3, 4, 5, 1, 2]
  const isShown = ['string', 'integer', 'number', 'boolean'].includes(jsonType)
  return isShown && format !== 'binary' && format !== 'byte' ? columnValues(column, count) : [null]
}

/** Rows are copied and saved as files: no secret may stand in one. */
const isOpen = (name: string, value: string | number | boolean): boolean =>
  publicExample(value, (_, secret) => unlessWord(secret), name, unlessWord) === value

const isPlain = (value: unknown): value is string | number | boolean =>
  ['string', 'number', 'boolean'].includes(typeof value)

/**
 * Different values for a column, the first of them as the documentation shows it: as many as are asked for, or as the
 * schema allows.
 */
export function columnValues(column: EntityColumn, count: number): SampleValue[] {
  const { name, jsonType, format, maxLength, enumValues, description, example, limits } = column
  // The limits come first so that the column's own type and format win over entries of the same
  // name.
  const items: JsonObject = {
    ...limits,
    type: jsonType === 'unknown' ? 'string' : jsonType,
    format: format === 'timestamp' ? 'date-time' : format,
    ...(maxLength !== undefined && { maxLength }),
    ...(enumValues && enumValues.length > 0 && { enum: enumValues }),
    description,
    ...(isPlain(example) && isOpen(name, example) && { example }),
  }
  // Asking for a list of unique items makes the generator vary the values. An enum can run out, so
  // callers must expect fewer than count.
  const wanted = { type: 'array', items, uniqueItems: true, minItems: count, maxItems: count }
  const values = exampleMaker({}).valueFor(wanted, { name }) as SampleValue[]
  return values.length > 0 ? values : [null]
}
