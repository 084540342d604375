import type { EntityColumn } from '../entities/entity'
import { comparedText, type DialectId, sqlDialects, sqlStringLiteral } from './dialects'
import { jsonSchemaForSqlType, sqlTypesCompatible } from './sql-types'
import { isText, lengthOf, type StoredColumn } from './stored-columns'

/** What holds one of these holds all before it, too. */
const numbers: unknown[] = ['boolean', 'integer', 'number']

/** The characters of texts in these formats. */
const formatLengths: Record<string, number> = { date: 10, time: 8, 'date-time': 19, timestamp: 19, uuid: 36 }

/** Whether a live column holds what the API allows: its type may be another one, or have more room. */
export function fitsLiveType({ column, type }: StoredColumn, liveType: string): boolean {
  const { jsonType, format } = column
  if (jsonType === 'unknown' || sqlTypesCompatible(type, liveType)) return true
  const live = jsonSchemaForSqlType(liveType)
  if (numbers.includes(jsonType)) return numbers.indexOf(live.type) >= numbers.indexOf(jsonType)
  if (jsonType !== 'string') {
    return live.type === 'object' || isPlainText(liveType) || (jsonType === 'array' && /^set/i.test(liveType))
  }
  const values = listedValues(column)
  if (Array.isArray(live.enum)) return values !== undefined && newValues(values, live.enum).length === 0
  if (isPlainText(liveType)) {
    const longest = values
      ? Math.max(...values.map(({ length }) => length))
      : (column.maxLength ?? formatLengths[format ?? ''] ?? 0)
    return format !== 'binary' && (lengthOf(liveType) || Number.POSITIVE_INFINITY) >= longest
  }
  if (format === 'date') return live.format === 'date-time'
  if (format === 'uuid' && /^binary\(16\)/i.test(liveType)) return true
  return live.type === 'string' && format === live.format
}

const isPlainText = (type: string): boolean => /CHAR|TEXT|CLOB/i.test(type) && !/^(?:ENUM|SET)/i.test(type)

const listedValues = ({ enumValues, hasMoreValues }: EntityColumn): string[] | undefined =>
  enumValues && enumValues.length > 0 && !hasMoreValues ? enumValues.map(String) : undefined

function newValues(values: readonly string[], known: readonly string[]): string[] {
  const taken = new Set(known.map(comparedText))
  return values.filter((value) => !taken.has(comparedText(value)))
}

/** What a live column changes to: a list keeps the values that it has, and a text stays one. */
export function changedType(dialectId: DialectId, { column, type }: StoredColumn, liveType = ''): string {
  const values = /^ENUM/i.test(type) && listedValues(column)
  if (!values) return type
  const known = jsonSchemaForSqlType(liveType).enum
  if (Array.isArray(known)) {
    const all = [...known, ...newValues(values, known)]
    return `ENUM(${all.map((value) => sqlStringLiteral(value, dialectId)).join(', ')})`
  }
  const maxLength = Math.max(...values.map(({ length }) => length))
  return isPlainText(liveType) ? sqlDialects[dialectId].columnType({ jsonType: 'string', maxLength }) : type
}

/**
 * Whether a change of type leaves every value as it is, or is refused. Where a database rounds, cuts off a time or takes
 * a number for a place in a list, nobody is told.
 */
export function keepsValues(from: string, to: string): boolean {
  if (sqlTypesCompatible(to, from)) return true
  const [old, next] = [jsonSchemaForSqlType(from), jsonSchemaForSqlType(to)]
  const isBit = /^bit/i.test(from)
  if (next.enum) return Array.isArray(old.enum)
  if (isText(to)) return !isBit && old.format !== 'byte'
  const isWhole = old.type === 'integer' || old.type === 'boolean'
  switch (next.type) {
    case 'boolean':
    case 'integer':
      return isWhole && !/^bit/i.test(to)
    case 'number':
      return isWhole && (/^(?:dec|num)/i.test(to) || (/double/i.test(to) && old.format !== 'int64'))
    case 'object':
      return isPlainText(from)
  }
  if (next.format === 'date-time') return old.format === 'date' || old.format === 'date-time'
  return next.format === 'byte' && old.format === 'byte'
}
