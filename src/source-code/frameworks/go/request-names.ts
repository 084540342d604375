import type { Expression, FunctionCode } from '../../code'
import type { Tracing } from '../../program/natives'
import { type Located, plainTextOf, Scope, type Typed, typedIn, type Value } from '../../program/values'
import type { Read } from './clues'
import { showsWho } from './words'

// What a function in Go calls the request, and what it has of it.

/** The code that is being followed. */
export interface Place {
  code: Located<'function'>
  scope: Scope
  /** Names that hold the request, or something of it. */
  requests: Set<string>
  /** Those that hold all of it. */
  wholes: Set<string>
  /** Names of what it was handed to read a request and to answer it. */
  handed: Set<string>
  /** Those of types of the program that hold a request, and what middleware has found out of it. */
  contexts: Set<string>
  /** Names of the address that is asked for, or of a part of it. */
  addresses: Set<string>
  /** Functions that got a name there. */
  functions: Map<string, FunctionCode>
}

const ofRequest = /^(?:fiber|gin|echo|iris|huma|context)\.(?:Ctx|Context)$|^http\.Request$/

const copied = <Name>(names: Iterable<Name> | undefined) => new Set(names)

/**
 * What a function calls these things, before its first line.
 * @param values what it was surely called with
 * @param around where a function without a name stands that is called right there
 */
export function placeIn(
  tracer: Tracing,
  code: Located<'function'>,
  values: readonly (Value | undefined)[],
  around: Place | undefined,
): Place {
  const scope = new Scope(code.scope.module, code.scope, code.self)
  const { receiver, parameters } = code.code
  if (receiver?.name && code.self) scope.names.set(receiver.name, code.self)
  const place: Place = {
    code,
    scope,
    requests: copied(around?.requests),
    wholes: copied(around?.wholes),
    handed: copied(around?.handed),
    contexts: copied(around?.contexts),
    addresses: copied(around?.addresses),
    functions: new Map(around?.functions),
  }
  for (const [index, { name, type }] of parameters.entries()) {
    const own = type?.is === 'nullable' ? type.of : type
    const isWhole = own?.is === 'named' && ofRequest.test(own.name)
    const isContext = type !== undefined && holdsRequest(tracer, typedIn(scope, type))
    const value = values[index]
    if (isWhole || isContext) place.requests.add(name)
    if (isWhole) place.wholes.add(name)
    if (isContext) place.contexts.add(name)
    if (isWhole || (own?.is === 'named' && own.name === 'http.ResponseWriter')) place.handed.add(name)
    if (value?.is === 'text' && value.isSure) place.addresses.add(name)
    if (value) scope.names.set(name, value)
    else if (type) scope.names.set(name, tracer.instance(typedIn(scope, type)))
  }
  return place
}

/** `type Context struct { *http.Request; User *User }` */
function holdsRequest(tracer: Tracing, typed: Typed, depth = 0): boolean {
  const meaning = tracer.meanings.of(typed)
  if (meaning.is === 'form' && meaning.type.is === 'nullable')
    return holdsRequest(tracer, { ...typed, type: meaning.type.of }, depth)
  if (meaning.is !== 'defined' || meaning.code.sort !== 'class') return false
  const types = [...meaning.code.bases, ...meaning.code.fields.flatMap(({ type }) => type ?? [])]
  return types.some((type) => {
    const own = type.is === 'nullable' ? type.of : type
    if (own.is === 'named' && ofRequest.test(own.name)) return true
    return (
      depth < 1 &&
      meaning.code.bases.includes(type) &&
      holdsRequest(tracer, { type, module: meaning.module }, depth + 1)
    )
  })
}

export const nameIn = (one: Expression): string => (one.is === 'member' || one.is === 'name' ? one.name : '')

/** Reading it has no effect. */
export const isPlain = (one: Expression): boolean =>
  one.is === 'name' || (one.is === 'member' && isPlain(one.of))

/** `c`, `r.Header`, `sessions.Default(c)` */
export function isOfRequest(one: Expression, place: Place): boolean {
  if (one.is === 'name') return place.requests.has(one.name)
  if (one.is === 'member' || one.is === 'typed' || one.is === 'item') return isOfRequest(one.of, place)
  if (one.is !== 'call') return false
  return isOfRequest(one.to, place) || one.args.some(({ value }) => isOfRequest(value, place))
}

/** `r`, `c.Request`, `r.Context()` */
export function isWhole(one: Expression, place: Place): boolean {
  if (one.is === 'name') return place.wholes.has(one.name)
  if (one.is === 'member') return one.name === 'Request' && isWhole(one.of, place)
  if (one.is !== 'call' || one.to.is !== 'member') return false
  return /^(?:Request|(?:User|With)?Context)$/.test(one.to.name) && isWhole(one.to.of, place)
}

export const isWriter = ({ name }: { name: string }, { handed, wholes }: Place) =>
  handed.has(name) && !wholes.has(name)

/** `r.URL.Path`, `strings.HasPrefix(path, "/public")` */
export function isOfAddress(one: Expression, { addresses }: Pick<Place, 'addresses'>): boolean {
  if (one.is === 'name') return addresses.has(one.name)
  if (one.is === 'member') return readsPath.test(JSON.stringify(one)) || isOfAddress(one.of, { addresses })
  if (one.is === 'same') return isOfAddress(one.left, { addresses }) || isOfAddress(one.right, { addresses })
  if (one.is === 'item') return isOfAddress(one.at, { addresses })
  return one.is === 'call' && one.args.some(({ value }) => isOfAddress(value, { addresses }))
}

const readsPath = /"name":"URL"\},"name":"(?:Path|RawPath)"|"name":"RequestURI"/

export const isOfUser = new RegExp(
  `${showsWho.source}|^(?:is_?)?(?:signed|logged)|^(?:doer|viewer|actor|caller)$`,
  'i',
)

/** Where a request has what is looked up there; what is in none of these places, middleware has put there before. */
export function placeOf(name: string, of: Expression, { code }: Place): Read['place'] | undefined {
  const words = JSON.stringify(of)
  const isFiber = /fiber/.test(JSON.stringify(code.code.parameters))
  if (/Header/.test(name + words) || (isFiber && name === 'Get')) return 'header'
  return /"name":"(?:\w*query|form|\w*params)"/i.test(words) ? 'query' : undefined
}

/** A text that the code says itself, or a name that it has for one. */
export const textIn = (tracer: Tracing, { scope }: Place, one: Expression | undefined): string | undefined =>
  one && (isPlain(one) || one.is === 'text') ? plainTextOf(tracer.evaluate(one, scope)) : undefined
