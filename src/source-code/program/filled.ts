import { listOf, recordOf } from '../../base/record'
import type { Expression } from '../code'
import { maybeLacking } from './shape'
import { eitherOf, Scope, shaped, type Value } from './values'

// What a test says of variables: `if (! $order) return;` leaves an order.

/** The variables that are surely filled if a test holds, or if it doesn't: `$order && $isOpen`, `! $order`. */
export function filledIf(test: Expression, holds: boolean): string[] {
  if (test.is === 'name') return holds ? [test.name] : []
  if (test.is === 'put') return filledIf(test.to, holds)
  if (test.is === 'not') return filledIf(test.of, !holds)
  // `user === null`, `user != undefined`
  if (test.is === 'same') {
    const of = isNull(test.right) ? test.left : isNull(test.left) ? test.right : undefined
    return of?.is === 'name' && holds === (test.not === true) ? [of.name] : []
  }
  const isWhole = test.is === 'choice' && test.holds === (holds ? 'all' : 'any')
  return isWhole ? test.of.flatMap((one) => filledIf(one, holds)) : []
}

const isNull = (one: Expression) => one.is === 'constant' && one.value === null

/**
 * What a choice asks for, and which of its ways is taken if there is such a thing: `is_null($order->sum) ? 0 : $order->sum`
 */
function askedIn(test: Expression, way = 0): { of: Expression; way: number } | undefined {
  if (test.is === 'not') return askedIn(test.of, 1 - way)
  if (test.is === 'same') {
    const of = isNull(test.right) ? test.left : isNull(test.left) ? test.right : undefined
    return of && { of, way: test.not ? way : 1 - way }
  }
  if (test.is === 'name' || test.is === 'member') return { of: test, way }
  const asked = test.is === 'call' && test.to.is === 'name' && test.args.length === 1 ? test.to.name : ''
  const [, isAbsent] = /^\\?(?:(is_null|empty|blank)|isset|filled)$/.exec(asked) ?? []
  if (test.is !== 'call' || !/^\\?(?:is_null|empty|blank|isset|filled)$/.test(asked)) return undefined
  return { of: test.args[0]!.value, way: isAbsent ? 1 - way : way }
}

/** `is_null($order->sum) ? 0 : $order->sum` is never null. */
export function thereAt(
  test: Expression,
  written: readonly Expression[],
  values: readonly Value[],
  { module }: Scope,
): readonly Value[] {
  const asked = /^(?:php|csharp|python|javascript)$/.test(module.language) ? askedIn(test) : undefined
  const isSame = asked && JSON.stringify(written[asked.way]) === JSON.stringify(asked.of)
  return isSame ? values.map((value, at) => (at === asked.way ? notNull(value) : value)) : values
}

const isEmpty = (value: Value, { module }: Scope): boolean =>
  (value.is === 'constant' && !value.value) ||
  (value.is === 'text' && value.text === '') ||
  // An empty list of a script is true.
  (value.is === 'list' && value.items.length === 0 && !value.open && module.language !== 'javascript')

/** `$order->label ?? 'none'`: what stands there is never null. */
export function notNull(value: Value): Value {
  if (value.is === 'either') {
    const there = value.of.filter((one) => one.is !== 'constant' || one.value !== null)
    return there.length > 0 ? eitherOf(there.map(notNull)) : value
  }
  if (value.is === 'instance' && value.mayBeNone) {
    const { mayBeNone: _, ...there } = value
    return there
  }
  if (value.is === 'instance' && value.typed.type.is === 'nullable')
    return { ...value, typed: { ...value.typed, type: value.typed.type.of } }
  if (value.is !== 'shaped') return value
  if (maybeLacking.has(value)) return notNull({ ...value })
  const { type, anyOf, ...rest } = value.schema
  const isThere = (one: unknown) => one !== 'null' && recordOf(one).type !== 'null'
  const [only, ...others] = listOf(type ?? anyOf).filter(isThere)
  if (!only || others.length > 0 || (type && anyOf)) return value
  return shaped(type ? { ...rest, type: only } : { ...rest, ...recordOf(only) })
}

function filled(value: Value, scope: Scope): Value {
  if (value.is !== 'either') return notNull(value)
  const left = value.of.filter((one) => !isEmpty(one, scope))
  return left.length > 0 ? eitherOf(left.map(notNull)) : value
}

/** `user ? { name: user.name } : null`: what variables are there where a test holds, or where it doesn't. */
export function where(scope: Scope, test: Expression | undefined, holds: boolean): Scope {
  if (!test || scope.module.language !== 'javascript') return scope
  const left = filledIf(test, holds).flatMap((name) => {
    const before = scope.find(name)
    const after = before && filled(before, scope)
    return after && after !== before ? [[name, after] as const] : []
  })
  if (left.length === 0) return scope
  const inner = new Scope(scope.module, scope)
  for (const [name, value] of left) inner.see(name, value)
  return inner
}

/** Notes in a scope that these are. */
export function fill(scope: Scope, names: readonly string[]): void {
  for (const name of names) {
    const before = scope.find(name)
    const left = before && filled(before, scope)
    if (!left || left === before) continue
    // A variable of PHP belongs to the whole function.
    if (scope.module.language === 'php') scope.names.set(name, left)
    else scope.see(name, left)
  }
}
