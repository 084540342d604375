/*
 * Works out, for a single call, which types the type parameters of the called function stand for.
 * Pairs of name and type come from four sources: the type arguments written at the call, classes
 * handed over as values, the signatures of functions handed over, and in C# the types of the
 * arguments. The pairs are laid over what the function was bound to before, in that order, so a
 * later source wins where two name the same parameter.
 */
import { named, type Type } from '../code'
import type { Following } from './following'
import type { Call } from './natives'
import { type Located, type Module, oneOf, type Typed, typedIn, type Value } from './values'

// What the type parameters of a function stand for in a call.

/** What the names of its types stand for: `decode[User](r)`, and in Python `users = routes_for(User)`. */
export function boundBy(
  tracer: Following,
  { code: { types: own = [], parameters }, scope, bound, self }: Located<'function'>,
  call: Call,
): Typed['bound'] {
  // `Page<Car>.Of(cars)`
  const around = scope.module.language === 'csharp' && self?.is === 'type' ? self.code.parameters : []
  // The function's own parameters come first, since the written type arguments are matched by
  // place. Those of the class follow only while unbound: for `Page<Car>.Of(cars)`, `T` of `Page`
  // is then at place 0, where `Car` is.
  const types = [...own, ...around.filter((name) => !bound?.has(name))]
  const said = types.flatMap((name, index) => {
    const given = call.types[index]
    return given ? [[name, given] as const] : []
  })
  const { language } = scope.module
  const values = parameters.flatMap(({ name, type }, index) => {
    const value = call.named.get(name) ?? call.args[index]
    if (value?.is !== 'type') return []
    // `checked<T>(type: ClassType<T>, body: string)`, `new () => T`
    const made = type?.is === 'named' ? type.of[0] : type?.is === 'function' ? type.gives : undefined
    const own = made?.is === 'named' && types.includes(made.name) ? made.name : undefined
    // In Python the parameter itself is the name that stands for the class; in JavaScript it is
    // the `T` found within the parameter's type.
    const bound = language === 'python' ? name : language === 'javascript' ? own : undefined
    return bound ? [[bound, { type: named(value.code.name), module: value.module }] as const] : []
  })
  const functions =
    types.length === 0
      ? []
      : parameters.flatMap(({ type }, index) =>
          boundByFunction(tracer, types, type, scope.module, call.args[index]),
        )
  // Types written at the call leave nothing to infer.
  const inferred =
    language === 'csharp' && said.length === 0 && types.length > 0
      ? parameters.flatMap(({ name, type }, index) =>
          boundByValue(tracer, types, type, call.named.get(name) ?? call.args[index]),
        )
      : []
  const found = [...said, ...values, ...functions, ...inferred]
  return found.length > 0 ? new Map([...(bound ?? []), ...found]) : bound
}

/** `show(found)`, where `Show<T>(Result<T> result)` gets a `Result<Car>` */
function boundByValue(
  tracer: Following,
  types: readonly string[],
  type: Type | undefined,
  value: Value | undefined,
): [string, Typed][] {
  const one = oneOf(value)
  if (type?.is === 'nullable') return boundByValue(tracer, types, type.of, value)
  // The first item speaks for the whole list.
  if (type?.is === 'list')
    return boundByValue(tracer, types, type.of, one.is === 'list' ? one.items[0] : undefined)
  if (type?.is !== 'named') return []
  const typed = one.is === 'instance' ? one.typed : one.is === 'object' ? one.type : undefined
  if (types.includes(type.name)) return typed ? [[type.name, typed]] : []
  if (type.of.length === 0) return []
  if (one.is === 'list') return boundByValue(tracer, types, type.of[0], one.items[0])
  const meaning = typed && tracer.meanings.of(typed)
  // The type arguments of the value in the order of its class, to be matched by place: for
  // `Result<T>` and a `Result<Car>`, `T` is at 0 and so is `Car`.
  const parts: readonly (Typed | undefined)[] =
    meaning?.is === 'defined'
      ? meaning.code.parameters.map((name) => meaning.bound.get(name))
      : meaning?.is === 'foreign'
        ? meaning.of
        : []
  return type.of.flatMap((part, at) =>
    part.is === 'named' && types.includes(part.name) && parts[at] ? [[part.name, parts[at]]] : [],
  )
}

/**
 * `handle(create)`, where `handle` takes a `func(In) Out`, or a type that is one: what `create` takes says what `In`
 * is.
 */
function boundByFunction(
  tracer: Following,
  types: readonly string[],
  type: Type | undefined,
  module: Module,
  handed: Value | undefined,
): [string, Typed][] {
  if (!type || handed?.is !== 'function') return []
  const taken = tracer.meanings.of({ type, module })
  if (taken.is !== 'form' || taken.type.is !== 'function') return []
  const { bound } = taken.typed
  const found: [string, Typed][] = []
  const compare = (one: Type | undefined, own: Type | undefined): void => {
    if (!one || !own) return
    if (one.is === 'tuple' && own.is === 'tuple') one.of.forEach((part, at) => void compare(part, own.of[at]))
    if (one.is !== 'named') return
    // The function type may have parameters of its own, bound to those of the called function:
    // these are the ones to be found.
    const outer = bound?.get(one.name)?.type ?? one
    // A type parameter of the handed function is no answer, as it stands for something unknown
    // itself.
    const isOpen = own.is === 'named' && handed.scope.types?.has(own.name)
    if (outer.is === 'named' && types.includes(outer.name) && !isOpen)
      found.push([outer.name, typedIn(handed.scope, own)])
  }
  for (const [at, one] of taken.type.of.entries()) compare(one, handed.code.parameters[at]?.type)
  compare(taken.type.gives, handed.code.returns)
  return found
}
