import { listOf, recordOf } from '../../base/record'
import type { Expression } from '../code'
import { eitherOf, type Scope, shaped, type Value } from './values'

// What a test says of variables: `if (! $order) return;` leaves an order.

/** The variables that are surely filled if a test holds, or if it doesn't: `$order && $isOpen`, `! $order`. */
export function filledIf(test: Expression, holds: boolean): string[] {
  if (test.is === 'name') return holds ? [test.name] : []
  if (test.is === 'put') return filledIf(test.to, holds)
  if (test.is === 'not') return filledIf(test.of, !holds)
  const isWhole = test.is === 'choice' && test.holds === (holds ? 'all' : 'any')
  return isWhole ? test.of.flatMap((one) => filledIf(one, holds)) : []
}

const isEmpty = (value: Value): boolean =>
  (value.is === 'constant' && !value.value) ||
  (value.is === 'text' && value.text === '') ||
  (value.is === 'list' && value.items.length === 0 && !value.open)

/** `$order->label ?? 'none'`: what stands there is never null. */
export function notNull(value: Value): Value {
  if (value.is === 'either') return eitherOf(value.of.map(notNull))
  if (value.is !== 'shaped') return value
  const { type, anyOf, ...rest } = value.schema
  const isThere = (one: unknown) => one !== 'null' && recordOf(one).type !== 'null'
  const [only, ...others] = listOf(type ?? anyOf).filter(isThere)
  if (!only || others.length > 0 || (type && anyOf)) return value
  return shaped(type ? { ...rest, type: only } : { ...rest, ...recordOf(only) })
}

function filled(value: Value): Value {
  if (value.is !== 'either') return notNull(value)
  const left = value.of.filter((one) => !isEmpty(one))
  return left.length > 0 ? eitherOf(left.map(notNull)) : value
}

/** Notes in a scope that these are. */
export function fill(scope: Scope, names: readonly string[]): void {
  for (const name of names) {
    const before = scope.find(name)
    const left = before && filled(before)
    if (left && left !== before) scope.names.set(name, left)
  }
}
