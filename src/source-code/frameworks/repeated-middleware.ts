import type { FunctionCode } from '../code'
import type { Contract } from '../program/contract'
import { oneOf, type Value } from '../program/values'

// `limit(5)`, `limit(10)`: a program that decides by options what stands before a route may have the same middleware
// before it two dozen times, each under a condition of its own.

/** How often middleware has told nothing new of an operation before it is no longer followed for that. */
const enough = 2

const inVain = new WeakMap<Contract, Map<FunctionCode, number>>()

/** Follows a middleware, unless others of the same code had nothing to add to what the contract says by now. */
export function followUnlessRepeated(contract: Contract, handler: Value, follow: () => void): void {
  const one = oneOf(handler)
  const known = inVain.get(contract) ?? new Map<FunctionCode, number>()
  const times = one.is === 'function' ? (known.get(one.code) ?? 0) : 0
  if (times >= enough) return
  const before = toldBy(contract)
  follow()
  if (one.is !== 'function' || toldBy(contract) !== before) return
  inVain.set(contract, known.set(one.code, times + 1))
}

/** How much a contract says of requests and answers. */
function toldBy({ path, query, header, cookie, body, bodyTypes, replies, gaps, security }: Contract): string {
  const inputs = [path, query, header, cookie, body]
  return [
    ...inputs.map(({ members, typed }) => `${members.size}${typed ? ' typed' : ''}`),
    ...[bodyTypes.size, replies.length, gaps.size, security.size],
  ].join()
}
