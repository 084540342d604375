/*
 * Follows how an fx program is put together, so that functions get the values that others make for
 * them. Provide and Invoke wrap their functions in `fx.Part` values, which Options and Module join
 * into one. `fx.New` joins once more and calls the invoked functions in order through one Made. It
 * finds each argument by type and calls a provider only when something needs it.
 */
import type { Meaning } from '../program/meanings'
import type { Call, Knowledge, Native, Tracing } from '../program/natives'
import {
  itemsOf,
  type Located,
  object,
  oneOf,
  outside,
  type Typed,
  typedIn,
  unknown,
  type Value,
} from '../program/values'
import { each } from '../types/basics'

// `fx.New(fx.Provide(newRouter), fx.Invoke(addRoutes))`: functions get what others make, found by its type.

type Part = Located<'function'>

interface Container {
  provided: Part[]
  invoked: Part[]
}

/**
 * Of a wrapper only the first argument is followed, to any depth; what leads to no function is
 * dropped.
 */
const functionsIn = (values: readonly Value[]): Part[] =>
  values.flatMap((value) => {
    const one = oneOf(value)
    if (one.is === 'function') return [one]
    // `fx.Annotate(newRouter, …)`
    return one.is === 'outside' ? functionsIn((one.args ?? []).slice(0, 1)) : []
  })

/**
 * The data has only one of the two lists, so whoever joins parts must expect the other to be
 * missing.
 */
const part =
  (name: keyof Container): Native =>
  ({ args }) =>
    outside('fx.Part', { data: { [name]: functionsIn(args) } })

/**
 * The result is a part again, so groups can stand in groups. The order of the functions is kept.
 */
const joined: Native = ({ args }) => {
  const all = args.flatMap((one): Partial<Container>[] =>
    one.is === 'outside' && one.path === 'fx.Part' ? [one.data as Partial<Container>] : [],
  )
  const gathered = (name: keyof Container) => all.flatMap((one) => one[name] ?? [])
  return outside('fx.Part', { data: { provided: gathered('provided'), invoked: gathered('invoked') } })
}

/**
 * Defined types must share the very same code, foreign ones the name; kinds other than these two
 * never match.
 */
const isSame = (one: Meaning, other: Meaning): boolean =>
  one.is === 'defined'
    ? other.is === 'defined' && one.code === other.code
    : one.is === 'foreign' && other.is === 'foreign' && one.name === other.name

/** Calls functions with what the others make, each of which is made once. */
class Made {
  /**
   * Kept by function, not by type, so one that returns several things is called once for all of
   * them.
   */
  readonly #values = new Map<Part, Value>()

  constructor(
    private readonly tracer: Tracing,
    private readonly provided: readonly Part[],
  ) {}

  /**
   * Types are read in the scope of the function that names them; a parameter without a type gets
   * unknown.
   */
  call(part: Part, { module }: Pick<Call, 'module'>): Value {
    const args = part.code.parameters.map(({ type }) =>
      type ? this.#of(typedIn(part.scope, type), { module }) : unknown,
    )
    return this.tracer.call(part, args, module)
  }

  /**
   * A nullable type counts as the type inside it, so a provider of one serves whoever wants the
   * other.
   */
  #meaning(typed: Typed): Meaning {
    const { type } = typed
    return this.tracer.meanings.of(type.is === 'nullable' ? { ...typed, type: type.of } : typed)
  }

  #of(typed: Typed, call: Pick<Call, 'module'>): Value {
    const wanted = this.#meaning(typed)
    if (
      wanted.is === 'defined' &&
      wanted.code.bases.some((one) => one.is === 'named' && /\bfx\.In$/.test(one.name))
    ) {
      // A struct with `fx.In` is not made by a provider: each typed field is looked up by itself,
      // in the module of the struct.
      const { module, code } = wanted
      const fields = code.fields.flatMap(({ name, type }) =>
        type ? [[name, this.#of({ type, module }, call)] as const] : [],
      )
      return { ...object(fields), type: typed }
    }
    for (const one of this.provided) {
      const { returns } = one.code
      const types = returns?.is === 'tuple' ? returns.of : returns ? [returns] : []
      // The first provider that fits wins. The position matters for several results: of `(*Router,
      // error)` the router is at 0.
      const at = types.findIndex((type) => isSame(this.#meaning(typedIn(one.scope, type)), wanted))
      if (at < 0) continue
      const known = this.#values.get(one)
      // What needs itself has nothing yet.
      if (!known) this.#values.set(one, unknown)
      // Two providers that need each other end here, since the inner request finds the unknown
      // that was set before the call.
      const value = known ?? this.call(one, call)
      this.#values.set(one, value)
      return types.length > 1 && value.is === 'list' ? (itemsOf(value)[at] ?? unknown) : value
    }
    return this.tracer.instance(typed)
  }
}

const start: Native = (call) => {
  const whole = oneOf(joined(call))
  const { provided, invoked } = (whole as { data: Container }).data
  const made = new Made(call.tracer, provided)
  // All share the same Made, so what the first one changes in a value is there for the next.
  for (const one of invoked) made.call(one, call)
  return outside('fx.App')
}

export const goInjection: Knowledge['calls'] = {
  'fx.Provide': part('provided'),
  'fx.Invoke': part('invoked'),
  ...each('fx.Options fx.Module', joined),
  'fx.New': start,
}
