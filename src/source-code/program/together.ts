import { eitherOf, isNothing, type Located, type Scope, type Value } from './values'

// `user, status, err := find(id)`: what `status` is hangs on whether there is an error.

interface Together {
  /** The variables, in the order of the results; none for `_`. */
  names: readonly (string | undefined)[]
  /** What each of them was given. */
  given: readonly (Value | undefined)[]
  returns: readonly (readonly Value[])[]
}

const known = new WeakMap<Scope, Together[]>()

export function noteTogether(scope: Scope, names: readonly (string | undefined)[], value: Value): void {
  const lists =
    value.is === 'either' ? value.of.filter((one): one is Located<'list'> => one.is === 'list') : []
  if (lists.length < 2 || lists.some(({ items }) => items.length !== names.length)) return
  const given = names.map((name) => (name === undefined ? undefined : scope.names.get(name)))
  known.set(scope, [{ names, given, returns: lists.map(({ items }) => items) }, ...(known.get(scope) ?? [])])
}

/** What the others are if this error is there, or if it isn't. */
export function besideError(scope: Scope, error: string, isThere: boolean): (readonly [string, Value])[] {
  for (let at: Scope | undefined = scope; at; at = at.parent) {
    const one = known.get(at)?.find(({ names }) => names.includes(error))
    if (!one && !at.names.has(error)) continue
    const place = one?.names.indexOf(error) ?? -1
    if (!one || at.names.get(error) !== one.given[place]) return []
    const fitting = one.returns.filter((items) => isNothing(items[place]) !== isThere)
    if (fitting.length === 0 || fitting.length === one.returns.length) return []
    return one.names.flatMap((name, index) =>
      name !== undefined && index !== place && scope.find(name) === one.given[index]
        ? [[name, eitherOf(fitting.map((items) => items[index]))] as const]
        : [],
    )
  }
  return []
}
