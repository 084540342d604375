import type { FunctionCode, Mark, TypeCode } from '../../code'
import type { Guard, SignIn } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { isVague } from '../../program/vague'
import { allOf, type Located, type Outside, oneOf, outside, unknown, type Value } from '../../program/values'
import { judgeHandler } from '../../sign-in/anonymous/judge'
import { signInsOf } from '../../sign-in/anonymous/sign-ins'
import { type Chain, waysThrough } from '../../sign-in/anonymous/ways'
import { sourceOf } from '../handler-code'
import type { Marked, Marks } from '../marks'
import type { Reading } from '../routes'
import { isKept, isKeyHeader, readsWho } from '../ways-to-sign-in'
import { isPerson, nestRequest, withoutGuard } from './anonymous/nest-request'
import { scripts } from './anonymous/scripts'
import { partsOf } from './nest-apps'
import { decoratedBy, showMetadata } from './nest-metadata'
import { middlewareFor } from './nest-middleware'
import { passportGuard } from './nest-passport'
import { refusedByPipes } from './nest-pipes'
import { refusalsBy } from './nest-refusals'

// Who may call a handler: an anonymous request is followed through what stands before it. That is middleware first, then
// the guards of the whole program, of a class and of its method.

/** Returns whether people sign in there. */
export function noteGuards(
  reading: Reading,
  marks: Marks,
  type: TypeCode,
  code: Marked,
  handler?: Located<'function'>,
): boolean {
  const { tracer, contract, path } = reading
  const ofType = decoratedBy(tracer, marks, type)
  const ofCode = decoratedBy(tracer, marks, code)
  showMetadata(tracer, ofCode, ofType)
  const { guards = [] } = partsOf(tracer).around.get(type) ?? {}
  const ofAll = ofType.isOpen || ofCode.isOpen ? [] : guards
  const middleware = middlewareFor(tracer, type, { path, method: contract.method }).map((one) =>
    tracer.member(tracer.call(one, [], one.module), 'use', one.module),
  )
  const deciders = [...ofAll, ...ofType.guards, ...ofCode.guards].map((one) => deciding(reading, one))
  const before = [...middleware, ...deciders]
  const answers = handler && looksAtWho(tracer, handler) ? handler : undefined
  const headers = new Set<string>()
  const decorator = ({ name }: Mark): Value => {
    const [first = '', ...rest] = name.split('.')
    const found = tracer.names.find(handler?.scope.module ?? reading.route.module, first, 'value') ?? unknown
    return rest.reduce((of, part) => tracer.member(of, part, reading.route.module), found)
  }
  const chain: Chain = {
    language: scripts,
    handOver: nestRequest(decorator, headers),
    asked: { method: contract.method, path: path.replace(/\{[^}]*\}|:\w+/g, '1') },
    functions: [...before, answers ?? passes],
    hasHandler: true,
  }
  const ways = waysThrough(tracer, chain)
  const guard = judgeHandler(tracer, scripts, ways)
  // A strategy that isn't here may be documented.
  const [by] = [...ofCode.told, ...ofType.told]
  if (by && guard.does === 'asks') guard.by ??= by
  const findsGuests = ways.some(({ way }) => way.isGuest)
  // `@UseGuards(AuthGuard('local')) signIn(@CurrentUser() user: User)`: the guard has just found out who that is.
  const signsIn = ways.some(({ way }) => way.isSigningIn)
  if (answers && guard.does !== 'asks' && !findsGuests && !signsIn && needsPerson(tracer, answers))
    Object.assign(guard, { does: 'asks', ...signInsOf(tracer, scripts, ways) })
  const isForPerson = !signsIn && answers?.code.parameters.some(asksPerson)
  if (guard.does === 'answers') guard.does = isForPerson ? 'unknown' : 'passes'
  if (guard.does === 'asks' && guard.by)
    Object.assign(guard, askedByEach(tracer, chain, deciders, [guard.by, ...(guard.or ?? [])]))
  const refuses = new Set([
    ...refusalsBy(reading, middleware, deciders),
    ...(handler ? refusedByPipes(reading, marks, type, handler) : []),
  ])
  if (isUnlimited(marks, code, type)) refuses.delete('429')
  contract.guards.push({ ...guard, refuses })
  // `organization-id` isn't how people sign in, but the guard wants it.
  for (const name of headers) if (!isKeyHeader.test(name) && /^[\w-]+$/.test(name)) contract.header.get(name)
  return signsIn
}

/** `@SkipThrottle()` above the class, and `@SkipThrottle({ default: false })` above one of its methods */
function isUnlimited(marks: Marks, ...all: readonly Marked[]): boolean {
  const [nearest] = all.flatMap((one) => marks.find(one, 'SkipThrottle') ?? [])
  return nearest !== undefined && !JSON.stringify(nearest.args).includes('"value":false')
}

/** `@UseGuards(KeyGuard, JwtGuard)`: whoever has shown a key is asked for a token, too. */
function askedByEach(
  tracer: Tracing,
  chain: Chain,
  guards: readonly Value[],
  /** What all of them together ask for. */
  found: readonly SignIn[],
): Partial<Guard> {
  if (guards.length + found.length < 3) return {}
  // What lets all pass may have found out who asks: later guards rely on it.
  const lenient: Value[] = []
  const asked: SignIn[][] = []
  for (const one of guards) {
    const ways = waysThrough(tracer, { ...chain, functions: [...lenient, one, passes] })
    const { does, by, or = [] } = judgeHandler(tracer, scripts, ways)
    // `request.user` is there once a strict guard has found it.
    const looksItself = ways.some(
      ({ way }) => way.signIns.length > 0 || way.looked.some(({ place }) => place !== 'user'),
    )
    if (does !== 'asks') lenient.push(one)
    else if (by && looksItself) asked.push([by, ...or])
  }
  // The handler asks for what no guard does.
  const ofGuards = new Set(asked.flat().map(schemeOf))
  const [first = [], ...others] = [
    ...asked.toSorted((one, other) => other.length - one.length),
    found.filter((one) => !ofGuards.has(schemeOf(one))),
  ]
  const known = new Set(first.map(schemeOf))
  const besides = others.flatMap(([one, ...or]) => {
    if (!one || [one, ...or].some((each) => known.has(schemeOf(each)))) return []
    known.add(schemeOf(one))
    return [one]
  })
  const [by, ...or] = first
  return by && besides.length > 0 ? { by, or, besides } : {}
}
const schemeOf = ({ scheme }: SignIn) => JSON.stringify(scheme)

const passes = outside('passes', { data: true })
const nameOf = (one: Value) => (one.is === 'type' ? one.code.name : one.is === 'outside' ? one.path : '')

/** The function of a guard that decides; one of a package is judged by its name. */
function deciding({ tracer, route }: Reading, guard: Value): Value {
  const all = allOf(guard).map((one): Value => {
    // A CSRF token protects a form, but doesn't identify the sender.
    if (/[cx]srf/i.test(nameOf(one))) return passes
    if (one.is === 'outside')
      return one.path === passportGuard ? { ...one, path: `${passportGuard}.canActivate` } : withoutGuard(one)
    const made = one.is === 'type' ? tracer.call(one, [], one.module) : one
    const found = oneOf(tracer.member(made, 'canActivate', route.module))
    if (found.is === 'function') {
      // `KeyGuard('x-key')` makes a class that knows the name.
      const scope = one.is === 'type' && one.code.methods.includes(found.code) ? one.scope : undefined
      return { ...found, ...(scope && { scope }), self: made.is === 'unknown' ? one : made }
    }
    if (found.is !== 'outside') return found
    const isOfPassport = found.path.startsWith(passportGuard)
    const handles = () => tracer.member(made, 'handleRequest', route.module)
    if (isOfPassport) return { ...found, args: [handles()] }
    const typed = one.is === 'instance' ? tracer.meanings.of(one.typed) : undefined
    const type: Value = typed?.is === 'defined' ? { ...typed, is: 'type', statics: new Map() } : one
    return withoutGuard((type.is === 'type' && packagedAbove(tracer, type)) || found)
  })
  return all.length === 1 ? all[0]! : { is: 'either', of: all }
}

/** `class OwnThrottler extends ThrottlerGuard`: what it doesn't decide itself, the package does. */
function packagedAbove(tracer: Tracing, { code, module }: Located<'type'>): Outside | undefined {
  for (const type of code.bases) {
    const base = tracer.meanings.of({ type, module })
    if (base.is === 'foreign') return outside(base.name)
    const above =
      base.is === 'defined' &&
      base.code !== code &&
      packagedAbove(tracer, { ...base, is: 'type', statics: new Map() })
    if (above) return above
  }
  return undefined
}

/** `@CurrentUser() user` has one only where a guard has found out who that is. */
const asksPerson = ({ marks }: FunctionCode['parameters'][number]): boolean =>
  marks.some(({ name }) => isPerson.test(name))

/** `@Req() request`, `@Headers('authorization') token`: the handler itself may ask who sends the request. */
const looksAtWho = (tracer: Tracing, handler: Located<'function'>): boolean =>
  handler.code.parameters.some((one) => {
    const has = (names: RegExp) => one.marks.some(({ name }) => names.test(name))
    // `@Req() { ip }`
    const said =
      one.to && typeof one.to !== 'string' && 'fields' in one.to
        ? one.to.fields.map(({ key }) => key).join()
        : sourceOf(tracer, handler)
    return (
      asksPerson(one) ||
      (has(/^(?:Req|Request|Session)$/) &&
        /user|auth|token|session|api[-_]?key|cookies|account|member|headers/i.test(said)) ||
      (has(/^Headers$/) && /authori[sz]ation|api[-_]?key|token/i.test(said))
    )
  })

/** `@CurrentUser() user: User`: without one, `user.id` fails, unless the handler says `user?.id`. */
const needsPerson = (tracer: Tracing, handler: Located<'function'>): boolean =>
  handler.code.parameters.some(
    (one) =>
      asksPerson(one) &&
      !one.optional &&
      one.type !== undefined &&
      !isVague(one.type) &&
      one.name !== '' &&
      !new RegExp(`\\b${one.name}\\?\\.|!${one.name}\\b|\\b${one.name} (?:\\?|&&|\\|\\|)`).test(
        sourceOf(tracer, handler),
      ),
  )

/** What a handler itself does with such a request, once it has been followed. */
export function noteAnswer({ contract }: Reading): void {
  const { header, cookie, asksSession, isHandedOn } = contract
  const readsKey =
    readsWho(header) ||
    [...header.members.keys()].some((name) => isKeyHeader.test(name)) ||
    [...cookie.members.keys()].some((name) => isKept.test(name))
  const isOpen = !readsKey && !asksSession && !isHandedOn
  contract.guards.push({ does: isOpen ? 'answers' : 'unknown' })
}
