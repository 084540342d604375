import type { Expression, FunctionCode } from '../../code'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { list, oneOf, plainTextOf, type Scope, textOf, type Value } from '../../program/values'
import { isPlain } from './request-names'

// What functions are called with.

/**
 * What a value is then: nothing, something, or an error that refuses the request. What a function that we can't read
 * makes of nothing is `vain`: compared with nothing it is that, and otherwise may be anything.
 */
export type Fact = 'empty' | 'there' | 'refusal' | 'vain' | undefined

/** What a function is called with; the value itself where it says more than its type: `cookieOf(r, "visitor")`. */
export interface Given {
  fact: Fact
  value?: Value
}

export const isTelling = (value: Value): boolean =>
  value.is === 'function' ||
  (value.is === 'constant' && value.value !== null) ||
  // Of the address that is asked for, variables are parts.
  (value.is === 'text' && value.isSure) ||
  plainTextOf(value) !== undefined ||
  (value.is === 'list' &&
    !value.open &&
    value.items.length > 0 &&
    value.items.every((one) => one.is === 'function' || plainTextOf(one) !== undefined))

/** Tells things apart that have no name. */
const numbers = once((): ((one: object) => number) => {
  const known = new Map<object, number>()
  return (one) => {
    if (!known.has(one)) known.set(one, known.size)
    return known.get(one)!
  }
})

export function nameOf(tracer: Tracing, value: Value | undefined): string {
  if (value?.is === 'function') return `${numbers(tracer)(value.code)} ${numbers(tracer)(value.scope)}`
  if (value?.is === 'object') return String(numbers(tracer)(value.members))
  if (value?.is === 'list') return value.items.map((item) => nameOf(tracer, item)).join()
  return value ? (value.is === 'constant' ? String(value.value) : JSON.stringify(textOf(value))) : ''
}

export function handedTo(
  tracer: Tracing,
  scope: Scope,
  { parameters }: FunctionCode,
  args: readonly Expression[],
  facts: readonly Fact[],
): Given[] {
  const values = args.map((arg) => {
    const isPart = isPlain(arg) || /^(?:text|constant|function)$/.test(arg.is)
    const value = isPart ? oneOf(tracer.evaluate(arg, scope)) : undefined
    return value && isTelling(value) ? value : undefined
  })
  const last = parameters.length - 1
  const rest = values.slice(last).flatMap((value) => value ?? [])
  const isRest = parameters[last]?.rest && rest.length === args.length - last && rest.length > 0
  return facts.map((fact, at) => {
    const value = isRest && at === last ? list(rest) : values[at]
    return { fact, ...(value && { value }) }
  })
}
