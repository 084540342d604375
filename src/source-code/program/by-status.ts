import type { Contract } from './contract'
import type { Tracing } from './natives'
import { partlyKnown } from './partly-known'
import { eitherOf, membersOf, type Value } from './values'

const statusIn = (one: Value): number | undefined => {
  const members = membersOf(one)
  const said = members.get('status') ?? members.get('statusCode')
  const status = said?.is === 'constant' ? Number(said.value) : 0
  return status >= 200 && status < 600 ? status : undefined
}

/** What a function gives, apart for each status to answer with: `{ status: 404, error }`, `{ status: 200, order }`. */
export function byStatus(value: Value): Value[] {
  if (value.is !== 'either') return []
  const groups = new Map<number | undefined, Value[]>()
  for (const one of value.of) {
    const status = statusIn(one)
    groups.set(status, [...(groups.get(status) ?? []), one])
  }
  return [...groups.values()].map(eitherOf)
}

const statuses = new WeakMap<Value, Contract['statuses']>()

/**
 * `reply.code(404); return { error }`: what is given back goes with the status that was set before, and the same given
 * back elsewhere goes without it.
 */
export function withStatus(tracer: Tracing, value: Value): Value {
  const { contract } = tracer
  if (contract.status === undefined || !contract.isAnswering) return value
  if (value.is === 'either') return eitherOf(value.of.map((one) => withStatus(tracer, one)))
  const own = /^(?:object|list|text)$/.test(value.is) ? value : { ...value }
  if (partlyKnown(tracer).has(value)) partlyKnown(tracer).add(own)
  statuses.set(own, contract.statuses)
  return own
}
export const statusesWith = (value: Value): Contract['statuses'] => statuses.get(value) ?? []
