import type { Guard, SignIn } from '../../program/contract'
import type { Knowledge, Native, Tracing } from '../../program/natives'
import { Noted, once } from '../../program/once'
import {
  allOf,
  type Located,
  list,
  type Module,
  oneOf,
  outside,
  plainTextOf,
  type Scope,
  unknown,
  type Value,
} from '../../program/values'
import { onceFor } from '../../sign-in/anonymous-requests'
import { foreignGuard } from '../../sign-in/foreign-guards'
import { isHarmless, signsInThere } from '../../sign-in/names'
import {
  signInBy,
  signInIn,
  signInWithCookie,
  signInWithHeader,
  signInWithQuery,
} from '../../sign-in/sign-ins'
import { each } from '../../types/basics'
import type { Reading } from '../routes'
import { readerOf } from './anonymous/named-code'
import { takesRequest } from './anonymous/parameters'
import type { Thing } from './anonymous/things'
import { anonymousIn, type Outcome } from './anonymous/walk'
import { noteRefusals } from './errors'
import { type Read, shortName, textOfCode } from './words'

// Who may call a handler in Rust: it takes types that read themselves from a request, layers stand around it, and it
// may ask by itself.

function outcomeOf(tracer: Tracing, one: Located<'function'>, path?: string): Outcome {
  const found = onceFor(tracer, 'outcome in Rust', one, () => anonymousIn(tracer, one, [], path))
  return found.isOfAddress ? anonymousIn(tracer, one, [], path) : found
}

/** What a type does that a handler takes, and what is in it for an anonymous request. */
export function guardOfType(tracer: Tracing, reader: Located<'function'>): { guard: Guard; holds: Thing } {
  const found = outcomeOf(tracer, reader)
  const does = doneBy(found)
  const holds = found.fails ? nothing : (found.gives.of ?? found.gives)
  // Who has looked who is asking, and gives something that can't be told, may have let nobody in.
  const isOpen = does === 'passes' && looksWho(found) && !holdsNothing(holds)
  const guard: Guard = { does: isOpen ? 'unknown' : does, ...waysIn(tracer, reader, found) }
  return { guard, holds }
}

function doneBy({ fails, mayRefuse, isShown, saysUnauthorized, ...found }: Outcome): Guard['does'] {
  const asks = looksWho(found)
  if (fails && asks) return 'asks'
  // Without a look at who sends a request, it refuses others.
  return mayRefuse && (asks || isShown || saysUnauthorized) ? 'unknown' : 'passes'
}

const nothing: Thing = { is: 'none' }
const looksWho = ({ asking }: Pick<Outcome, 'asking'>) => asking.size > 0

/** A handler may require a sign-in itself: `let user = session.user().ok_or(Error::Unauthorized)?` */
export function noteAnswer(
  { tracer, contract, path }: Reading,
  handler: Located<'function'>,
  given: readonly Thing[],
): void {
  const found = anonymousIn(tracer, handler, given)
  // A wrong password is refused, too.
  // `visitor.must_be_known()?`, where a type has looked who that is.
  const isLooked = given.some(holdsNothing)
  // But `/auth/refresh` needs the cookie with its token.
  const isNeeded = found.fails && found.reads.length > 0
  const does =
    signsInThere.test(path) && !isNeeded
      ? 'answers'
      : doneBy(isLooked ? { ...found, asking: new Set([...found.asking, handler]) } : found)
  const ways = isLooked ? { heedsEarlier: true, heedsOnly: placeOf(found.lacking) } : {}
  contract.guards.push({
    does: does === 'passes' ? 'answers' : does,
    ...ways,
    ...waysIn(tracer, handler, found),
  })
}

/** Where credentials come from that leave such fields empty without them. */
function placeOf(fields: ReadonlySet<string>): Guard['heedsOnly'] {
  const places = new Set(
    Array.from(fields, (name) =>
      /session|cookie/.test(name) ? 'cookie' : /key|token|bearer/.test(name) ? 'header' : undefined,
    ),
  )
  const [only] = places
  return places.size === 1 ? only : undefined
}

const holdsNothing = ({ is, of, fields }: Thing): boolean =>
  is === 'none' || (of !== undefined && holdsNothing(of)) || [...(fields?.values() ?? [])].some(holdsNothing)

/** How requests are authenticated there. */
function waysIn(
  tracer: Tracing,
  one: Located<'function'>,
  { asking, reads, asksSession, heedsEarlier }: Outcome,
): Pick<Guard, 'by' | 'or' | 'heedsEarlier'> {
  if (asking.size === 0) return {}
  const words = [...asking, one].map((code) => textOfCode(tracer, code)).join('\n')
  const ways = reads.flatMap((read) => waysOf(tracer, one.scope.module, read, words))
  // What keeps an identity may have a cookie of its own.
  const session = sessionName.in(tracer) ?? (/\bIdentity\b/.test(words) ? undefined : 'id')
  if (asksSession && !heedsEarlier && session) ways.push(signInWithCookie(session))
  const [by = heedsEarlier ? undefined : signInIn(words), ...or] = ways
  return { ...(by && { by, or }), ...(heedsEarlier && { heedsEarlier }) }
}

function waysOf(tracer: Tracing, module: Module, { place, name }: Read, words: string): SignIn[] {
  if (place === 'cookie') return [signInWithCookie(name)]
  if (place === 'query') return [signInWithQuery(name)]
  if (name !== 'Authorization') return [signInWithHeader(name)]
  // `token.strip_prefix("ShopToken ")` is a way of its own.
  if (/(?:strip_prefix|starts_with)\(\s*"(?!bearer|basic)[a-z]/i.test(words)) return [signInWithHeader(name)]
  const whole = tracer.program.excerpt(module.path, 1, Number.POSITIVE_INFINITY).replace(/^use [^;]*;/gm, '')
  const hasBoth = /\bbasic\b/i.test(whole) && /\b(?:bearer|jwt)\b/i.test(whole)
  const [how] = [words, ...(hasBoth ? [] : [whole])].flatMap(
    (text) => /\b(?:bearer|jwt|basic)\b/i.exec(text) ?? [],
  )
  return [how ? signInBy(/basic/i.test(how) ? 'basicAuth' : 'bearerAuth') : signInWithHeader(name)]
}

const sessionName = new Noted<string>()

/** `SessionMiddleware::builder(store, key).cookie_name("shop")`, where it is not called `id`. */
const nameSession: Native = ({ tracer, self, args }) => {
  const name = plainTextOf(args[0])
  if (name && self?.is === 'outside' && /session/i.test(self.path)) sessionName.set(tracer, name)
  return self
}
/** `login_required!(Backend, login_url = "/login")` of axum-login, whose users have a session. */
const sessionLayer = 'session layer'

export const rustSessions: Knowledge['calls'] = {
  ...each(
    'login_required! axum_login.login_required! permission_required! axum_login.permission_required!',
    () => outside(sessionLayer, { data: true }),
  ),
  ...each('any.cookie_name any.with_name', nameSession),
  // `let (layer, handle) = PrometheusMetricLayer::pair();`
  ...each('axum_prometheus.PrometheusMetricLayer.pair any.build_pair', () =>
    list([outside('axum_prometheus.PrometheusMetricLayer'), unknown]),
  ),
}

/** `Condition::from_option(auth.map(|one| HttpAuthentication::bearer(one)))` */
function* partsOf(tracer: Tracing, value: Value, module: Module, depth = 0): Generator<Value> {
  yield value
  // `Extension(oauth_handler)` only has something at hand.
  const isWay = value.is === 'outside' && value.data === undefined && !value.path.endsWith('Extension()')
  if (!isWay || depth > 3) return
  for (const arg of [...(value.self ? [value.self] : []), ...(value.args ?? [])]) {
    const one = oneOf(arg)
    const made =
      one.is === 'function' && value.path.endsWith('map()') ? tracer.call(one, [unknown], module) : one
    for (const part of allOf(made)) yield* partsOf(tracer, part, module, depth + 1)
  }
}

/** What lies around handlers, and may refuse requests. */
export function noteLayers({ tracer, contract, guards, route, path }: Reading): void {
  for (const guard of [...guards, ...route.handlers.slice(0, -1)]) {
    const around = oneOf(guard)
    // It finds out what a visitor may do; `#[protect("READ")]` asks for that.
    const maker = around.is === 'outside' ? around.path : around.is === 'function' ? around.within : undefined
    if (/\bGrantsMiddleware\b/.test(maker ?? '')) continue
    const parts = [...partsOf(tracer, around, route.module)]
    const found = parts.flatMap((part) => layerOf(tracer, part, path) ?? [])
    // `Condition::new(settings.needs_password, HttpAuthentication::basic(check))`
    const isOfSettings = around.is === 'outside' && /\bCondition\.new\(\)$/.test(around.path)
    const known = isOfSettings
      ? found.map((one) => (one.does === 'asks' ? ({ ...one, ...leftToSettings } as const) : one))
      : found
    // `option_layer(origins.map(cors))`
    const [whole] = parts.filter((part) => part.is !== 'outside' || !mayLeaveOut.test(part.path))
    contract.guards.push(...(known.length > 0 || !whole ? known : [ofPackage(whole)]))
  }
}

const mayLeaveOut = /\beither\.Either$|\boption_layer(?:\(\))?$/

const asksForKey = /key|token|secret|password|\bauth/i

/** `#[patch("/count", guard = "has_admin_key")]`: without that header, there is no such route. */
export function routeGuard(tracer: Tracing, name: string, scope: Scope): Value {
  const one = oneOf(tracer.evaluate({ is: 'name', name }, scope))
  const source = one.is === 'function' ? textOfCode(tracer, one) : ''
  const [, header = ''] = /\.get\(\s*("[\w-]+"|[A-Z][A-Z0-9_]*)\s*\)/.exec(source) ?? []
  const key = header.startsWith('"')
    ? header.slice(1, -1)
    : one.is === 'function' && header
      ? plainTextOf(tracer.evaluate({ is: 'name', name: header }, one.scope))
      : undefined
  return key && asksForKey.test(name + header)
    ? outside('route guard', { data: key })
    : outside('actix_web.guard')
}

/** Layers of packages that only prepare requests and answers. */
const prepares = /\b(?:tower\w*|sentry\w*|axum|http|hyper|actix_\w+)\b(?!.*(?:auth|validate))/i
function ofPackage(one: Value): Guard {
  if (one.is !== 'outside') return { does: one.is === 'unknown' ? 'unknown' : 'passes' }
  // `Condition::new(settings.is_open, cors)`
  const inner = /\bCondition(?:\.new\(\))?$/.test(one.path) && one.args?.[1]
  if (inner) return ofPackage(oneOf(inner))
  // `HxRequestGuardLayer::new("/")` keeps out those who open a part of a page by itself.
  if (/\bHx\w+\.new\(\)$/.test(one.path)) return { does: 'passes' }
  const guard = foreignGuard(one)
  return guard.does === 'unknown' && prepares.test(one.path) ? { does: 'passes' } : guard
}

const asks =
  /^(?!.*[cx]srf).*(?:auth|api_?key|jwt|token|session|log_?in|signed|guard|protect|require|admin|permission|role)/i
const fillsExtensions = /\bextensions_mut\(\)\s*\.insert\(/

/** `bad_request("The shop is required, and must be passed in a header.")` */
const needsHeader = /"[^"]*\b(?:required|missing)\b[^"]*\bheaders?\b[^"]*"/i

/** `from_extractor::<Claims>()`: a type that handlers could take as well. */
export const extractorLayer = 'extractor layer'

function layerOf(tracer: Tracing, value: Value, path: string): Guard | undefined {
  if (value.is === 'outside' && value.path === extractorLayer) {
    const meaning = value.types?.[0] && tracer.meanings.of(value.types[0])
    if (meaning?.is !== 'defined') return { does: 'unknown' }
    const reader = readerOf(tracer, { ...meaning, is: 'type', statics: new Map() })
    return reader ? guardOfType(tracer, reader).guard : { does: 'unknown' }
  }
  if (value.is === 'outside') {
    if (value.path === 'sign-in')
      return { does: 'asks', by: signInBy(value.data as 'bearerAuth' | 'basicAuth') }
    if (value.path === sessionLayer)
      return { does: 'asks', by: signInWithCookie(sessionName.in(tracer) ?? 'id') }
    if (value.path === 'route guard') return { does: 'asks', by: signInWithHeader(value.data as string) }
    if (/jwt|header\w*\.bearer\b/i.test(value.path)) return { does: 'asks', by: signInBy('bearerAuth') }
    return /header\w*\.basic\b/i.test(value.path) ? { does: 'asks', by: signInBy('basicAuth') } : undefined
  }
  if (value.is === 'function') return layerBy(tracer, value, path)
  const typed = value.is === 'instance' ? value.typed : value.is === 'object' ? value.type : undefined
  const meaning = typed && tracer.meanings.of(typed)
  const type = value.is === 'type' ? value : meaning?.is === 'defined' ? meaning : undefined
  if (!type) return undefined
  // `impl Service<ServiceRequest> for Guard { fn call(&self, request) { … } }`
  const serving = [...type.module.methods]
    .filter(([name]) => name.endsWith('.call'))
    .map(([, code]) => ({ is: 'function' as const, code, scope: type.module.scope }))
    .filter(takesRequest)
  const [serve] = serving
  if (serving.length !== 1 || !serve) return asks.test(type.code.name) ? { does: 'unknown' } : undefined
  const guard = layerBy(tracer, serve, path)
  // Which headers these are is said elsewhere.
  if (needsHeader.test(textOfCode(tracer, serve).replace(/authorization/gi, '')))
    tracer.contract.gaps.add('header-unknown')
  // It puts the user of a request into its extensions, as something else finds it.
  const source = tracer.program.excerpt(type.module.path, 1, Number.POSITIVE_INFINITY)
  const by =
    guard.by ?? (fillsExtensions.test(source) ? signInIn(source.replace(/^use [^;]*;/gm, '')) : undefined)
  return { ...guard, ...(by && { by }) }
}

function layerBy(tracer: Tracing, layer: Located<'function'>, path: string): Guard {
  // `fn as_json(response: ServiceResponse)` stands behind them.
  if (!takesRequest(layer)) return { does: 'passes' }
  const found = outcomeOf(tracer, layer, path)
  const { passes, keeps, isShown, isRouteUnread, saysUnauthorized } = found
  const asks = looksWho(found)
  // `reject_user_agent` looks at the request for reasons of another kind.
  if (!asks && !saysUnauthorized && isHarmless(layer.code.name)) return { does: 'passes' }
  // `async fn note_user(mut request: Request) -> Request` hands on all of them.
  const isHandedOn = shortName(layer.code.returns) === 'Request'
  const mayRefuse = !passes && !isHandedOn && (asks || isShown || saysUnauthorized)
  // `if settings.key.is_empty() { return next.run(request).await }`
  const asksSome = asks && !isShown && !isRouteUnread
  const ways = waysIn(tracer, layer, found)
  if (!mayRefuse) return { does: 'passes', ...ways }
  noteRefusals(tracer, layer)
  if (keeps && asks) return { does: 'asks', ...ways }
  return asksSome ? { ...leftToSettings, ...ways } : { does: 'unknown', ...ways }
}

const leftToSettings = { does: 'asks some', isLeftToSettings: true } as const

/** `ApubData<State>` */
const readsOther = /(?:Path|State|Data|Bytes|Uri|Host|Method|ConnectInfo)$/

/** Types of packages that a handler takes, as far as their names say it. */
export function foreignType(tracer: Tracing, name: string): Guard {
  if (name === 'Identity' && !hasOldIdentity(tracer))
    return { does: 'asks', by: signInWithCookie(sessionName.in(tracer) ?? 'id') }
  const isOther = name === 'Identity' || readsOther.test(name) || isHarmless(name)
  return { does: isOther ? 'passes' : 'unknown' }
}

/** In the first versions of its package, anybody had one, and `.identity()` told who that is. */
const hasOldIdentity = once((tracer: Tracing): boolean =>
  tracer.program.paths.some(
    (path) =>
      path.endsWith('.rs') &&
      /\.identity\(\)/.test(tracer.program.excerpt(path, 1, Number.POSITIVE_INFINITY)),
  ),
)
