import { onceIn } from '../../base/once-in'
import type { FunctionCode, TypeCode } from '../code'
import { basicSchema, heldBy } from './holding'
import type { Meaning } from './meanings'
import { methodsNamed } from './methods'
import type { Tracing } from './natives'
import { isVague } from './vague'
import { type Located, type Module, oneOf, type Typed, type Value } from './values'

// Java and C# tell methods of one name apart by the types of their parameters.

interface Overload {
  code: FunctionCode
  module: Module
  bound: Typed['bound']
}

const mostAbove = 12

/** All methods of that name that this object can do, those of its own type first. */
function* overloads(tracer: Tracing, of: Meaning | undefined, name: string, depth = 0): Generator<Overload> {
  if (of?.is !== 'defined' || depth > mostAbove) return
  const { code, module, bound } = of
  for (const one of methodsNamed(code, name)) yield { code: one, module, bound }
  // Constructors are not inherited.
  if (name === 'constructor') return
  for (const base of tracer.meanings.bases(of))
    yield* overloads(tracer, tracer.meanings.of(base), name, depth + 1)
}

/** By what somebody was asked to do it: a type, or one whose parameters stand for others. */
const known = new WeakMap<TypeCode | Meaning, Map<string, readonly Overload[]>>()

function overloadsOf(tracer: Tracing, owner: Meaning & { is: 'defined' }, name: string): readonly Overload[] {
  const key = owner.bound.size > 0 ? owner : owner.code
  const own = known.get(key) ?? new Map<string, readonly Overload[]>()
  known.set(key, own)
  return onceIn(own, name, () => [...overloads(tracer, owner, name)])
}

const isA = (tracer: Tracing, of: Meaning, wanted: Meaning & { is: 'defined' }, depth = 0): boolean =>
  of.is === 'defined' &&
  (of.code === wanted.code ||
    (depth < mostAbove &&
      tracer.meanings.bases(of).some((base) => isA(tracer, tracer.meanings.of(base), wanted, depth + 1))))

/** The type of a parameter, as far as it tells overloads apart. */
function kindTaken({ meanings }: Tracing, typed: Typed): string | Meaning | undefined {
  const { language } = typed.module
  if (isVague(typed.type)) return undefined
  const meaning = meanings.of(typed)
  if (meaning.is === 'defined') return meaning
  if (meaning.is === 'form') return meaning.type.is === 'list' ? 'array' : undefined
  const held = heldBy(meaning, language)
  if (held) return held.as === 'list' ? 'array' : held.as === 'map' ? 'object' : undefined
  const type = basicSchema(meaning.name, language)?.type
  return type === 'integer' ? 'number' : (type as string | undefined)
}

/** A thing of a package is neither a text nor a number; `T` may be anything. */
const ofPackage = ({ type }: Typed) =>
  type.is === 'named' && !isVague(type) && !/^[A-Z]$/.test(type.name) ? 'other' : undefined

function kindOf(tracer: Tracing, value: Value | undefined): string | Meaning | undefined {
  const one = oneOf(value)
  switch (one.is) {
    case 'text':
      return 'string'
    case 'constant':
      return one.value === null ? undefined : typeof one.value
    case 'shaped':
      return one.schema.type === 'integer' ? 'number' : (one.schema.type as string | undefined)
    case 'list':
      return 'array'
    case 'instance':
      return kindTaken(tracer, one.typed) ?? ofPackage(one.typed)
    case 'object':
      return one.type ? kindTaken(tracer, one.type) : 'object'
    case 'outside':
      return one.path.endsWith('()') ? undefined : 'other'
    case 'function':
      return 'function'
    default:
      return undefined
  }
}

/** `@RequestBody JSONObject car` may hold anything, but is no type of the program's own. */
function isSentWhole(value: Value | undefined): boolean {
  const one = oneOf(value)
  return one.is === 'input' && !one.input.isPart && !one.input.typed
}

/** How well a value fits there: not at all (0), as anything would, or as what is asked for. */
function fit(tracer: Tracing, value: Value | undefined, taken: string | Meaning | undefined): number {
  const kind = kindOf(tracer, value)
  if (typeof taken === 'object' && isSentWhole(value)) return 0
  // `isEmpty(sent.get("id"))` is meant for an `Object`, even beside `isEmpty(String text)`.
  if (taken === undefined || kind === undefined) return taken === undefined ? 1 : 0.9
  if (typeof taken === 'string' || typeof kind === 'string') return taken === kind ? 2 : 0
  if (taken.is !== 'defined' || !isA(tracer, kind, taken)) return 0
  // `json(Member member)` is meant for one, even beside `json(User user)`.
  return kind.is === 'defined' && kind.code === taken.code ? 3 : 2
}

/** The type of the items of a list. */
function itemsTaken({ meanings }: Tracing, typed: Typed): Typed | undefined {
  const meaning = meanings.of(typed)
  if (meaning.is === 'form' && meaning.type.is === 'list') return { ...meaning.typed, type: meaning.type.of }
  const held = meaning.is === 'foreign' ? heldBy(meaning, typed.module.language) : undefined
  return held?.as === 'list' ? held.of : undefined
}

/** Lists are told apart by their items. */
function fitTo(tracer: Tracing, value: Value, typed: Typed): number {
  const whole = fit(tracer, value, kindTaken(tracer, typed))
  const items = whole === 2 ? itemsTaken(tracer, typed) : undefined
  const [item] = items ? tracer.itemsOf(value) : []
  return items && item && fit(tracer, item, kindTaken(tracer, items)) === 0 ? 0 : whole
}

const fitsOf = (tracer: Tracing, { code, module, bound }: Overload, args: readonly Value[]): number[] =>
  args.map((value, index) => {
    const { type, rest } = code.parameters[index] ?? {}
    return type && !rest ? fitTo(tracer, value, { type, module, ...(bound && { bound }) }) : 1
  })

/** Whether a method surely takes something else: `Accepted(cars)` isn't meant for `Accepted(int id)`. */
export function refuses(
  tracer: Tracing,
  { code, scope: { module }, bound }: Located<'function'>,
  args: readonly Value[],
): boolean {
  const fits = fitsOf(tracer, { code, module, bound }, args)
  return args.some((value, index) => fits[index] === 0 && kindOf(tracer, value) !== 'other')
}

/** `json(found)`, where there is one for each type, and nothing is known of what was found: any of these may be meant. */
function isAnyOf(tracer: Tracing, all: readonly Overload[], args: readonly Value[]): boolean {
  const [first, ...others] = all
  if (!first || others.length === 0 || first.module.language !== 'java') return false
  const returned = new Set(all.map(({ code }) => JSON.stringify(code.returns)))
  const isTold = returned.size === 1 && first.code.returns && !isVague(first.code.returns)
  const typeAt = ({ code, module, bound }: Overload, index: number) => {
    const type = code.parameters[index]?.type
    const taken = type && kindTaken(tracer, { type, module, ...(bound && { bound }) })
    return typeof taken === 'object' && taken.is === 'defined' ? taken.code : undefined
  }
  const areTold =
    isTold && tracer.meanings.of({ type: first.code.returns!, module: first.module }).is === 'defined'
  return (
    !areTold &&
    args.some((value, index) => {
      const types = new Set(all.map((one) => typeAt(one, index)))
      return kindOf(tracer, value) === undefined && types.size === all.length && !types.has(undefined)
    })
  )
}

/** The one of its name that is meant by these arguments. */
export function overloadFor(
  tracer: Tracing,
  to: Located<'function'>,
  args: readonly Value[],
): Located<'function'> & { isGuess?: true } {
  const { code, self } = to
  const typed = self?.is === 'instance' ? self.typed : self?.is === 'object' ? self.type : undefined
  const owner: Meaning | undefined =
    self?.is === 'type'
      ? { is: 'defined', code: self.code, module: self.module, bound: new Map() }
      : typed && tracer.meanings.of(typed)
  if (owner?.is !== 'defined') return to
  const all = overloadsOf(tracer, owner, code.name)
  if (all.length < 2 || !all.some((one) => one.code === code)) return to
  let best: { found: Overload; points: number; alike: Overload[] } | undefined
  // Of overloads that fit equally well, the one that was passed is kept.
  for (const found of all.toSorted((one, other) => +(other.code === code) - +(one.code === code))) {
    const { parameters } = found.code
    const needed = parameters.filter(({ rest, value }) => !rest && !value).length
    const takesMore = parameters.some(({ rest }) => rest)
    if (args.length < needed || (args.length > parameters.length && !takesMore)) continue
    const fits = fitsOf(tracer, found, args)
    const points = fits.includes(0) ? -1 : fits.reduce((sum, one) => sum + one, 0)
    // `log(text, ...more)` is chosen only where no exact overload fits.
    const isExact = parameters.length === args.length && !takesMore
    const whole = points < 0 ? points : points + Number(isExact)
    if (!best || whole > best.points) best = { found, points: whole, alike: [found] }
    else if (whole === best.points) best.alike.push(found)
  }
  if (!best) return to
  const isGuess = best.points >= 0 && isAnyOf(tracer, best.alike, args)
  if (best.found.code === code) return isGuess ? { ...to, isGuess } : to
  const { found } = best
  return {
    ...to,
    code: found.code,
    scope: found.module.scope,
    bound: found.bound ?? to.bound,
    ...(isGuess && { isGuess }),
  }
}
