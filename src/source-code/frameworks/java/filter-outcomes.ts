import type { FunctionCode, Mark, TypeCode } from '../../code'
import type { Guard, SignIn } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { Noted, once } from '../../program/once'
import type { Located, Module } from '../../program/values'
import { judgeMiddleware } from '../../sign-in/anonymous/judge'
import { type Chain, type Outcomes, waysThrough } from '../../sign-in/anonymous/ways'
import { signsInThere } from '../../sign-in/names'
import { isTestFile } from '../../test-files'
import { Marks, methodOf, selfOf } from '../marks'
import type { Reading } from '../routes'
import { javaLanguage } from './anonymous/language'
import { handedTo, readingUnnamed } from './anonymous/requests'
import { credentialsIn, sourceWithNames } from './credentials'
import { refuses, withOwnNames } from './filters'
import { placeBehind, standsBefore } from './gateways'
import { marksSought, opensToAll } from './marks'
import { goTogether } from './modules'
import type { Asked } from './request-matchers'
import { contextPath } from './servlets'
import { settingsBelow } from './settings'
import { type Annotated, Sight, type Target } from './sight'
import { signInOf } from './sign-in'

// What filters and interceptors do with an anonymous request.

/** The annotations of the method that a request is for, of its class, and of what the method has to be given. */
export const annotated = new Noted<Annotated & { parameters?: readonly Mark[] }>()

/** Code that speaks neither of refusals nor of credentials only prepares requests. */
const refusesSome =
  /\b(?:\w*(?:Token|Jwt|JWT|Auth(?!or(?!i[sz]))|Login)\w*\.|(?:check|get|parse|validate|verify)\w*(?:Token|Login|Session))\w*\(|FORBIDDEN\b|\b40[13]\b|getHeader(?:s|Names|String)?\(|getCookies?\(|\bStpUtil\b|SecurityUtils|getSession\(|SCOPE_SESSION|getUserPrincipal\(|getRemoteUser\(|SecurityContext/

export const mayRefuse = (source: string): boolean => refusesSome.test(source) || refuses.test(source)

/** A list of addresses that are shut out says nothing of who may ask. */
const speaksOfPeople =
  /auth(?!or(?!i[sz]))|token|session|principal|credential|passw|jwt|secret|signature|log_?in|sign_?in|api[-_]?key|user(?!_?agent)/i
const besidesCode = /^(?:import|package)\b.*$|\/\*[\s\S]*?\*\/|\/\/.*$/gm
const asksWho = (source: string): boolean =>
  mayRefuse(source) && (refuses.test(source) || speaksOfPeople.test(source.replace(besidesCode, '')))

/** What a filter does with a request, and with all that are the same to it. */
interface Judged {
  guard: Guard & Pick<Met, 'needsUnnamed'>
  sight: Sight
}
interface Verdicts {
  seen: Judged[]
  /** The same for those that go the same ways through it. */
  byWays: Map<string, Judged['guard']>
}
const verdicts = once((): Map<FunctionCode, Verdicts> => new Map())

/** The first execution paths tell apart what addresses and annotations change. */
const firstWays = 4
const keyOf = (ways: Outcomes): string =>
  ways
    .map(({ how, status, way }) => [how, status, way.steps, way.taken.length, way.looked.length].join())
    .join(' ')

/**
 * `if (tenants.findByKey(key) != null) return;`: a key that the request lacks finds nothing, whatever the code of that is.
 * Where others are refused for it, no request gets past there.
 */
function withoutVain(ways: Outcomes): Outcomes {
  if (!ways.some(({ status, way }) => status === '401' && way.missedAfter !== undefined)) return ways
  const left: Outcomes = ways.filter(
    ({ how, way }) => how !== 'passed' || way.looked.length === 0 || way.missedAfter !== undefined,
  )
  const { isCut, areMany } = ways
  return Object.assign(left, isCut !== undefined && { isCut }, areMany !== undefined && { areMany })
}

function guardAt(reading: Reading, filter: Located<'function'>, target: Target, usual?: SignIn): Judged {
  const { tracer, route } = reading
  const known: Verdicts = verdicts(tracer).get(filter.code) ?? { seen: [], byWays: new Map() }
  verdicts(tracer).set(filter.code, known)
  const same = known.seen.find(({ sight }) => sight.isSameFor(target))
  if (same) return same
  const sight = new Sight(target)
  const said = (guard: Judged['guard']): Judged => {
    known.seen.push({ sight, guard })
    return { guard, sight }
  }
  const { path } = filter.scope.module
  const source = tracer.program.excerpt(path, 1, Number.POSITIVE_INFINITY)
  if (!asksWho(source)) return said({ does: 'passes' })
  const language = javaLanguage(usual ?? signInOf(tracer, route.module.path))
  const chain: Chain = {
    language,
    handOver: (way) => handedTo(way, filter, sight),
    asked: target,
    functions: [filter],
    hasHandler: false,
  }
  const first = waysThrough(tracer, chain, (_, all) => all.length === firstWays)
  const key = keyOf(first)
  const before = known.byWays.get(key)
  if (before) return said(before)
  const all = withoutVain(first.isCut ? waysThrough(tracer, chain) : first)
  const judged = judgeMiddleware(tracer, language, all)
  // A key may be among all headers, which it gathers by their names.
  const isHidden =
    source.includes('getHeaderNames(') && all.some(({ how }) => how === 'refused' || how === 'open')
  // `Tokens.parse(request.getHeader("Authorization"))`, where nobody takes a scheme off
  const read =
    judged.by?.name === 'bearerAuth'
      ? credentialsIn(tracer, path, sourceWithNames(tracer, filter.scope.module))
      : undefined
  const isBare = read?.scheme.name === 'Authorization'
  const needsUnnamed = all.some(({ how, way }) => how === 'refused' && readingUnnamed.has(way))
  const guard: Judged['guard'] = {
    ...(judged.does === 'passes' && isHidden
      ? { does: 'unknown' }
      : { ...judged, ...(isBare && { by: read }) }),
    ...(needsUnnamed && { needsUnnamed }),
  }
  known.byWays.set(key, guard)
  return said(guard)
}

export function targetOf({ tracer, contract, route, path }: Reading): Target {
  // Fills path parameters with a value that no list of exceptions names.
  const whole = path.replace(/\{[^}]*\}/g, '1')
  // `context-path: /shop/`
  const start = (contextPath(tracer, route.module) ?? '').replace(/\/+$/, '')
  return {
    method: contract.method,
    path: whole,
    below: whole.startsWith(`${start}/`) ? whole.slice(start.length) : whole,
    annotated: annotated.in(tracer) ?? { method: [], type: [] },
  }
}

/** The same for rules. */
export const askedOf = (reading: Reading): Asked => {
  const { method, below } = targetOf(reading)
  return { method, path: below }
}

/** Filters stand before all addresses, unless they are registered for some. */
const bases = [
  'Filter',
  'HttpFilter',
  'GenericFilterBean',
  'OncePerRequestFilter',
  'WebFilter',
  'ContainerRequestFilter',
  'GlobalFilter',
  'HttpServerFilter',
]
const placed = once((): Set<TypeCode> => new Set())
export const notePlaced = (tracer: Tracing, code: TypeCode): void => void placed(tracer).add(code)
export const isPlaced = (tracer: Tracing, code: TypeCode): boolean => placed(tracer).has(code)

interface Filter {
  filter: Located<'function'>
  type: TypeCode
}

const filtersOf = once((tracer: Tracing): Filter[] => {
  const names = withOwnNames(tracer, bases)
  const modules = new Set(names.flatMap((name) => tracer.program.building('java', name)))
  return [...modules].flatMap((module) => (isTestFile(module.path) ? [] : filtersIn(tracer, module, names)))
})

/** `@Requires(property = "shop.demo")`, where no settings say anything of that */
function isLeftOut(tracer: Tracing, code: TypeCode, module: Module): boolean {
  const marks = new Marks(tracer, module, code)
  return marks.all(code, 'Requires').some((mark) => {
    const name = mark.args.length === 1 ? marks.text(mark, 'property') : undefined
    return name !== undefined && settingsBelow(tracer.program, name, module.path).size === 0
  })
}

function filtersIn(tracer: Tracing, module: Module, names: readonly string[]): Filter[] {
  return [...module.types.values()].flatMap(({ code }) => {
    const isFilter =
      code.bases.some((base) => base.is === 'named' && names.includes(base.name)) &&
      !isLeftOut(tracer, code, module)
    const method =
      isFilter && code.methods.find(({ name }) => /^(?:doFilter(?:Internal)?|filter)$/.test(name))
    const filter = method && { ...methodOf(method, code, module), self: selfOf(code, module) }
    return filter ? [{ filter, type: code }] : []
  })
}

/** Whether one surely refuses anonymous requests somewhere: others only look who sends them. */
function isGate(reading: Reading, filter: Located<'function'>): boolean {
  const known = gates(reading.tracer)
  const before = known.get(filter.code)
  if (before !== undefined) return before
  const nowhere = '/none/of/these'
  const target = { ...targetOf(reading), path: nowhere, below: nowhere, annotated: { method: [], type: [] } }
  const isRefused = guardAt(reading, filter, target).guard.does === 'asks'
  known.set(filter.code, isRefused)
  return isRefused
}
const gates = once((): Map<FunctionCode, boolean> => new Map())

/** What a filter does with an anonymous request. */
export interface Met extends Guard {
  /** It refuses others, and lets this one pass. */
  spares?: true
  /** It refuses some that lack a parameter, whose name only the running program knows. */
  needsUnnamed?: true
  /** It does the same with all requests, whatever their address and their handler. */
  isForAll?: true
}

/** @param usual how users sign in where it reads only what others have found */
export function metAt(reading: Reading, filter: Located<'function'>, usual?: SignIn): Met {
  const { guard, sight } = guardAt(reading, filter, targetOf(reading), usual)
  if (guard.does === 'passes') return isGate(reading, filter) ? { ...guard, spares: true } : guard
  return { ...guard, ...(sight.isOfAll && { isForAll: true }) }
}

/** An operation as a guard in some file sees it: a gateway before its program knows it by another address. */
export function seenBy(reading: Reading, file: string): Reading | undefined {
  const { tracer, route } = reading
  const { path: own } = route.module
  if (standsBefore(tracer, file, own)) return { ...reading, path: placeBehind(tracer, own) + reading.path }
  return goTogether(tracer.program, file, own) ? reading : undefined
}

/** What a guard in some file does with a request. */
export function metFrom(file: string, reading: Reading, filter: Located<'function'>): Met[] {
  const seen = seenBy(reading, file)
  if (!seen || seen === reading) return seen ? [metAt(reading, filter)] : []
  const met = metAt(seen, filter, signInOf(reading.tracer, file))
  // Which addresses a gateway spares may stand in settings out of sight; no login asks for one.
  const isUntold = met.does === 'asks some' || (met.does === 'asks' && signsInThere.test(reading.path))
  return [isUntold ? { does: 'unknown' } : met]
}

/** The same of all filters of a program that stand before its controllers. */
export function filteredAt(reading: Reading): Met[] {
  const { tracer } = reading
  return filtersOf(tracer).flatMap(({ filter, type }) => {
    const { module } = filter.scope
    return isPlaced(tracer, type) || !isMeant(tracer, type, module)
      ? []
      : metFrom(module.path, reading, filter)
  })
}

/** What the filters do that JAX-RS binds to methods with this mark. */
export const boundAt = (reading: Reading, mark: string): Met[] =>
  filtersOf(reading.tracer).flatMap(({ filter, type }) =>
    type.marks.some(({ name }) => name === mark) ? metFrom(filter.scope.module.path, reading, filter) : [],
  )

/** JAX-RS binds filters to methods: by a mark that both have, or by a feature that looks at the marks of methods. */
export function isMeant(tracer: Tracing, type: TypeCode, module: Module): boolean {
  const { method = [], type: above = [], parameters = [] } = annotated.in(tracer) ?? {}
  const has = (name: string) => [...method, ...above, ...parameters].some((mark) => mark.name === name)
  const bindings = type.marks.filter(({ name }) => {
    const found = tracer.names.find(module, name, 'type')
    return found?.is === 'type' && found.code.marks.some((one) => one.name === 'NameBinding')
  })
  const registers = new RegExp(`\\bregister\\(\\s*(?:new\\s+)?${type.name}\\b`)
  const sought = featuresOf(tracer).flatMap((source) => (registers.test(source) ? [marksSought(source)] : []))
  return (
    bindings.every(({ name }) => has(name)) &&
    sought.every((marks) =>
      marks.every(opensToAll) ? !marks.some(({ name }) => has(name)) : marks.some(({ name }) => has(name)),
    )
  )
}
const featuresOf = once((tracer: Tracing): string[] =>
  tracer.program
    .building('java', 'DynamicFeature')
    .map(({ path }) => tracer.program.excerpt(path, 1, Number.POSITIVE_INFINITY)),
)
