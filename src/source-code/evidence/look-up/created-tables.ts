import { isTestFile } from '../../test-files'
import type { Found, NamedSymbols } from './named-symbols'

/** `@Table(name = "orders")`, `@Entity('orders')`, `[Table("orders")]`, `__tablename__ = "orders"` */
const naming = /(?:[@[](?:Table|Entity)\(([^)]{0,300})\)|__tablename__ = (.{0,80}))/g
const ofDatabase = /\bname\s*[:=]\s*["'`](\w+)|^\s*["'`](\w+)/

/** Whoever sees only some of the changes takes a column for what it no longer is: then rather none. */
const longest = 5000

/** How the table of an entity was made and changed says which of its columns may be null. */
export function createdTables({ path, line, lastLine }: Found, { files }: NamedSymbols): Found[] {
  const entity = files
    .lines(path)
    .slice(line - 1, lastLine)
    .join('\n')
  const [name] = Array.from(entity.matchAll(naming)).flatMap(([, marked, assigned]) => {
    const [, named, first] = ofDatabase.exec(marked ?? assigned!) ?? []
    return named ?? first ?? []
  })
  if (!name) return []
  const statement = new RegExp(
    String.raw`^[ \t]*(create|alter)[ \t]+table[ \t]+(?:(?:if|not|exists|only)[ \t]+){0,3}(?:["\x60[]?\w+["\x60\]]?\.)?["\x60[]?${name}\b[^;]*`,
    'gim',
  )
  const isMeant = (one: string) => one.endsWith('.sql') && !isTestFile(one) && !/\bdown\b/.test(one)
  const found = files.paths
    .filter(isMeant)
    .toSorted((one, other) => one.localeCompare(other, 'en', { numeric: true }))
    .flatMap((sql) =>
      Array.from(files.text(sql).matchAll(statement)).flatMap(({ 0: text, 1: does, index }) => {
        // Keys and owners say nothing of a column.
        if (/alter/i.test(does!) && !/\b(?:column|null)\b/i.test(text)) return []
        const first = files.text(sql).slice(0, index).split('\n').length
        const last = first + text.split('\n').length - 1
        const [head = ''] = text.split('\n', 1)
        const symbol = { name, sort: 'value', line: first, lastLine: last, head } as const
        return [{ path: sql, line: first, lastLine: last, symbol, text }]
      }),
    )
  const length = found.reduce((sum, { text }) => sum + text.length, 0)
  return length > longest ? [] : found
}
