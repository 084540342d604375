import type { DataModelEntity, EntityColumn } from './entities/entity'

type SampleValue = string | number | boolean | null

export interface SampleGrid {
  columns: { key: string; label: string; type: string }[]
  rows: SampleValue[][]
}

const firstInstant = Date.UTC(2024, 0, 1, 9)
const day = 86_400_000

export const clampRowCount = (count: number): number =>
  Number.isFinite(count) ? Math.min(20, Math.max(1, Math.trunc(count))) : 5

/** Made-up rows to look at; the same ones each time. */
export function sampleRows({ columns }: Pick<DataModelEntity, 'columns'>, count = 5): SampleGrid {
  return {
    columns: columns.map(({ columnName, format, jsonType }) => ({
      key: columnName,
      label: columnName,
      type: format ?? jsonType,
    })),
    rows: Array.from({ length: clampRowCount(count) }, (_, index) =>
      columns.map((column) => sampleValue(column, index)),
    ),
  }
}

function sampleValue(column: EntityColumn, index: number): SampleValue {
  const given = [column.example, column.defaultValue].find((value) => value !== undefined && value !== null)
  if (typeof given === 'string' || typeof given === 'number' || typeof given === 'boolean') return given
  const number = index + 1
  if (column.primaryKey && column.jsonType === 'integer') return number
  if (column.refEntityId !== undefined) return ((index + 2) % 5) + 1
  switch (column.jsonType) {
    case 'boolean':
      return index % 2 === 0
    case 'integer':
      return number
    case 'number':
      return number - 0.5
    case 'string':
      return column.enumValues?.length
        ? column.enumValues[index % column.enumValues.length]!
        : sampleText(column, index)
    default:
      return null
  }
}

function sampleText({ columnName, format, maxLength }: EntityColumn, index: number): string | null {
  const number = index + 1
  switch (format) {
    case 'uuid':
      return sampleUuid(number)
    case 'email':
      return `${columnName.replaceAll('_', '.')}${number}@example.com`
    case 'uri':
    case 'url':
      return `https://example.com/${columnName}/${number}`
    case 'hostname':
      return `host-${number}.example.com`
    case 'date':
      return sampleInstant(index).slice(0, 10)
    case 'date-time':
    case 'timestamp':
      return `${sampleInstant(index)}Z`
    case 'time':
      return sampleTime(index)
    case 'binary':
    case 'byte':
      return null
    default:
      return `${columnName}_${number}`.slice(0, maxLength)
  }
}

export const sampleUuid = (number: number): string =>
  `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`

/** "2024-01-01T09:00:00" and each day after it. */
export const sampleInstant = (index: number): string =>
  new Date(firstInstant + index * day).toISOString().slice(0, 19)

export const sampleTime = (index: number): string => `${String((8 + index) % 24).padStart(2, '0')}:00:00`
