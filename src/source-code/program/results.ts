import type { FunctionCode } from '../code'
import type { Call } from './natives'
import type { Located, Value } from './values'

interface Result {
  to: Located<'function'>
  args: readonly Value[]
  value: Value
}

/** More ways to call one function are not worth a search. */
const mostOfOne = 12

/**
 * What functions came to that only compute something. Programs ask for their settings, their log and their database
 * again and again, and each answer costs as much as the first.
 */
export class Results {
  readonly #known = new WeakMap<FunctionCode, Result[]>()

  find(to: Located<'function'>, { args, named, types }: Call): Value | undefined {
    if (named.size > 0 || types.length > 0) return undefined
    for (const one of this.#known.get(to.code) ?? []) {
      const isHere = one.to.scope === to.scope && one.to.self === to.self && one.args.length === args.length
      if (isHere && areSame(one.args, args)) return one.value
    }
    return undefined
  }

  note(to: Located<'function'>, { args, named, types }: Call, value: Value): void {
    if (named.size > 0 || types.length > 0) return
    const known = this.#known.get(to.code) ?? []
    if (known.length < mostOfOne) known.push({ to, args, value })
    this.#known.set(to.code, known)
  }
}

function areSame(these: readonly Value[], others: readonly Value[]): boolean {
  for (let at = 0; at < these.length; at++) if (!isSame(these[at]!, others[at]!)) return false
  return true
}

function isSame(one: Value, other: Value): boolean {
  if (one === other) return true
  if (one.is === 'text' && other.is === 'text') return one.text === other.text
  if (one.is === 'constant' && other.is === 'constant') return one.value === other.value
  if (one.is === 'outside' && other.is === 'outside') {
    return one.path === other.path && !one.data && !other.data && one.self === other.self
  }
  return one.is === 'unknown' && other.is === 'unknown'
}
