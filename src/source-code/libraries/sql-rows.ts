import type { JsonObject } from '../../base/record'
import type { Tracing } from '../program/natives'
import { once } from '../program/once'
import { type Field, withFields } from '../program/shape'
import { hasHole } from '../program/values'
import { isTestFile } from '../test-files'
import { anything, boolean, format, integer, isAnything, number, string } from '../types/basics'
import { orNull } from '../types/combined'
import { isEmpty } from '../types/left-open'

// A statement of SQL names the columns of its rows, and the tables that a program creates say what these hold.

export type Dialect = 'sqlite' | 'postgres' | 'mysql'

interface Table {
  /** Their types and constraints, as they are written. */
  columns: Map<string, string>
  /** It was changed in ways that aren't followed here: it may have other columns by now. */
  isVague: boolean
}

/** The same text, but what stands in parentheses or quotes is blank. */
function outline(sql: string): string {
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

const withoutComments = (sql: string): string =>
  sql
    .replace(/--[^\n]*/g, '')
    .replace(/\s+/g, ' ')
    .trim()

/** What stands between commas, but for those in parentheses. */
function listed(sql: string, plain = outline(sql)): string[] {
  const found: string[] = []
  let start = 0
  for (let at = plain.indexOf(','); at >= 0; at = plain.indexOf(',', start)) {
    found.push(sql.slice(start, at).trim())
    start = at + 1
  }
  return [...found, sql.slice(start).trim()]
}

const bare = (name: string): string => name.replace(/["`[\]]/g, '')

// ---- Tables

const creating =
  /\bcreate\s+table\s+(?:if\s+not\s+exists\s+)?((?:["`[]?\w+["`\]]?\.)?["`[]?\w+["`\]]?)\s*\(/gi
const changing =
  /\balter\s+table\s+(?:if\s+exists\s+)?((?:["`[]?\w+["`\]]?\.)?["`[]?\w+["`\]]?)\s+([^;]{1,400})/gi
const adding =
  /^\s*,?\s*add\s+(?:column\s+)?(?:if\s+not\s+exists\s+)?(["`[]?\w+["`\]]?)\s+([a-z]\w*(?:\s*\([^)]*\))?[^,'"`;]*)/i
const isNoColumn =
  /^(?:(?:constraint|primary|foreign|check|fulltext|spatial|exclude|like)\b|unique\b|(?:key|index)\s+["`\w]+\s*\(\s*["`a-z_])/i
/** Longer than any table. */
const longest = 20_000

const nameIn = (written: string): string => bare(written.split('.').at(-1)!).toLowerCase()

const tablesOf = once(({ program }: Tracing): Map<string, Table> => {
  const tables = new Map<string, Table>()
  const sources = program.paths
    .filter((path) => /\.[cm]?[jt]s$/.test(path) && !isTestFile(path))
    .map((path) => program.excerpt(path, 1, Number.POSITIVE_INFINITY))
    .filter((source) => /\b(?:create|alter)\s+table\b/i.test(source))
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
})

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

function columnOf({ columns }: Table, name: string, dialect: Dialect): JsonObject {
  const written =
    columns.get(name) ?? [...columns].find(([other]) => other.toLowerCase() === name.toLowerCase())?.[1]
  if (written === undefined) return {}
  const schema = schemaOf(written, dialect)
  const isThere = /\b(?:not\s+null|primary\s+key)\b|^\s*(?:small|big)?serial/i.test(written)
  return isThere || Object.keys(schema).length === 0 ? schema : orNull(schema)
}

// ---- Rows

/** A table as a statement names it; none for one that is made by another statement. */
interface Source {
  table: Table | undefined
  /** A row may have nothing of it. */
  isPerhaps: boolean
}

const tableNamed =
  /\b(?:from|into|update|((?:left|right|full)\s+(?:outer\s+)?)?join)\s+(?:lateral\s+)?((?:["`[]?\w+["`\]]?\.)?["`[]?\w+["`\]]?|\([^)]*\))(?:\s+(?:as\s+)?(?!(?:where|on|using|set|left|right|full|inner|cross|join|natural|order|group|limit|having|returning|values|union|window)\b)(["`[]?\w+["`\]]?))?/gi

function sourcesIn(tables: ReadonlyMap<string, Table>, plain: string): Map<string, Source> {
  return new Map(
    [...plain.matchAll(tableNamed)].map(([, outer, name = '', alias]) => [
      nameIn(alias ?? name),
      { table: tables.get(nameIn(name)), isPerhaps: outer !== undefined },
    ]),
  )
}

const given = (schema: JsonObject): Field => ({ schema, isNeeded: false, isGiven: true })

/** What a statement gives for each row; undefined where it gives none, or can't be read. */
export function rowOf(tracer: Tracing, statement: string, dialect: Dialect): JsonObject | undefined {
  if (statement.length > longest) return undefined
  const sql = withoutComments(statement)
  const plain = outline(sql)
  const start = /^\s*select\s+(?:distinct\s+)?|\breturning\s+/i.exec(plain)
  if (!start || /\b(?:union|intersect|except)\b/i.test(plain)) return undefined
  const from = start.index + start[0].length
  const to = /\sfrom\b|;|$/i.exec(plain.slice(from))!.index
  const sources = sourcesIn(tablesOf(tracer), plain)
  const fields: [string, Field][] = []
  let isOpen = sources.size === 0
  for (const one of listed(sql.slice(from, from + to), plain.slice(from, from + to))) {
    const all = /^(?:(["`[]?\w+["`\]]?)\.)?\*$/.exec(one)
    if (all) {
      const named = all[1] === undefined ? [...sources.values()] : [sources.get(nameIn(all[1]))]
      isOpen ||= named.some((source) => !source?.table || source.table.isVague)
      for (const source of named)
        for (const name of source?.table?.columns.keys() ?? [])
          fields.push([name, given(heldIn(source!, name, dialect))])
      continue
    }
    const [, expression = one, alias] = /^([\s\S]*?)\s+as\s+(["`[]?\w+["`\]]?)$/i.exec(one) ?? []
    const [, of, column] = /^(?:(["`[]?\w+["`\]]?)\.)?(["`[]?\w+["`\]]?)$/.exec(expression) ?? []
    const name = alias ?? column
    if (name === undefined || hasHole(one)) {
      isOpen = true
      continue
    }
    const source =
      of === undefined
        ? [...sources.values()].find(({ table }) => table?.columns.has(bare(column ?? '')))
        : sources.get(nameIn(of))
    const isCount = /^count\s*\(/i.test(expression)
    const schema = isCount
      ? dialect === 'postgres'
        ? string
        : integer
      : column && source
        ? heldIn(source, bare(column), dialect)
        : {}
    // Postgres takes names without quotes for small ones.
    fields.push([dialect === 'postgres' && /^\w/.test(name) ? name.toLowerCase() : bare(name), given(schema)])
  }
  const isTold = fields.every(([, { schema }]) => isAnything(schema) || !isEmpty(schema))
  // What is only half known says less than the types that the program has for its rows.
  return isTold && !isOpen ? withFields({ type: 'object' }, fields) : undefined
}

function heldIn({ table, isPerhaps }: Source, name: string, dialect: Dialect): JsonObject {
  const schema = table ? columnOf(table, name, dialect) : {}
  return isPerhaps && Object.keys(schema).length > 0 ? orNull(schema) : schema
}
