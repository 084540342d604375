/*
 * Plays the part of Go's injection containers, so that traced functions receive the values that
 * their parameters ask for. Options of fx become `fx.Part` values holding lists of `Part`, which
 * are merged and then started as one `Made`; dig and do add to a `Made` directly. `Made` looks for
 * a part whose result fits in type and tag, calls it when first needed and keeps the value for
 * later requests. With dig and do a part must therefore be provided before something asks for it,
 * while fx gathers them all before it invokes the first function.
 */
import type { Mark } from '../code'
import type { Meaning } from '../program/meanings'
import type { Call, Knowledge, Native, Tracing } from '../program/natives'
import { once } from '../program/once'
import {
  itemsOf,
  list,
  object,
  oneOf,
  outside,
  type Typed,
  textOf,
  typedIn,
  unknown,
  type Value,
} from '../program/values'
import { each } from '../types/basics'

// `fx.New(fx.Provide(newRouter), fx.Invoke(addRoutes))`: functions get what others make, found by its type, or by a
// name that both say. What many give to one group comes as a list.

/** A function that makes something, or the thing itself. */
interface Part {
  value: Value
  /**
   * The value is handed out as it is and not called, even if it is a function.
   */
  isMade?: boolean
  /** `group:"routes"` for each thing that it takes or gives. */
  takes: readonly (string | undefined)[]
  /**
   * Tags stand at the index of the result they belong to, just as `takes` follows the parameters.
   */
  gives: readonly (string | undefined)[]
  /** The interfaces that it is given as. */
  as: readonly Typed[]
}

interface Container {
  provided: Part[]
  invoked: Part[]
}

/** One of the things that a part gives. */
interface Result {
  typed: Typed | undefined
  tag: string | undefined
  /**
   * Picks this result out of all that the part returned.
   */
  of(value: Value): Value
}

/**
 * Brings a tag to the form in which tags are compared: `group:"routes,flatten"` becomes `group
 * routes`, without the option after the comma.
 */
const tagIn = (written: string | undefined) => {
  const [, kind, name] = /\b(group|name):"([^",]+)/.exec(written ?? '') ?? []
  return kind && `${kind} ${name}`
}

/**
 * Gives the same form as `tagIn`, but from the marks of a struct's field; the two must agree,
 * since tags are matched as whole strings.
 */
const tagOf = (marks: readonly Mark[]): string | undefined => {
  for (const { name, args } of marks) {
    const value = args[0]?.value
    if (/^(?:group|name)$/.test(name) && value?.is === 'text') return `${name} ${value.value.split(',')[0]}`
  }
  return undefined
}

const typeOf = (value: Value): Typed | undefined => {
  const one = oneOf(value)
  return one.is === 'object' ? one.type : one.is === 'instance' ? one.typed : undefined
}

/** `fx.Annotate(newUsers, fx.As(new(Route)), fx.ResultTags(`group:"routes"`))` */
const annotated: Native = ({ args: [value = unknown, ...notes] }) => {
  const said = (name: string) =>
    notes.flatMap((one) => (one.is === 'outside' && one.path === name ? (one.args ?? []) : []))
  // `map` keeps an undefined entry for an argument without a tag, so the later tags stay at their
  // positions.
  const part: Part = {
    value,
    takes: said('fx.ParamTags').map((one) => tagIn(textOf(one))),
    gives: said('fx.ResultTags').map((one) => tagIn(textOf(one))),
    as: said('fx.As').flatMap((one) => typeOf(one) ?? []),
  }
  return outside('fx.Annotated', { data: part })
}

const noted =
  (path: string): Native =>
  ({ args }) =>
    outside(path, { args })

const partsIn = (values: readonly Value[], isMade = false): Part[] =>
  values.flatMap((value) => {
    const one = oneOf(value)
    if (one.is === 'outside' && one.path === 'fx.Annotated') return [{ ...(one.data as Part), isMade }]
    // A plain value counts only when it is supplied as made; anything else that isn't a function
    // is dropped.
    return isMade || one.is === 'function' ? [{ value: one, isMade, takes: [], gives: [], as: [] }] : []
  })

const part =
  (name: keyof Container, isMade = false): Native =>
  ({ args }) =>
    outside('fx.Part', { data: { [name]: partsIn(args, isMade) } })

const joined: Native = ({ args }) => {
  // Arguments that aren't parts, such as the name of a module, are skipped. The result is a part
  // again, so options can be nested.
  const all = args.flatMap((one): Partial<Container>[] =>
    one.is === 'outside' && one.path === 'fx.Part' ? [one.data as Partial<Container>] : [],
  )
  const gathered = (name: keyof Container) => all.flatMap((one) => one[name] ?? [])
  return outside('fx.Part', { data: { provided: gathered('provided'), invoked: gathered('invoked') } })
}

/**
 * Defined types are the same if they share their code, foreign ones if they share their name; any
 * other kinds never match.
 */
const isSame = (one: Meaning, other: Meaning): boolean =>
  one.is === 'defined'
    ? other.is === 'defined' && one.code === other.code
    : one.is === 'foreign' && other.is === 'foreign' && one.name === other.name

/** Calls functions with what the others make, each of which is made once. */
class Made {
  /**
   * Keyed by the part object itself, so the same function provided twice is called for each.
   */
  readonly #values = new Map<Part, Value>()

  constructor(
    private readonly tracer: Tracing,
    readonly provided: Part[],
  ) {}

  call({ value, takes }: Part, call: Pick<Call, 'module'>): Value {
    if (value.is !== 'function') return value
    const args = value.code.parameters.flatMap(({ type, rest }, index): Value[] => {
      const tag = takes[index]
      // A rest parameter takes the members of its group as separate arguments, and none if it has
      // no tag.
      if (rest) return tag ? this.#group(tag, call) : []
      return [type ? this.of(typedIn(value.scope, type), tag, call) : unknown]
    })
    return this.tracer.call(value, args, call.module)
  }

  #value(one: Part, call: Pick<Call, 'module'>): Value {
    const known = this.#values.get(one)
    // In a circle this finds the `unknown` set below, which ends the recursion: if A needs B and B
    // needs A, B is made with an unknown A.
    if (known) return known
    // What needs itself has nothing yet.
    this.#values.set(one, unknown)
    const value = one.isMade ? one.value : this.call(one, call)
    this.#values.set(one, value)
    return value
  }

  /**
   * A nullable type is compared by what it wraps, so `*Router` and `Router` find each other.
   */
  #meaning(typed: Typed): Meaning {
    const { type } = typed
    return this.tracer.meanings.of(type.is === 'nullable' ? { ...typed, type: type.of } : typed)
  }

  /** A struct that says by what it builds on that its fields are what is meant. */
  #fields(typed: Typed, base: RegExp): { name: string; typed: Typed; tag: string | undefined }[] | undefined {
    const meaning = this.#meaning(typed)
    if (meaning.is !== 'defined') return undefined
    const { code, module } = meaning
    // Undefined means an ordinary type, which callers treat as one thing; an empty list would mean
    // a struct without fields to fill.
    if (!code.bases.some((one) => one.is === 'named' && base.test(one.name))) return undefined
    return code.fields.flatMap(({ name, type, marks }) =>
      type ? [{ name, typed: { type, module }, tag: tagOf(marks) }] : [],
    )
  }

  #results({ value, isMade, gives, as }: Part): Result[] {
    const own = { tag: gives[0], of: (made: Value) => made }
    // The interfaces replace the part's own type, so it can no longer be found by that one. They
    // all share the first tag.
    if (as.length > 0) return as.map((typed) => ({ ...own, typed }))
    if (isMade || value.is !== 'function') return [{ ...own, typed: typeOf(value) }]
    const { returns } = value.code
    const types = returns?.is === 'tuple' ? returns.of : returns ? [returns] : []
    return types.flatMap((type, at): Result[] => {
      const typed = typedIn(value.scope, type)
      // For `func() (*DB, error)` the made value is a list of two, and the result at 0 takes its
      // first item.
      const of = (made: Value) =>
        types.length > 1 && made.is === 'list' ? (itemsOf(made)[at] ?? unknown) : made
      const fields = this.#fields(typed, /\b(?:fx|dig)\.Out$/)
      if (!fields) return [{ typed, tag: gives[at], of }]
      return fields.map(({ name, ...rest }) => ({
        ...rest,
        // Each field of such a struct is a result of its own, with the tag from its mark, and is
        // read from the struct when needed.
        of: (made) => this.tracer.member(of(made), name, value.scope.module),
      }))
    })
  }

  /**
   * Goes by the tag alone, in the order of providing, and makes just the parts that have it.
   */
  #group(tag: string, call: Pick<Call, 'module'>): Value[] {
    return this.provided.flatMap((one) =>
      this.#results(one).flatMap((result) => (result.tag === tag ? result.of(this.#value(one, call)) : [])),
    )
  }

  of(typed: Typed, tag: string | undefined, call: Pick<Call, 'module'>): Value {
    // This comes first because such a struct isn't provided by anyone: its fields are looked up
    // one by one, each with its own tag.
    const fields = this.#fields(typed, /\b(?:fx|dig)\.In$/)
    if (fields) {
      const members = fields.map((one) => [one.name, this.of(one.typed, one.tag, call)] as const)
      return { ...object(members), type: typed }
    }
    if (tag?.startsWith('group ')) return list(this.#group(tag, call))
    const wanted = this.#meaning(typed)
    for (const one of this.provided) {
      // The first match wins. Tags must be equal even when absent, so a request without a name
      // doesn't find a part that has one.
      const found = this.#results(one).find(
        (result) => result.tag === tag && result.typed && isSame(this.#meaning(result.typed), wanted),
      )
      if (found) return found.of(this.#value(one, call))
    }
    // Nobody gives this type, so a bare instance stands in and tracing can go on with its type.
    return this.tracer.instance(typed)
  }
}

const start: Native = (call) => {
  const whole = oneOf(joined(call))
  const { provided, invoked } = (whole as { data: Container }).data
  const made = new Made(call.tracer, provided)
  // Makers run only as these functions ask for them; what none of them needs is not called.
  for (const one of invoked) made.call(one, call)
  return outside('fx.App')
}

/** `container.Provide(newRouter)`, `container.Invoke(addRoutes)` */
const dug =
  (work: (made: Made, part: Part, call: Call) => unknown): Native =>
  (call) => {
    const { self, args } = call
    const made = self?.is === 'outside' && self.data instanceof Made ? self.data : undefined
    // Without a known container nothing is done. Only the first argument is the function; options
    // may follow it.
    for (const part of made ? partsIn(args.slice(0, 1)) : []) work(made!, part, call)
    return unknown
  }

/** `do.Provide(injector, newRouter)`, `do.MustInvoke[*Router](injector)`: programs have one of these, mostly. */
const injector = once((tracer: Tracing): Made => new Made(tracer, []))

const giving =
  (isNamed: boolean, isMade: boolean): Native =>
  ({ tracer, args, types }) => {
    // The injector at index 0 isn't looked at, as the one kept for the tracer is used; a name
    // moves the value from 1 to 2.
    const value = args[isNamed ? 2 : 1] ?? unknown
    const gives = isNamed ? [`name ${textOf(args[1])}`] : []
    // The type arguments serve as `as`, so they decide what the part is found by.
    injector(tracer).provided.push({ value, isMade, takes: [], gives, as: types })
    return unknown
  }

const asking =
  (isNamed: boolean, mayFail: boolean): Native =>
  (call) => {
    const [typed] = call.types
    if (!typed) return unknown
    const value = injector(call.tracer).of(typed, isNamed ? `name ${textOf(call.args[1])}` : undefined, call)
    // The forms that may fail return two things in Go, the value and an error, so the caller gets
    // a list to take apart.
    return mayFail ? list([value, unknown]) : value
  }

export const goInjection: Knowledge['calls'] = {
  'fx.Provide': part('provided'),
  'fx.Supply': part('provided', true),
  'fx.Invoke': part('invoked'),
  'fx.Annotate': annotated,
  ...Object.fromEntries(['fx.As', 'fx.ParamTags', 'fx.ResultTags'].map((name) => [name, noted(name)])),
  ...each('fx.Options fx.Module', joined),
  'fx.New': start,
  // Packages of a firm's own may begin the program with them.
  'fx.Part.handed': (call) => start({ ...call, args: [call.self!] }),
  'dig.New': ({ tracer }) => outside('dig.Container', { data: new Made(tracer, []) }),
  'dig.Container.Provide': dug((made, part) => made.provided.push(part)),
  'dig.Container.Invoke': dug((made, part, call) => made.call(part, call)),
  'do.Provide': giving(false, false),
  'do.ProvideNamed': giving(true, false),
  'do.ProvideValue': giving(false, true),
  'do.ProvideNamedValue': giving(true, true),
  'do.MustInvoke': asking(false, false),
  'do.MustInvokeNamed': asking(true, false),
  'do.Invoke': asking(false, true),
  'do.InvokeNamed': asking(true, true),
}
