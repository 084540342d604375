/*
 * Fills the gaps of a traced result from its documented type. That type replaces the result
 * outright if it is unknown or the returned values are partly known; otherwise both are walked
 * side by side, and what the code shows wins over what is told.
 */
import { fieldsIn } from './meanings'
import type { Tracing } from './natives'
import { isPartlyKnown } from './partly-known'
import { isVague } from './vague'
import { isKnown, oneOf, type Typed, unknown, type Value } from './values'

/** A result, of which documentation says the type: where the code leaves something open, that counts. */
export function withTold(tracer: Tracing, result: Value, returned: readonly Value[], typed: Typed): Value {
  if (isVague(typed.type)) return result
  const told = tracer.instance(typed)
  if (!isKnown(told)) return result
  return !isKnown(result) || isPartlyKnown(tracer, returned) ? told : filledBy(tracer, result, told)
}

/** Types may lead to themselves. */
const deepest = 5

/**
 * Gives back the same `value` when nothing was filled: the callers compare by identity to decide
 * whether to copy.
 */
function filledBy(tracer: Tracing, value: Value, all: Value, depth = 0): Value {
  const told = oneOf(all)
  // Past the limit, an unknown value still gets its type, but a known one is not looked into.
  if (!isKnown(value) || depth > deepest) return isKnown(value) ? value : all
  if (value.is === 'list' && told.is === 'list') {
    const items = value.items.map((one) => filledBy(tracer, one, told.items[0] ?? unknown, depth + 1))
    return items.every((one, at) => one === value.items[at]) ? value : { ...value, items }
  }
  if (value.is !== 'object' || value.type || told.is !== 'instance') return value
  const meaning = tracer.meanings.of(told.typed)
  const around = meaning.is === 'defined' ? meaning : told.typed
  // A told field that the object lacks is not added.
  const filled = (fieldsIn(meaning) ?? []).flatMap(({ name, type }): [string, Value][] => {
    const before = value.members.get(name)
    const now = type && before && filledBy(tracer, before, tracer.instance({ ...around, type }), depth + 1)
    return now && now !== before ? [[name, now]] : []
  })
  return filled.length > 0 ? { ...value, members: new Map([...value.members, ...filled]) } : value
}
