import type { FunctionCode } from '../code'
import type { Call } from './natives'
import { allOf, oneOf, textOf, unknown, type Value } from './values'

/** What a function that adds nothing returned; `handed` is the index of the argument that this was, if any. */
interface Idle {
  value: Value
  handed: number
  args: readonly Value[]
}

/** More values than this are not searched for functions. */
const mostLooked = 100

/** Functions that added nothing to the program when they were called, and so need not be followed again. */
export class IdleFunctions {
  readonly #idle = new WeakMap<FunctionCode, Idle>()

  /** A function that returned its argument returns the new one, too: `filter('places', places)`. */
  find(code: FunctionCode, { args }: Call): Value | undefined {
    const known = this.#idle.get(code)
    if (!known) return undefined
    const isOther = known.args.length !== args.length || isToldElse(known.args, args)
    return args[known.handed] ?? (isOther ? undefined : known.value)
  }

  note(code: FunctionCode, { args }: Call, value: Value): void {
    if (bringsFunctions(value)) return
    const handed = args.findIndex((one) => one.is !== 'unknown' && allOf(value).includes(one))
    this.#idle.set(code, { value, handed, args })
  }
}

/** `endpointsOf(versions)` returns handlers from its arguments: with others, it has to be followed again. */
function bringsFunctions(value: Value): boolean {
  const seen = new Set([value])
  for (const one of seen) {
    if (one.is === 'function') return true
    if (seen.size > mostLooked) return false
    const inner = one.is === 'object' ? one.members.values() : one.is === 'list' ? one.items : []
    for (const part of inner) seen.add(part)
  }
  return false
}

/** With another text among the arguments, also within options, a function may return something else. */
const isToldElse = (before: readonly Value[], args: readonly Value[], depth = 2): boolean =>
  args.some((value, index) => {
    const [one, other] = [oneOf(before[index]), oneOf(value)]
    if (one === other) return false
    if (one.is === 'text' || other.is === 'text') return textOf(one) !== textOf(other)
    if (depth === 0 || one.is !== 'object' || other.is !== 'object' || other.type) return false
    const names = [...other.members.keys()]
    // `listOf(colours)`, `listOf(sizes)`
    if (names.some((name) => !one.members.has(name))) return true
    return isToldElse(
      names.map((name) => one.members.get(name) ?? unknown),
      names.map((name) => other.members.get(name)!),
      depth - 1,
    )
  })
