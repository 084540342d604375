/*
 * Compares and translates the type texts of databases. sqlTypesCompatible splits two types into
 * group and length and compares these, integerSize gives the stricter form that foreign keys need,
 * and jsonSchemaForSqlType turns a live type into a JSON Schema by trying patterns in a fixed
 * order.
 */
import type { JsonObject } from '../../../base/record'

/** Types that count as one when the model is compared with a live database. */
const typeGroups = [
  ['INT', 'INTEGER', 'BIGINT', 'SMALLINT', 'TINYINT', 'MEDIUMINT', 'NUMBER'],
  ['DECIMAL', 'NUMERIC'],
  ['FLOAT', 'REAL', 'DOUBLE', 'BINARY_FLOAT', 'BINARY_DOUBLE'],
  ['VARCHAR', 'NVARCHAR', 'VARCHAR2', 'CHAR', 'NCHAR', 'CHARACTER VARYING'],
  ['TEXT', 'CLOB', 'NCLOB', 'LONGTEXT', 'MEDIUMTEXT', 'TINYTEXT'],
  ['DATETIME', 'DATETIME2', 'TIMESTAMP'],
  ['BLOB', 'VARBINARY', 'BINARY'],
]

/**
 * Looks for the space before the word, so it has to run before spaces are removed.
 */
const withoutSign = (type: string): string => type.replace(/ (?:unsigned|zerofill)\b/gi, '')

/**
 * "decimal(18, 4)" becomes group DECIMAL with length "18,4", and "bigint(20) unsigned" becomes
 * group INT with length "20". A type in none of the groups is its own group.
 */
function splitType(type: string): { group: string; length?: string } {
  const text = withoutSign(type).trim().toUpperCase().replace(/\s+/g, ' ')
  const [, base = text, length] = /^([A-Z0-9 ]+)(?:\((.*)\))?$/s.exec(text) ?? []
  const name = base.trim()
  const group = typeGroups.find((members) => members.includes(name))?.[0] ?? name
  return { group, length: length?.replaceAll(' ', '') }
}

/** Whether a live column already has the modeled type. */
export function sqlTypesCompatible(modelType: string, liveType: string): boolean {
  const model = splitType(modelType)
  const live = splitType(liveType)
  if (model.group !== live.group) return false
  // A length missing on either side says nothing against a match.
  return model.length === undefined || live.length === undefined || model.length === live.length
}

/** "INT UNSIGNED": what two whole numbers must have in common to be joined by a foreign key. None for other types. */
export function integerSize(type: string): string | undefined {
  // The display width is dropped and the sign kept: "int(10) unsigned" gives "INT UNSIGNED", which
  // differs from "INT".
  const [, size, sign = ''] = /^((?:tiny|small|medium|big)?int)\b(?:\(\d+\))?( unsigned)?/i.exec(type) ?? []
  return size && `${size}${sign}`.toUpperCase()
}

const integers = /^(?:tinyint|smallint|mediumint|integer|int(?!erval)|bigint|(?:big|small)?serial|year)/

/** The values of "enum('a','it''s')" in their own spelling. */
const enumValues = (list: string): string[] =>
  [...list.matchAll(/'((?:[^']|'')*)'|[^\s,']+/g)]
    .map(([whole, quoted]) => quoted?.replaceAll("''", "'") ?? whole)
    .filter(Boolean)

/** The JSON Schema for the values of a live column. */
export function jsonSchemaForSqlType(dataType = ''): JsonObject {
  // Lists are read from the untouched text, since the steps below lower the case and remove
  // spaces, which would change the values.
  const list = /^\s*enum\s*\((.*)\)\s*$/is.exec(dataType)?.[1]
  if (list !== undefined) return { type: 'string', enum: enumValues(list) }

  const type = withoutSign(dataType).toLowerCase().replace(/\s/g, '')
  // Has to come before the integers, whose pattern also takes tinyint(1).
  if (/^(?:bit(?:\(1\))?|tinyint\(1\)|bool|boolean)$/.test(type)) return { type: 'boolean' }
  if (/^(?:uniqueidentifier|uuid)$/.test(type)) return { type: 'string', format: 'uuid' }
  if (type.startsWith('json')) return { type: 'object' }
  // Comes before the test for 'time', which every timestamp would pass as well.
  if (/^(?:small)?datetime|^timestamp/.test(type)) return { type: 'string', format: 'date-time' }
  if (type.startsWith('time')) return { type: 'string', format: 'time' }
  if (type === 'date') return { type: 'string', format: 'date' }
  // Must precede the next test, where "binary" at the start would turn these numbers into bytes.
  if (/^binary_(?:float|double)/.test(type)) return { type: 'number' }
  if (/^(?:tiny|medium|long)?blob|^(?:var)?binary|^image|^bytea|^raw/.test(type)) {
    return { type: 'string', format: 'byte' }
  }
  if (integers.test(type)) return integer(type.includes('bigint'))
  // Without a scale these hold whole numbers.
  const digits = /^(?:number|numeric|decimal)\((\d+)(?:,0)?\)/.exec(type)?.[1]
  // The largest int32 is 2147483647, with ten digits: nine always fit, ten may not. So number(9,0)
  // is int32 and NUMBER(19) int64.
  if (digits) return integer(Number(digits) >= 10)
  if (/^(?:dec|numeric|number|float|double|real|(?:small)?money|fixed)/.test(type)) return { type: 'number' }
  const maxLength = /^(?:n?(?:var)?char|n?text|n?clob|long|string|citext|tinytext|mediumtext)/.test(type)
    ? Number(/\((\d+)/.exec(type)?.[1])
    : 0
  // Without digits, as in varchar(max), maxLength is NaN and fails both comparisons, so no limit
  // is given.
  return maxLength >= 1 && maxLength <= 10_000 ? { type: 'string', maxLength } : { type: 'string' }
}

const integer = (isLong: boolean): JsonObject => ({ type: 'integer', format: isLong ? 'int64' : 'int32' })
