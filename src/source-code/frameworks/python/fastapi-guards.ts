/*
 * Follows a request without credentials through whatever stands before a handler, and writes to
 * `contract.guards` what becomes of it: `asks`, `passes`, `answers` or `unknown`. `meetAll` takes
 * the guards in order and turns to the handler only if none of them asks. `meet` resolves a
 * dependency and has `factsFor` go through its parameters, which calls `meet` again for nested
 * ones, so inner guards land in the list before the outer one. The facts gathered by parameter
 * name then tell `outcomeOf` and `answererOf` what the code sees. Since the list is shared, `meet`
 * and `meetAny` remember its length to tell their own entries apart.
 */
import type { Expression, Parameter } from '../../code'
import type { SignIn } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import {
  allOf,
  type Located,
  type Outside,
  oneOf,
  plainTextOf,
  type Scope,
  shownBy,
  type Typed,
  typedIn,
  type Value,
} from '../../program/values'
import { missing, plain, unknown } from '../../sign-in/anonymous/things'
import { foreignGuard } from '../../sign-in/foreign-guards'
import { signInBy, signInIn, signInWithCookie, signInWithHeader } from '../../sign-in/sign-ins'
import { namedArgument } from '../../types/basics'
import { showAddress } from '../addresses-seen'
import type { Reading } from '../routes'
import { answererOf, noteBeside, outcomeOf } from './anonymous/guards'
import type { Fact, Facts } from './anonymous/requests'
import {
  aboveOf,
  askedBy,
  calledOf,
  dependedOn,
  parametersOf,
  scopeOf,
  sourceOf,
} from './fastapi-dependencies'
import { schemeOf } from './fastapi-schemes'
import { decoratorsOf, nameSession } from './guards'
import { followMiddleware, middlewareIn } from './middleware'
import { showsWho } from './words'

// What stands before a handler of FastAPI, and the handler itself, do with an anonymous request.

/** `class Backend(AuthenticationBackend)` of Starlette finds out who `request.user` is. */
const signInOfBackend = once(({ program }: Tracing): SignIn | undefined => {
  for (const path of program.paths) {
    const text = path.endsWith('.py') ? program.excerpt(path, 1, Number.POSITIVE_INFINITY) : ''
    // Only a class at the start of a line with this as its single base is found. Other files than
    // Python count as empty text, which gives -1.
    const at = text.search(/^class \w+\((?:\w+\.)*AuthenticationBackend\):/m)
    if (at >= 0 && text.includes('starlette')) return signInIn(text.slice(at))
  }
  return undefined
})

/** @param own what the route itself depends on besides */
export function noteGuards(reading: Reading, own: readonly Value[], handler: Value): void {
  showAddress(reading, reading.path)
  meetAll(reading, own, handler)
  reading.contract.seen = undefined
  // A backend found in the program wins over the cookie `session`.
  nameSession(reading.contract, signInOfBackend(reading.tracer) ?? signInWithCookie('session'))
}

function meetAll(reading: Reading, own: readonly Value[], handler: Value): void {
  const { contract, tracer, guards } = reading
  // Reads the list afresh at every call, so guards pushed by middleware, nested dependencies or
  // decorators count as well.
  const isDone = () => contract.guards.some(({ does }) => does === 'asks')
  for (const guard of [...guards, ...own]) {
    const middleware = middlewareIn(guard)
    if (middleware) followMiddleware(reading, middleware)
    else meet(reading, guard)
    // An anonymous request gets no further than this, so later guards and the handler stay out of
    // the contract.
    if (isDone()) return
  }
  if (handler.is !== 'function') {
    contract.guards.push({ does: 'answers' })
    return
  }
  // Called for the guards it pushes; the facts about the class are not handed on to the method.
  if (handler.self?.is === 'instance') meetClass(reading, handler.self.typed)
  const { code, scope } = shownBy(handler)
  const facts = factsFor(reading, code.parameters, scope)
  // FastAPI resolves parameters before it calls the decorated function, so guards of decorators
  // come after those that `factsFor` pushed.
  contract.guards.push(...decoratorsOf(tracer, handler))
  if (!isDone()) contract.guards.push(answererOf(tracer, handler, facts))
}

/** `if settings.is_open: def check(): …; else: def check(): …`: only the running program knows which one it is. */
function meetAny(reading: Reading, ways: readonly Value[]): void {
  const { guards } = reading.contract
  const found = ways.map((way) => {
    const before = guards.length
    meet(reading, way)
    // Takes back what this way has pushed: with two guards before and one added, the list goes
    // from three back to two, and the next way starts from the same state.
    return guards.splice(before)
  })
  const [one = [], ...others] = found
  const asks = (all: typeof one) => all.some(({ does }) => does === 'asks')
  // Ways are compared only by whether they ask. If one asks and another passes, a single `unknown`
  // stands for both; if all agree, the guards of the first are kept.
  const isAlike = others.every((all) => asks(all) === asks(one))
  guards.push(...(isAlike ? one : [{ does: 'unknown' as const }]))
}

/** Follows something that a handler depends on with an anonymous request; gives back what the handler gets of it. */
function meet(reading: Reading, value: Value, typed?: Typed, of?: Parameter): Fact | undefined {
  const { contract } = reading
  const said = oneOf(value)
  const ways = allOf(
    said.is === 'outside' && said.path === 'fastapi.dependency' ? (said.data as Value) : value,
  )
  if (ways.length > 1 && ways.every(({ is }) => is === 'function')) {
    meetAny(reading, ways)
    return undefined
  }
  const on = dependedOn(reading, value, typed, of)
  const above = schemeOf(aboveOf(on))
  // A class built on a scheme may have a `__call__` of its own. Then that code decides, and is
  // followed further down, instead of the scheme it inherits.
  const own = above && calledOf(reading, on)
  const scheme = schemeOf(on) ?? above
  if (scheme && !own) {
    const { by, or, isOptional } = scheme
    contract.guards.push({ does: isOptional ? 'passes' : 'asks', ...(by && { by }), ...(or && { or }) })
    return missing
  }
  if (on.is === 'outside') {
    // A dependency of the framework itself leaves no guard, as it says nothing about who may come
    // in.
    if (!isOfFramework(on) && !checksLater.test(on.path)) contract.guards.push(foreignGuard(on))
    return undefined
  }
  if (on.is === 'type') {
    // Depending on a class means making one, so what its constructor or fields ask for is
    // followed. Whoever depends on it gets no fact.
    factsFor(reading, parametersOf(reading, on), on.module.scope)
    return undefined
  }
  const to = on.is === 'function' ? on : calledOf(reading, on)
  if (!to) {
    contract.guards.push({ does: 'unknown' })
    return undefined
  }
  // Has to be taken before `factsFor`, which pushes the guards of nested dependencies; the slice
  // below finds schemes among those alone.
  const before = contract.guards.length
  const facts = factsFor(reading, askedBy(to.code), to.scope, true)
  const { guard, gives } = outcomeOf(reading.tracer, to, facts)
  if (facts.size > 0) noteBeside(reading.tracer, to, facts)
  // A scheme of the framework says more than what is read besides; of several that only look, any is enough.
  const schemes = contract.guards.slice(before).filter((one) => one.by)
  // If nested guards pass by A and by B, `named` is A and `or` holds B.
  const [named, ...or] = schemes.some(({ does }) => does === 'asks')
    ? schemes.slice(0, 1).map(({ by }) => by!)
    : schemes.flatMap(({ by, or = [] }) => [by!, ...or])
  const isHidden = guard.does !== 'asks' && askedBy(to.code) !== to.code.parameters
  const does = isHidden ? 'unknown' : guard.does
  contract.guards.push(named ? { does, by: named, ...(or.length > 0 && { or }) } : { ...guard, does })
  return gives
}

/** `authorize: AuthJWT = Depends()` lets everybody pass until the code calls `authorize.jwt_required()`. */
const checksLater = /\bfastapi_jwt_auth\b.*\.AuthJWT$/

const isOfFramework = ({ path }: Outside) => /^(?:fastapi(?:_pagination)?|starlette)\b/.test(path)

/** What a class of handlers, and those above it, are made with. */
function meetClass(reading: Reading, typed: Typed, depth = 0): void {
  const { meanings } = reading.tracer
  const meaning = meanings.of(typed)
  // The limit on depth also ends a circle of bases.
  if (meaning.is !== 'defined' || depth > 10) return
  const { code, module } = meaning
  const made = code.methods.find(({ name }) => name === '__init__')?.parameters ?? []
  // Fields count too, as `user = Depends(current)` may stand in the body of a class of handlers;
  // they get empty marks to pass as parameters.
  factsFor(reading, [...made, ...code.fields.map((field) => ({ ...field, marks: [] }))], module.scope)
  for (const base of meanings.bases(meaning)) meetClass(reading, base, depth + 1)
}

function factsFor(
  reading: Reading,
  parameters: readonly Parameter[],
  scope: Scope,
  /** A dependency that only reads credentials may take a token from the query, too. */
  isDependency = false,
): Facts {
  const { tracer, contract } = reading
  const facts = new Map<string, Fact>()
  for (const one of parameters) {
    const typed = one.type && typedIn(scope, one.type)
    const meaning = typed && tracer.meanings.of(typed)
    const source = sourceOf(one.value, scope.module, meaning, tracer, scope)
    if (source && /^(?:Depends|Security)$/.test(source.name)) {
      // An `Annotated` alias may come from another module, and its names mean something only
      // there.
      const value = tracer.evaluate(source.value, scopeOf(source, scope))
      const gives = meet(reading, value, typed, one)
      // Of a package, only the default is known: `user: MaybeUser = None`.
      if (gives) facts.set(one.name, gives)
    } else if (meaning?.is === 'foreign' && /\b(?:Request|HTTPConnection|WebSocket)$/.test(meaning.name))
      facts.set(one.name, 'request')
    else if (
      showsWho(one.name) &&
      source &&
      (isDependency || contract.isUpgraded || source.name !== 'Query')
    ) {
      const name = plainTextOf(oneOf(aliasOf(reading, source))) ?? one.name
      const by = places[source.name]?.(name)
      // `Path`, `Body`, `Form` and `File` have no entry in `places`, so such a parameter leaves
      // neither guard nor fact.
      if (!by) continue
      // `Header()` on a parameter that isn't optional is required, `Header(None)` is not. A
      // nullable type lets the request pass in either case.
      const isRequired = source.args[0]?.value.is === 'other' || (source.args.length === 0 && !one.optional)
      contract.guards.push({ does: isRequired && one.type?.is !== 'nullable' ? 'asks' : 'passes', by })
      facts.set(one.name, missing)
    } else if (isNoneAtFirst(one.value)) {
      const place = placeNames[source?.name ?? 'Query']
      const name = (source && plainTextOf(oneOf(aliasOf(reading, source)))) ?? one.name
      // FastAPI turns underscores of header parameters into hyphens: `x_token` is sent as
      // `x-token`.
      const sent = place === 'header' ? name.replaceAll('_', '-') : name
      const usual = source ? unknown : plain(null)
      // The fact is a function, because the answer depends on the way through the code: an
      // incomplete one reads the input by its sent name, others get `usual`.
      if (place) facts.set(one.name, (way) => (way.incomplete ? way.read(place, sent) : usual))
    }
  }
  return facts
}

const placeNames: Record<string, 'query' | 'header' | 'cookie' | undefined> = {
  Query: 'query',
  Header: 'header',
  Cookie: 'cookie',
}

/** `name: str | None = None`, `name: str = Query(None)`: the code may want it all the same. */
export function isNoneAtFirst(value: Expression | undefined): boolean {
  // `Query(default=None, alias='q')` is read by its name first, `Query(None)` by position. Without
  // a default the result is false.
  const said = value?.is === 'call' ? (namedArgument(value.args, 'default') ?? value.args[0]?.value) : value
  return said?.is === 'constant' && said.value === null
}

const places: Record<string, ((name: string) => SignIn) | undefined> = {
  // `Authorization` in any case means a bearer token; another name such as `x_api_key` becomes the
  // header `x-api-key`.
  Header: (name) =>
    /^authorization$/i.test(name) ? signInBy('bearerAuth') : signInWithHeader(name.replaceAll('_', '-')),
  Cookie: signInWithCookie,
  Query: (name) => ({ name: 'apiKey', scheme: { type: 'apiKey', in: 'query', name } }),
}

/** The name that a parameter is sent with: `Header(alias=KEY_HEADER)` */
export const aliasOf = (
  { tracer }: Reading,
  {
    args,
    module,
  }: {
    args: readonly { name?: string; value: Parameters<typeof tracer.evaluate>[0] }[]
    module: Located<'type'>['module']
  },
) => {
  const alias = args.find(({ name }) => name === 'alias')?.value
  // Evaluated in the module where the source is written, since a constant like `KEY_HEADER` is
  // known there. Without an alias this is undefined, and `factsFor` falls back on the name of the
  // parameter.
  return alias && tracer.evaluate(alias, module.scope)
}
