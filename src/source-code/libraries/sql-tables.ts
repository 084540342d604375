import type { JsonObject } from '../../base/record'
import { anything, boolean, format, integer, number, string } from '../types/basics'

// What statements of SQL say of the tables that they make.

export type Dialect = 'sqlite' | 'postgres' | 'mysql'

export interface Table {
  /** Their types and constraints, as they are written. */
  columns: Map<string, string>
  /** It was changed in ways that aren't followed here: it may have other columns by now. */
  isVague: boolean
}

/** The same text, but what stands in parentheses or quotes is blank. */
export function outline(sql: string): string {
  let depth = 0
  let isQuoted = false
  return Array.from({ length: sql.length }, (_, at) => {
    const one = sql[at]!
    if (one === "'") isQuoted = !isQuoted
    if (isQuoted || one === "'") return ' '
    if (one === ')') depth--
    const isInside = depth > 0
    if (one === '(') depth++
    return isInside ? ' ' : one
  }).join('')
}

export const withoutComments = (sql: string): string =>
  sql
    .replace(/--[^\n]*/g, '')
    .replace(/\s+/g, ' ')
    .trim()

/** What stands between commas, but for those in parentheses. */
export function listed(sql: string, plain = outline(sql)): string[] {
  const found: string[] = []
  let start = 0
  for (let at = plain.indexOf(','); at >= 0; at = plain.indexOf(',', start)) {
    found.push(sql.slice(start, at).trim())
    start = at + 1
  }
  return [...found, sql.slice(start).trim()]
}

export const bare = (name: string): string => name.replace(/["`[\]]/g, '')

const creating =
  /\bcreate\s+table\s+(?:if\s+not\s+exists\s+)?((?:["`[]?\w+["`\]]?\.)?["`[]?\w+["`\]]?)\s*\(/gi
const changing =
  /\balter\s+table\s+(?:if\s+exists\s+)?((?:["`[]?\w+["`\]]?\.)?["`[]?\w+["`\]]?)\s+([^;]{1,400})/gi
const adding =
  /^\s*,?\s*add\s+(?:column\s+)?(?:if\s+not\s+exists\s+)?(["`[]?\w+["`\]]?)\s+([a-z]\w*(?:\s*\([^)]*\))?[^,'"`;]*)/i
const isNoColumn =
  /^(?:(?:constraint|primary|foreign|check|fulltext|spatial|exclude|like)\b|unique\b|(?:key|index)\s+["`\w]+\s*\(\s*["`a-z_])/i
/** Longer than any table. */
export const longest = 20_000

export const nameIn = (written: string): string => bare(written.split('.').at(-1)!).toLowerCase()

/** The tables that statements within these texts make. */
export function tablesIn(texts: readonly string[]): Map<string, Table> {
  const tables = new Map<string, Table>()
  const sources = texts.filter((source) => /\b(?:create|alter)\s+table\b/i.test(source))
  for (const source of sources)
    for (const found of source.matchAll(creating)) {
      const start = found.index + found[0].length
      const rest = source.slice(start, start + longest)
      const columns = columnsIn(rest.slice(0, endOf(rest)))
      const known = tables.get(nameIn(found[1]!))
      const isSame = !known || [...known.columns.keys()].join() === [...columns.keys()].join()
      // Of a table that is made anew, only the running program knows which one it is.
      tables.set(nameIn(found[1]!), {
        columns: new Map([...(known?.columns ?? []), ...columns]),
        isVague: known?.isVague === true || !isSame,
      })
    }
  for (const source of sources)
    for (const [, name = '', changes = ''] of source.matchAll(changing))
      change(tables.get(nameIn(name)), changes)
  return tables
}

/** Where the parentheses around a table end. */
function endOf(source: string): number {
  let depth = 1
  for (let at = 0; at < source.length; at++) {
    if (source[at] === '(') depth++
    else if (source[at] === ')' && --depth === 0) return at
  }
  return source.length
}

function columnsIn(body: string): Map<string, string> {
  const parts = listed(withoutComments(body))
  const keys = parts.flatMap(
    (one) => /^(?:constraint\s+\S+\s+)?primary\s+key\s*\(([^)]*)\)/i.exec(one)?.[1] ?? [],
  )
  const needed = new Set(keys.flatMap((one) => one.split(',')).map((one) => bare(one.trim())))
  return new Map(
    parts.flatMap((one): [string, string][] => {
      const [, name = '', rest = ''] = /^(["`[]?\w+["`\]]?)\s*([\s\S]*)$/.exec(one) ?? []
      if (!name || isNoColumn.test(one)) return []
      return [[bare(name), needed.has(bare(name)) ? `${rest} not null` : rest]]
    }),
  )
}

function change(table: Table | undefined, changes: string): void {
  if (!table) return
  let rest = changes
  for (let one = adding.exec(rest); one; one = adding.exec(rest)) {
    if (!isNoColumn.test(one[1]!)) table.columns.set(bare(one[1]!), one[2]!)
    rest = rest.slice(one[0].length)
  }
  table.isVague ||= /^\s*,?\s*(?:drop\s+column|rename|change|modify|alter)\b/i.test(rest)
}

/** What drivers make of a value of this type. */
function schemaOf(written: string, dialect: Dialect): JsonObject {
  const type = written.trim().toLowerCase()
  if (/^(?:tinyint\(1\)|bool)/.test(type)) return dialect === 'postgres' ? boolean : integer
  // These have more digits than a number of JavaScript.
  if (dialect === 'postgres' && /^(?:bigint|int8|bigserial|numeric|decimal)/.test(type)) return string
  if (dialect === 'mysql' && /^(?:numeric|decimal)/.test(type)) return string
  if (/^(?:(?:tiny|small|medium|big)?int|(?:small|big)?serial|year)/.test(type)) return integer
  if (/^(?:real|double|float|numeric|decimal)/.test(type)) return number
  if (/^(?:timestamp|datetime|date)/.test(type)) return dialect === 'sqlite' ? string : format('date-time')
  if (/^(?:n?(?:var)?char|character|(?:tiny|medium|long)?text|clob|uuid|enum|citext|time|inet)/.test(type))
    return string
  return dialect !== 'sqlite' && type.startsWith('json') ? anything : {}
}

/** What a column holds, as it was written. */
export const heldAs = (written: string, dialect: Dialect): { schema: JsonObject; isNullable: boolean } => ({
  schema: schemaOf(written, dialect),
  isNullable: !/\b(?:not\s+null|primary\s+key)\b|^\s*(?:small|big)?serial/i.test(written),
})
