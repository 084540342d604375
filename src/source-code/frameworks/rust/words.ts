import type { Type } from '../../code'
import type { Tracing } from '../../program/natives'
import type { Located } from '../../program/values'
import { refusal } from '../../sign-in/refusing'

/** Where a request would show who sends it. */
export interface Read {
  place: 'header' | 'cookie' | 'query'
  name: string
}

/** Errors are named for what is wrong: `Error::InvalidSession`, `WebError::Authorization("…")`. */
export const refuses = new RegExp(
  `${refusal.source}|\\bauth\\w*::|::(?:authoriz|authentic|unauth|not_?logged|(?:invalid|missing|no)_?(?:session|token|credential|auth))`,
  'i',
)

/** The text of a function; where a macro wrote it, that of the macro. */
export function textOfCode({ program }: Tracing, { code, scope }: Located<'function'>): string {
  const { path } = scope.module
  const own = program.excerpt(path, code.line, code.lastLine)
  const name = /^\s*(?:\w+::)*(\w+)!/.exec(own)?.[1]
  const { source = '' } = (name && program.macro(name, path)) || {}
  const start = source.search(new RegExp(`\\bmacro_rules!\\s*${name}\\b`))
  return start < 0 ? own : source.slice(start, source.indexOf('\n}', start))
}

/** What stands in the brackets of an extractor: `Json<NewUser>`. */
export const heldIn = (type: Type | undefined): Type | undefined =>
  type?.is === 'named' ? type.of[0] : undefined

export const shortName = (type: Type | undefined): string =>
  type?.is === 'named' ? type.name.split('::').at(-1)! : ''
