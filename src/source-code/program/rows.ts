import type { FunctionCode } from '../code'
import type { Program } from './program'
import { list, type Module, type Value } from './values'

// Scripts say by a type what a statement of SQL gives, and no compiler checks that.

const statement =
  /\b(?:select|returning)\b[^;`]*?\bfrom\b|\breturning\s+[*"\w]|\.(?:from|into)\(\s*['"`]\w+['"`]\s*\)/i
const asking = new WeakMap<FunctionCode, boolean>()

/** Whether a function asks a database in its words. */
export function asksInSql({ path, language }: Module, code: FunctionCode, program: Program): boolean {
  if (language !== 'javascript') return false
  const known = asking.get(code) ?? statement.test(program.excerpt(path, code.line, code.lastLine))
  asking.set(code, known)
  return known
}

/** The same things of a type, as rows. */
export function asRows(value: Value): Value {
  if (value.is === 'instance')
    return value.row ? value : { ...value, row: { related: new Map(), isOfStatement: true } }
  if (value.is === 'list') return list(value.items.map(asRows), value.open)
  return value.is === 'either' ? { ...value, of: value.of.map(asRows) } : value
}
