import { isRecord } from '../../base/record'
import type { OwnWay } from './branches'
import type { Contract } from './contract'
import type { Tracing } from './natives'
import { partlyKnown } from './partly-known'
import { eitherOf, type Value } from './values'

// What a function gives back on one of its ways, as it is just then.

const statuses = new WeakMap<Value, Contract['statuses']>()

/** The same value, told apart from others that are given back. */
function apart(tracer: Tracing, value: Value, own: Value): Value {
  if (partlyKnown(tracer).has(value)) partlyKnown(tracer).add(own)
  return own
}

/**
 * `reply.code(404); return { error }`: what is given back goes with the status that was set before, and the same given
 * back elsewhere goes without it.
 */
export function withStatus(tracer: Tracing, value: Value): Value {
  const { contract } = tracer
  if (contract.status === undefined || !contract.isAnswering) return value
  if (value.is === 'either') return eitherOf(value.of.map((one) => withStatus(tracer, one)))
  const own = /^(?:object|list|text)$/.test(value.is) ? value : apart(tracer, value, { ...value })
  statuses.set(own, contract.statuses)
  return own
}
export const statusesWith = (value: Value): Contract['statuses'] => statuses.get(value) ?? []

/** `if not rows: return jsonify(data)`: what the code below puts into it is no part of that. */
export function asItIs(tracer: Tracing, value: Value, way: OwnWay): Value {
  const again = (one: Value) => asItIs(tracer, one, way)
  if (value.is === 'object' && !value.type) {
    const { members, optional } = value
    const left = optional && [...optional].filter((name) => !way.hasPut(value, name))
    const own = { ...value, members: new Map(members), ...(left && { optional: new Set(left) }) }
    return apart(tracer, value, own)
  }
  if (value.is === 'list' && value.isTuple)
    return apart(tracer, value, { ...value, items: value.items.map(again) })
  const held =
    value.is === 'outside' && isRecord(value.data) ? (value.data.value as Value | undefined) : undefined
  if (value.is !== 'outside' || held?.is !== 'object') return value
  return apart(tracer, value, { ...value, data: { ...(value.data as object), value: again(held) } })
}
