import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import type { Located } from '../../program/values'
import type { Outcomes } from './ways'

const all = once((): Map<unknown, Map<unknown, Map<string, unknown>>> => new Map())

/**
 * Keeps what a function does with anonymous requests, since mostly the same stands before many handlers. What hangs on
 * the address is found anew for each.
 * @param question what was asked, and all that the answer depends on besides
 */
export function keptFor<Found>(
  tracer: Tracing,
  { code, scope, self }: Located<'function'>,
  question: string,
  follow: () => Outcomes,
  judge: (ways: Outcomes) => Found,
): Found {
  // A closure may capture other values each time.
  const owner = self?.is === 'object' ? self : scope
  const type = self?.is === 'instance' && self.typed.type.is === 'named' ? self.typed.type.name : ''
  const ofCode = all(tracer).get(code) ?? new Map<unknown, Map<string, unknown>>()
  all(tracer).set(code, ofCode)
  const own = ofCode.get(owner) ?? new Map<string, unknown>()
  ofCode.set(owner, own)
  const key = `${question} ${type} ${tracer.contract.method}`
  if (own.has(key)) return own.get(key) as Found
  const ways = follow()
  const found = judge(ways)
  if (!ways.some(({ way }) => way.isOfRoute)) own.set(key, found)
  return found
}
