import { mayNameSecret } from '../../base/secret-name'
import type { DialectId } from '../../datamodel/core/sql/dialects'
import { takeApart } from './sql-tokens'

/** One column of a SELECT: what it is made of, and what it is called further out. */
interface Item {
  names: string[]
  alias: string
  place: number
}

/**
 * Which columns of a result show a secret, whatever they are called there: `password AS p`, an expression over it, and
 * what an outer SELECT makes of either.
 */
export function secretColumns(sql: string, dialect: DialectId, columns: readonly string[]): string[] {
  const tokens = takeApart(sql, dialect)
    .tokens.filter(({ kind }) => kind !== 'blank')
    .map(({ kind, text }) => ({ text, name: kind === 'quoted' ? quotedName(text, dialect) : wordOf(text) }))
  const items = itemsOf(tokens)
  const isUnited = tokens.some(({ text }) => /^(?:union|intersect|except|minus)$/i.test(text))
  const secret = new Set<string>()
  const isSecret = (name: string) => mayNameSecret(name) || secret.has(name)
  for (let size = -1; size !== secret.size; ) {
    size = secret.size
    for (const { names, alias, place } of items) {
      if (!names.some(isSecret)) continue
      secret.add(alias)
      // All that are united go by the names of the first.
      if (isUnited) for (const item of items) if (item.place === place) secret.add(item.alias)
    }
    if (secret.size > 0) for (const name of renamed(tokens)) secret.add(name)
  }
  // What has no name of its own is called by its text, or not at all.
  const known = new Set(items.map(({ alias }) => alias))
  return columns.filter((column) => {
    const name = column.toLowerCase()
    return isSecret(name) || (secret.has('') && !known.has(name) && !/^\w+$/.test(name))
  })
}

interface Token {
  text: string
  /** In small letters; empty for what names nothing. */
  name: string
}

const wordOf = (text: string): string => (/^[\p{L}_@#$]/u.test(text) ? text.toLowerCase() : '')

function quotedName(text: string, dialect: DialectId): string {
  const isText = text.startsWith("'") || (dialect === 'mysql' && text.startsWith('"'))
  return isText ? '' : text.slice(1, -1).toLowerCase()
}

/** The columns of every SELECT in a statement, at any depth. */
function itemsOf(tokens: readonly Token[]): Item[] {
  const items: Item[] = []
  tokens.forEach(({ name }, index) => {
    if (name !== 'select') return
    let depth = 0
    let place = 0
    let start = index + 1
    for (let at = start; at <= tokens.length; at++) {
      const text = tokens[at]?.text.toLowerCase()
      const isEnd = text === undefined || (depth === 0 && (text === 'from' || text === ')' || text === ';'))
      if (isEnd || (depth === 0 && text === ',')) {
        items.push(itemOf(tokens.slice(start, at), place++))
        start = at + 1
      }
      if (isEnd) return
      if (text === '(') depth++
      if (text === ')') depth--
    }
  })
  return items
}

function itemOf(tokens: readonly Token[], place: number): Item {
  const last = tokens.at(-1)
  const isCalled = last?.name && last.name !== 'end'
  return { names: tokens.map(({ name }) => name), alias: isCalled ? last.name : '', place }
}

/** `WITH t (a, b) AS (…)` and `(…) AS t (a, b)` call the columns anew. */
function renamed(tokens: readonly Token[]): string[] {
  const text = tokens.map(({ name, text }) => (name ? `"${name}"` : text === '"' ? "'" : text)).join(' ')
  const lists = text.matchAll(
    /(?:"with"|"recursive"|,|\) (?:"as" )?)\s?"[^"]*" \( ((?:"[^"]*" , )*"[^"]*") \)/g,
  )
  return [...lists].flatMap(([, names]) => names!.split(' , ').map((name) => name.slice(1, -1)))
}
