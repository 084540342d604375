import type { JsonObject } from '../../base/record'
import type { Tracing } from '../program/natives'
import { once } from '../program/once'
import { type Field, withFields } from '../program/shape'
import { hasHole } from '../program/values'
import { isTestFile } from '../test-files'
import { integer, isAnything, string } from '../types/basics'
import { orNull } from '../types/combined'
import { isEmpty } from '../types/left-open'
import {
  bare,
  type Dialect,
  heldAs,
  listed,
  longest,
  nameIn,
  outline,
  type Table,
  tablesIn,
  withoutComments,
} from './sql-tables'

// A statement of SQL names the columns of its rows, and the tables that a program creates say what these hold.

/** Those that scripts make. */
const tablesOf = once(
  ({ program }: Tracing): ReadonlyMap<string, Table> =>
    tablesIn(
      program.paths
        .filter((path) => /\.[cm]?[jt]s$/.test(path) && !isTestFile(path))
        .map((path) => program.excerpt(path, 1, Number.POSITIVE_INFINITY)),
    ),
)

function columnOf({ columns }: Table, name: string, dialect: Dialect): JsonObject {
  const written =
    columns.get(name) ?? [...columns].find(([other]) => other.toLowerCase() === name.toLowerCase())?.[1]
  if (written === undefined) return {}
  const { schema, isNullable } = heldAs(written, dialect)
  return isNullable && Object.keys(schema).length > 0 ? orNull(schema) : schema
}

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
