import type { FunctionCode } from '../code'
import type { Call } from './natives'
import type { Located, Typed, Value } from './values'

interface Result {
  to: Located<'function'>
  args: readonly Value[]
  value: Value
  /** The exceptions that it may throw with these arguments. */
  thrown: readonly Value[]
}

/** More ways to call one function are not worth a search. */
const mostOfOne = 12

/**
 * What functions came to that only compute something. Programs ask for their settings, their log and their database
 * again and again, and each answer costs as much as the first.
 */
export class Results {
  readonly #known = new WeakMap<FunctionCode, Result[]>()

  /** @param isPlain whether nothing but its type is known of an instance, so that another one is the same */
  constructor(private readonly isPlain: (one: Located<'instance'>) => boolean) {}

  find(to: Located<'function'>, call: Call): Result | undefined {
    const { args } = call
    const known = isTold(call) ? this.#known.get(to.code) : undefined
    for (const one of known ?? []) {
      const isMeant = one.to.scope === to.scope && one.args.length === args.length
      if (isMeant && this.#areAlike(one.to.self, to.self) && this.#areSame(one.args, args)) return one
    }
    return undefined
  }

  note(to: Located<'function'>, call: Call, value: Value, thrown: readonly Value[]): void {
    if (!isTold(call)) return
    const { args } = call
    const known = this.#known.get(to.code) ?? []
    if (known.length < mostOfOne) known.push({ to, args, value, thrown })
    this.#known.set(to.code, known)
  }

  #areSame(these: readonly Value[], others: readonly Value[]): boolean {
    for (let at = 0; at < these.length; at++) if (!this.#isSame(these[at]!, others[at]!)) return false
    return true
  }

  #isSame(one: Value, other: Value): boolean {
    if (one === other) return true
    if (one.is === 'text' && other.is === 'text') return one.text === other.text
    if (one.is === 'constant' && other.is === 'constant') return one.value === other.value
    if (one.is === 'outside' && other.is === 'outside') {
      return one.path === other.path && !one.data && !other.data && one.self === other.self
    }
    return (one.is === 'unknown' && other.is === 'unknown') || this.#areAlike(one, other)
  }

  #areAlike(one: Value | undefined, other: Value | undefined): boolean {
    if (one === other) return true
    return (
      one?.is === 'instance' &&
      other?.is === 'instance' &&
      one.variant === other.variant &&
      one.field === other.field &&
      isSameType(one.typed, other.typed) &&
      this.isPlain(one) &&
      this.isPlain(other)
    )
  }
}

/** Whether its arguments by place say all of a call. */
const isTold = ({ named, types, hasMore }: Call): boolean =>
  named.size === 0 && types.length === 0 && !hasMore

function isSameType(one: Typed, other: Typed): boolean {
  if (one.module !== other.module || one.bound?.size || other.bound?.size) return false
  const [these, others] = [one.type, other.type]
  const areNames = these.is === 'named' && others.is === 'named' && these.of.length + others.of.length === 0
  return these === others || (areNames && these.name === others.name)
}
