/*
 * Both functions turn a known function into one that needs less from its caller, and hand back the
 * same one where they can't. Leading arguments become names in a scope around the old code, while
 * an object of extras needs a small new function that calls the old one.
 */
import type { Expression, FunctionCode, Pattern } from '../code'
import { type Located, membersOf, Scope, type Value } from './values'

// Functions that were given some of their arguments before they are called.

const keysIn = (to: Pattern | undefined): string[] =>
  to && typeof to !== 'string' && 'fields' in to ? to.fields.map(({ key }) => key) : []

/** `check.bind(this, 'editors')` */
export function withFirst(to: Located<'function'>, given: readonly Value[]): Located<'function'> {
  const { code, scope } = to
  const [first, rest] = [code.parameters.slice(0, given.length), code.parameters.slice(given.length)]
  // A rest parameter may take several values and a pattern has no single name, so neither can be
  // bound here.
  if (given.length === 0 || first.some((one) => one.rest || (one.to && typeof one.to !== 'string'))) return to
  const inner = new Scope(scope.module, scope)
  // With two parameters and three values, the third is dropped.
  for (const [index, { name }] of first.entries()) inner.give(name, given[index]!)
  return { ...to, code: { ...code, parameters: rest }, scope: inner }
}

const named = (name: string): Expression => ({ is: 'name', name })

/** `given({ find: ({ id, db }) => … }, { db }).find({ id })` */
export function withAlso(to: Located<'function'>, also: readonly Value[]): Located<'function'> {
  const { code, scope } = to
  const keys = keysIn(code.parameters[0]?.to)
  // For the keys `id` and `db`, `{ db }` matches by one shared key; later matches are ignored.
  const more = also.find((one) => keys.some((key) => membersOf(one).has(key)))
  if (!more) return to
  // The new body names just `to`, `more` and `given`; `to` keeps its own scope.
  const inner = new Scope(scope.module, scope.module.scope)
  inner.give('to', to)
  inner.give('more', more)
  const all: Expression = { is: 'object', entries: [{ value: named('more') }, { value: named('given') }] }
  const { line, lastLine, name } = code
  const body: FunctionCode['body'] = [
    { is: 'return', value: { is: 'call', to: named('to'), args: [{ value: all }], line } },
  ]
  const parameters = [{ name: 'given', marks: [] }]
  return { is: 'function', code: { name, parameters, body, marks: [], line, lastLine }, scope: inner }
}
