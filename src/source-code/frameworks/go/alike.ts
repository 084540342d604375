import type { FunctionCode } from '../../code'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { allOf, type Located, oneOf, type Scope, type Value } from '../../program/values'

const known = once((): Map<FunctionCode, Located<'function'>[]> => new Map())

/** `group.Use(signedIn())` makes a function for each group: those that have the same at hand are one. */
export function firstAlike(tracer: Tracing, value: Value): Value {
  const one = oneOf(value)
  // `if settings.IsProxied { return byHeader() }; return byToken()`
  if (one.is !== 'function' || !one.scope.parent || allOf(value).length > 1) return value
  const all = known(tracer).get(one.code) ?? []
  known(tracer).set(one.code, all)
  const found = all.find(
    (other) =>
      other === one || (other.within === one.within && isSame(other.self, one.self) && haveSame(other, one)),
  )
  if (!found && all.length < mostOfOne) all.push(one)
  return found ?? value
}

/** More of one function are not worth a search. */
const mostOfOne = 20

/** Whether the functions around both have left them the same. */
function haveSame(one: Located<'function'>, other: Located<'function'>): boolean {
  let [at, beside]: (Scope | undefined)[] = [one.scope, other.scope]
  for (; at && beside && at !== beside; at = at.parent, beside = beside.parent) {
    if (at.names.size !== beside.names.size) return false
    for (const [name, value] of at.names) if (!isSame(value, beside.names.get(name))) return false
  }
  return at === beside
}

function isSame(one: Value | undefined, other: Value | undefined): boolean {
  if (one === other) return true
  if (one?.is === 'text' && other?.is === 'text') return one.text === other.text
  if (one?.is === 'constant' && other?.is === 'constant') return one.value === other.value
  if (one?.is === 'unknown' && other?.is === 'unknown') return true
  return (
    one?.is === 'instance' &&
    other?.is === 'instance' &&
    one.variant === other.variant &&
    one.typed.type === other.typed.type &&
    one.typed.module === other.typed.module
  )
}
