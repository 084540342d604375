import type { Expression, Parameter } from '../../code'
import type { Contract, Guard, SignIn } from '../../program/contract'
import { fitting } from '../../program/fitting-pattern'
import type { Tracing } from '../../program/natives'
import {
  hasHole,
  holes,
  type Located,
  type Module,
  membersOf,
  oneOf,
  plainTextOf,
  textOf,
  type Value,
} from '../../program/values'
import { End, Thrown } from '../../sign-in/anonymous/ends'
import { errorOf, makesError } from '../../sign-in/anonymous/foreign'
import { judgeHandler, judgeMiddleware } from '../../sign-in/anonymous/judge'
import { keptFor } from '../../sign-in/anonymous/kept'
import { endWith, isSignIn, responseWith, statusIn, wordsIn } from '../../sign-in/anonymous/responses'
import { isOfPermission } from '../../sign-in/anonymous/settings'
import { signInsOf } from '../../sign-in/anonymous/sign-ins'
import {
  decided,
  elseMissed,
  type Given,
  isEmpty,
  isMissed,
  isMissing,
  mayMiss,
  missing,
  type Names,
  native,
  type Of,
  objectOf,
  plain,
  something,
  type Thing,
  tested,
  textIn,
  unknown,
} from '../../sign-in/anonymous/things'
import type { ForeignCall, Handed, HandsOver, Incomplete, Language, Way } from '../../sign-in/anonymous/way'
import {
  beside,
  type Chain,
  handlers,
  type Outcomes,
  waysThrough,
  waysWithout,
} from '../../sign-in/anonymous/ways'
import { refusal } from '../../sign-in/refusing'
import {
  signInBy,
  signInIn,
  signInWithCookie,
  signInWithHeader,
  signInWithQuery,
} from '../../sign-in/sign-ins'
import { sourceOf } from '../handler-code'
import { statusNamed } from '../status'
import { foreignBases } from './django-classes'
import { type Scheme, schemeOf } from './fastapi-schemes'
import { foreignDecorator, ofVisitor } from './foreign-decorators'
import { endpointOf, resolved } from './route-names'
import {
  isFormKey,
  isForOthers,
  isKey,
  isOwnHeader,
  isSetting,
  isSwitchedOn,
  ofRequest,
  saysAnonymous,
  secrets,
  servesAll,
  showsWho,
} from './words'

// An anonymous request as frameworks of Python hand it to functions, and what Python and its packages do with it.

/** What a function is called with; a visitor is an object that stands for an anonymous user. */
export type Fact = Found | ((way: Way) => Thing)
type Found = Thing | 'request' | 'scope' | 'visitor'
/** By the names of the function's parameters. */
export type Facts = ReadonlyMap<string, Fact>

/** What something that a handler depends on does with an anonymous request, and what it gives back. */
export interface Outcome {
  guard: Guard
  gives: Found
}

export const outcomeOf = (tracer: Tracing, one: Located<'function'>, given: Facts = new Map()): Outcome =>
  keptFor(
    tracer,
    one,
    `outcome ${keyOf(given)}`,
    () => waysOf(tracer, one, (way) => requestFor(way, given, passesOn)),
    (ways) => ({ guard: judgeMiddleware(tracer, python, ways), gives: givenBack(ways) }),
  )

/** The same for middleware, and for what stands around a handler: what these return is the answer. */
export function guardOf(tracer: Tracing, one: Located<'function'>, given: Facts = new Map()): Guard {
  const chain = chainOf(tracer, one, (way) => requestFor(way, given, passesNothing), false)
  const { guard, usual, isHeeded } = keptFor(
    tracer,
    one,
    `guard ${keyOf(given)}`,
    () => waysThrough(tracer, chain),
    (ways) => ({
      guard: judged(tracer, ways, chain),
      usual: ways.flatMap(givenToAll),
      isHeeded: ways.some(({ way }) => rightsIn(way.request).length > 0),
    }),
  )
  for (const name of usual) tracer.contract.usualUsers.add(name)
  if (isHeeded) heeded.set(tracer.contract, [...(heeded.get(tracer.contract) ?? []), one])
  return { ...guard }
}

/** Middleware that notes in a request what its sender may do. Handlers ask that. */
const heeded = new WeakMap<Contract, Located<'function'>[]>()

/** Where middleware has put a user there, if the program is set so, not all have to sign in. */
function unlessGiven({ contract }: Tracing, guard: Guard, ways: Outcomes): Guard {
  const isGiven = ways.some(({ way }) =>
    way.looked.some(({ place, name }) => place === 'user' && contract.usualUsers.has(name)),
  )
  return guard.does === 'asks' && isGiven ? { ...guard, does: 'asks some' } : guard
}

/** `if not settings.has_users: request.user = {'name': 'local'}`: what middleware puts there without credentials. */
function givenToAll({ how, way }: Outcomes[number]): string[] {
  const isGiven = ([name, value]: [string, Thing]) => showsWho(name) && isThere(value)
  return how === 'passed'
    ? putInto(way.request)
        .filter(isGiven)
        .map(([name]) => name)
    : []
}

/** `if not settings.is_enabled: return abort(404)`: what lets nothing through as it is set here may ask when it is on. */
function judged(tracer: Tracing, ways: Outcomes, chain: Chain): Guard {
  const passed = ways.some(({ how }) => how === 'passed')
  const telling: Outcomes = ways.filter((one) => !passed || !isAboutOthers(one))
  if (ways.isCut) telling.isCut = true
  const guard = judgeMiddleware(tracer, python, telling)
  // `503` is for when the program can't work, not for strangers.
  const isShut = guard.does === 'passes' && ways.every(({ status }) => /^[45](?!03$)|^403/.test(status ?? ''))
  if (isShut) return { ...guard, does: 'unknown' }
  const isStrict = guard.does === 'passes' && ways.some(({ status }) => status === '401')
  return (isStrict && askedByAnyName(tracer, chain)) || guard
}

/** `if not request.args.get('visit'): abort(401)`: this shows who sends a request, whatever it is called. */
function askedByAnyName(tracer: Tracing, chain: Chain): Guard | undefined {
  const read = new Map<string, SignIn>()
  const incomplete: Incomplete = {
    lacks(place, name) {
      const signIn = {
        header: signInWithHeader,
        query: signInWithQuery,
        cookie: signInWithCookie,
        body: undefined,
      }[place]
      if (signIn) read.set(`${place} ${name}`, signIn(name))
      return signIn !== undefined
    },
  }
  const ways = waysWithout(tracer, { ...chain, incomplete }, ({ status }) => status !== '401')
  const [by, ...or] = read.values()
  return by && !ways.isCut && ways.every(({ status }) => status === '401')
    ? { does: 'asks', by, or }
    : undefined
}

/** `if is_revoked(user): return 'Sign in again', 401`, where nothing has looked for credentials that are missing. */
const isAboutOthers = ({ how, way }: Outcomes[number]): boolean =>
  how === 'refused' &&
  way.missedAfter === undefined &&
  way.looked.length + way.signIns.length === 0 &&
  !way.isShown &&
  !way.isUnsure &&
  !isOfPermission(way)

/**
 * The same for a rule, which says yes or no: `has_object_permission(request, view, order)`.
 * @param about what the answer hangs on besides
 */
export const ruleOf = (tracer: Tracing, one: Located<'function'>, given: Facts, about: string): Guard =>
  keptFor(
    tracer,
    one,
    `rule ${about}`,
    () => waysOf(tracer, one, (way) => requestFor(way, given, saysYes)),
    (ways) => judgeMiddleware(tracer, python, ways),
  )

/** What a function looks for in a request to find out whose it is. */
export const lookedForBy = (
  tracer: Tracing,
  one: Located<'function'>,
  given: Facts,
): Pick<Guard, 'by' | 'or'> =>
  keptFor(
    tracer,
    one,
    'looked for',
    () => waysOf(tracer, one, (way) => requestFor(way, given, passesOn)),
    (ways) => {
      const looking = ways.filter(({ way }) => way.looked.length > 0)
      const found = signInsOf(tracer, python, looking)
      const isOfSession = looking.some(({ way }) => way.looked.some(({ place }) => place === 'session'))
      // A header whose name only a setting knows is none that we can tell.
      return found.by === ofVisitor && !isOfSession ? {} : found
    },
  )

const saysYes: Answers = (way, value) => {
  // `return abilities.get('change')`: what was found without a user may still be a yes.
  const isOfWho = value === unknown && way.missedAfter !== undefined
  return way.decide(isOfWho ? mayMiss : value) ? new End('passed') : new End('refused', '403')
}

const keyOf = (given: Facts): string =>
  [...given].map(([name, fact]) => `${name} ${typeof fact === 'string' ? fact : JSON.stringify(fact)}`).join()

/** Notes what answers, for whoever asks later what no request can do without. */
export function noteAnswerer(tracer: Tracing, one: Located<'function'>, given: Facts = new Map()): Chain {
  const chain = chainOf(tracer, one, (way) => requestFor(way, given, endWith), true)
  handlers.set(tracer.contract, chain)
  return chain
}

/** The same for a handler. */
export function answererOf(tracer: Tracing, one: Located<'function'>, given: Facts = new Map()): Guard {
  const chain = noteAnswerer(tracer, one, given)
  const before = heeded.get(tracer.contract) ?? []
  const handOver: HandsOver = (way) =>
    requestFor(way, given, (...all) => (way.isLast ? endWith : passesNothing)(...all))
  const ways = waysThrough(
    tracer,
    before.length > 0 ? { ...chain, handOver, functions: [...before, one] } : chain,
  )
  const guard = unlessGiven(tracer, judgeHandler(tracer, python, ways), ways)
  // One of the ways that were not tried may ask: `if not is_allowed: self.check_access()`.
  return guard.does === 'answers' && ways.isCut && mayAskElsewhere(tracer, ways) ? { does: 'unknown' } : guard
}

/** What decorators refuse, no request can do without either: `@param_required('code')`. */
export function noteAround({ contract }: Tracing, around: Located<'function'>): void {
  const chain = handlers.get(contract)
  if (chain) beside.set(contract, [...(beside.get(contract) ?? []), { ...chain, functions: [around] }])
}

/** The same for what a handler depends on, and what that is given. */
export function noteBeside(tracer: Tracing, one: Located<'function'>, given: Facts): void {
  const chain = chainOf(tracer, one, (way) => requestFor(way, given, passesOn), false)
  beside.set(tracer.contract, [...(beside.get(tracer.contract) ?? []), chain])
}

function mayAskElsewhere(tracer: Tracing, ways: Outcomes): boolean {
  // What was refused had other reasons, such as a wrong password.
  if (ways.some(({ status, way }) => /^40[13]$/.test(status ?? '') && way.missedAfter === undefined))
    return false
  const entered = new Map(ways.flatMap(({ way }) => [...way.entered]))
  return [...entered].some(([code, scope]) => refusal.test(sourceOf(tracer, { is: 'function', code, scope })))
}

const waysOf = (tracer: Tracing, one: Located<'function'>, handOver: HandsOver): Outcomes =>
  waysThrough(tracer, chainOf(tracer, one, handOver, false))

const chainOf = (
  { contract }: Tracing,
  one: Located<'function'>,
  handOver: HandsOver,
  hasHandler: boolean,
): Chain => ({
  language: python,
  handOver,
  asked: { method: contract.method, path: '' },
  functions: [one],
  hasHandler,
})

type Answers = (way: Way, value: Thing) => End

const passesOn: Answers = (way, value) => {
  const end = endWith(way, value)
  if (end.how === 'refused') return end
  // `return sso.check(request)` may refuse the request itself.
  way.isUnsure ||= way.isShown && isMissing(value)
  return new End('passed', undefined, value)
}

const passesNothing: Answers = (way, value) => {
  const isNothing = value.is === 'plain' && (value.value ?? undefined) === undefined
  // `app.before_request(lambda: connect())`
  return isNothing || (value === unknown && !way.isForWho) ? new End('passed') : endWith(way, value)
}

/** What a function gives back on all paths that go on. */
function givenBack(ways: Outcomes): Found {
  const all = ways.flatMap(({ how, value }) => (how === 'passed' ? (value ?? unknown) : []))
  const [first = unknown, ...others] = all
  // `if not settings.asks_all: return True`, and then `return user.is_authenticated`
  const isForWho = ways.every(
    ({ value, way }) =>
      value?.is === 'plain' && (value.value === true || value.isMissed || way.missedAfter !== undefined),
  )
  if (isForWho && all.some(isThere) && !all.every(isThere)) return elseMissed
  if (all.every(isNothing)) return first.is === 'object' || all.some(isMissed) ? missing : first
  // `return (request.user, None)` of a class that authenticates
  if (all.every((one) => isVisitor(one.is === 'list' ? one.items[0] : one))) return 'visitor'
  return others.length === 0 && first.is === 'plain' ? first : all.every(isThere) ? something : unknown
}

/** `except InvalidTokenError: return {}` */
const isNothing = (one: Thing) =>
  (one.is === 'plain' && !one.value) ||
  (one.is === 'object' && one.members.size === 0 && !one.type && !one.reads)

const isThere = (one: Thing) =>
  (one.is === 'object' && !isNothing(one)) ||
  (one.is === 'plain' && Boolean(one.value)) ||
  (one.is === 'unknown' && one.isThere === true)

function requestFor(way: Way, given: Facts, answers: Answers): Handed {
  const request = requestOf(way)
  const instanceOf = (fact: Fact | undefined): Thing | undefined => {
    if (fact === 'visitor') return visitorOf(way)
    if (typeof fact === 'function') return fact(way)
    // Somebody who has signed in shows what is asked for.
    if (way.incomplete && fact === missing) return something
    return typeof fact === 'string' ? request : fact
  }
  return {
    request,
    args({ code, scope }, next) {
      noteNobodies(way, request)
      const args: Given = []
      const named = code.parameters.flatMap((one): [string, Thing][] => {
        if (one.rest) return []
        // `if endpoint == 'shop.open': …`
        const endpoint = one.name === 'endpoint' ? endpointIn(way) : undefined
        const handsOn = /^(?:call_next|next|handler|get_response)$/.test(one.name) ? next : undefined
        const thing =
          instanceOf(given.get(one.name)) ??
          endpoint ??
          handsOn ??
          (isRequest(way, one, scope.module) ? request : undefined)
        // Only a plain default is sure: `page: int = Query(1)` comes with the request.
        const isPlain = one.value?.is === 'text' || one.value?.is === 'constant'
        return thing ? [[one.name, thing]] : isPlain ? [] : [[one.name, unknown]]
      })
      args.named = new Map(named)
      return args
    },
    answer: (value) => answers(way, value),
  }
}

/** `request.rights = Rights(None)`: middleware has put it there for somebody of whom nothing is known. */
function noteNobodies(way: Way, request: Of<'object'>): void {
  for (const one of rightsIn(request)) {
    way.nobodies.add(one)
    for (const [name, part] of one.members)
      if (part.is === 'plain' && !part.value) one.members.set(name, { ...part, isMissed: true })
  }
}

const rightsIn = (request: Thing | undefined): Of<'object'>[] =>
  putInto(request).flatMap(([name, one]) =>
    one.is === 'object' && one.type && (saysMay.test(name) || showsWho(name)) ? [one] : [],
  )
const saysMay = /rights|permission|abilit|privileg|access|visitor|caller/i

/** What middleware has put into a request, or where it keeps more of it. */
const putInto = (request: Thing | undefined): [string, Thing][] =>
  request?.is === 'object'
    ? [request, request.reads?.('state')].flatMap((one) => (one?.is === 'object' ? [...one.members] : []))
    : []

/** By its name and type; a class of the program's own may build on that: `class ApiRequest(HttpRequest)`. */
function isRequest({ tracer }: Way, { name, type }: Parameter, module: Module): boolean {
  if (!/^_?(?:http_)?req(?:uest)?$/.test(name)) return false
  if (!type) return true
  const meaning = tracer.meanings.of({ type, module })
  const names =
    meaning.is === 'defined' ? foreignBases(tracer, meaning) : type.is === 'named' ? [type.name] : []
  return names.some((one) => /(?:^|\.)(?:Http|WSGI|ASGI)?Request$/.test(one))
}

/** `session.clear()`, `session.permanent = True` */
const isOfAny = /^(?:clear|update|permanent|modified|new|keys|items|values)$/

const looksUp = 'get pop has getlist get_all setdefault get_signed_cookie'.split(' ')

/** `headers['X-Key']`, `headers.get('X-Key', '')` */
function mapOf(read: (name: string, isKnown?: boolean) => Thing): Of<'object'> {
  const get = native(([key, usual]) => {
    const found = read(keyIn(key), textIn(key) !== undefined)
    // What is given in place of a missing credential hangs on that, too.
    return isMissing(found) && usual?.is === 'plain' ? { ...usual, isMissed: true } : found
  })
  // `if 'HTTP_SHOP' not in request.META.keys()`
  const map: Of<'object'> = objectOf(
    { ...Object.fromEntries(looksUp.map((name) => [name, get])), keys: native(() => map) },
    read,
  )
  return map
}

/** The text of a key; of a constant that isn't here, its name: `settings.COOKIE_NAME`. */
const keyIn = (key: Thing | undefined): string =>
  textIn(key) ?? (key?.is === 'started' && key.value.is === 'outside' ? key.value.path : wordsIn(key))

/** What a request holds; parts that middleware has put there are read by their names, too. */
function requestOf(way: Way): Of<'object'> {
  const headers: Of<'object'> = mapOf((name) => {
    if (name === 'environ') return headers
    const key = name.replace(/^HTTP_/, '').replaceAll('_', '-')
    return name && isOwnHeader(key) ? way.look('header', key) : way.read('header', key)
  })
  const cookies = mapOf((name, isKnown = true) =>
    showsWho(name) ? way.look(isKnown ? 'cookie' : 'session', name) : way.read('cookie', name),
  )
  // An anonymous session holds no data of a user.
  const session = mapOf((name) =>
    isForOthers.test(name) || isOfAny.test(name) ? unknown : way.look('session', name),
  )
  const query = mapOf((name) => (isKey.test(name) ? way.look('query', name) : way.read('query', name)))
  const form = mapOf((name) => (isFormKey.test(name) ? way.look('body', name) : way.read('body', name)))
  const userIn = (name: string): Thing => (showsWho(name) ? way.look('user', name) : unknown)
  const state = mapOf(userIn)
  const parts = { headers, cookies, session, query, form, state }
  const address = () => {
    way.seeRoute()
    const seen = way.tracer.contract.addressSeen('whole')
    // No list of exceptions names the one that a variable stands for here.
    return seen?.is === 'text' ? plain(seen.text.replace(holes, '1')) : unknown
  }
  const request: Of<'object'> = objectOf({ close: hangingUp(way) }, (name) => {
    if (/^(?:path|path_info)$/.test(name)) return address()
    if (name === 'resolver_match') return matchOf(way)
    // The REST framework puts its own around the one of Django.
    if (name === '_request') return request
    if (name === 'endpoint') return endpointIn(way)
    if (name === 'blueprint') {
      const endpoint = textIn(endpointIn(way))
      return endpoint === undefined ? unknown : plain(/^(.*)\./.exec(endpoint)?.[1] ?? null)
    }
    if (name === 'url') return objectOf({ path: address() }, () => unknown)
    if (name === 'type') return plain('http')
    if (name === 'method') return plain(way.tracer.contract.method)
    if (ofRequest.user.test(name)) return visitorOf(way)
    if (ofRequest.none.test(name)) return way.look('header', 'Authorization')
    for (const part of Object.keys(parts) as (keyof typeof parts)[])
      if (ofRequest[part].test(name)) return parts[part]
    // What else is sent matters only where something of it may be missing.
    if (way.incomplete && ofRequest.sent.test(name)) return sentIn(way)
    return userIn(name)
  })
  return request
}

/** `await websocket.close(code=status.WS_1008_POLICY_VIOLATION)` */
const hangingUp = (way: Way): Thing =>
  native((args) => {
    const code = keyIn(args.named?.get('code') ?? args[0])
    throw new End(way.isForWho || /1008|40[013]\b/.test(code) ? 'refused' : 'answered')
  })

/** `request.json['name']`, `(await request.json())['name']` */
const sentIn = (way: Way): Thing => mapOf((name) => way.read('body', name))

/** `if request.endpoint in OPEN_PAGES: return` */
function endpointIn(way: Way): Thing {
  way.seeRoute()
  const name = endpointOf(way.tracer.contract)
  way.isRouteUnread ||= name === undefined
  return name === undefined ? unknown : plain(name)
}

function matchOf(way: Way): Thing {
  way.seeRoute()
  return resolved(way.tracer.contract)
}

/** `AnonymousUser()`: what is asked of it is nothing. */
const visitorOf = (way: Way): Of<'object'> =>
  objectOf({ [visitorSign]: plain(true) }, (name) => {
    const found = way.look('session', name)
    return saysAnonymous.test(name) ? (way.incomplete ? plain(false) : decided(true)) : found
  })
const visitorSign = '__visitor__'
const isVisitor = (one: Thing | undefined): boolean => one?.is === 'object' && one.members.has(visitorSign)

/** The view that middleware of Django is told of, with what the program has written on it: `view.is_open = True`. */
export const viewWith =
  (signOf: (name: string) => Thing) =>
  (way: Way): Thing =>
    objectOf({ [viewSign]: plain(true) }, (name) => {
      way.seeRoute()
      return signOf(name)
    })
const viewSign = '__wrapped__'
const isView = (one: Thing): boolean => one.is === 'object' && one.members.has(viewSign)

/** `settings.get('REQUIRE_LOGIN')` */
const isRead = /^(?:get\w*|pop)$/

const lastOf = (path: string) => path.replaceAll('()', '').split('.').at(-1)!

const ofPackage =
  /^(?:flask|quart|flask_login|flask_security|flask_jwt_extended)\.(request|current_user|session|g)$/

function keptAs(way: Way, name: string): Thing | undefined {
  if (name === 'request') return way.request
  if (name === 'current_user') return visitorOf(way)
  return /^(?:session|g)$/.test(name) && way.request ? way.member(way.request, name) : undefined
}

export const python: Language = {
  above: 'super',
  hasBlocks: false,
  isEmptyFalse: true,
  kept(way, path) {
    // `return self.get_response(request) if self.get_response else None`
    if (path === 'get_response') return native(() => passOn(way))
    // What a column holds may be nothing.
    if (path === 'field') return unknown
    const [, name] = /^flask\._(?:request|app)_ctx_stack\.top$/.test(path)
      ? ['', 'g']
      : (ofPackage.exec(path) ?? [])
    return name || /(?:^|\.)request$/.test(path) ? keptAs(way, name ?? 'request') : undefined
  },
  named: (way, name) => (/^(?:request|current_user)$/.test(name) ? keptAs(way, name) : undefined),
  call,
  around: foreignDecorator,
  secrets,
  setting(way, one, names) {
    if (!isSetting(one)) return undefined
    const value = oneOf(way.tracer.limited(200, () => way.tracer.evaluate(one, names.scope)))
    // `settings.is_allowed(method)` is more than a switch.
    const isOn =
      one.is === 'call' && one.to.is === 'member' && one.args.length > 0 && !isRead.test(one.to.name)
        ? undefined
        : isSwitchedOn(one)
    const said = plainTextOf(value)
    if (isUnset(value) && secrets.test(nameOf(one))) return unknown
    // `os.getenv('DEBUG', 'FALSE').upper()`
    if (said) return plain(said)
    if (value.is !== 'constant') return isOn === undefined ? undefined : plain(isOn)
    // `class Settings(BaseSettings): multiuser: bool = False`: that is only what an installation begins with.
    if (isOn === undefined && isOfThing(way, one, names)) return unknown
    // A default that opens what its name would close says little of an installation.
    return isOn === undefined || Boolean(value.value) === isOn ? plain(value.value) : unknown
  },
  inherited: (way, _, name, __, self) => {
    const scheme = self?.is === 'started' ? schemeOf(membersOf(self.value).get('super')) : undefined
    if (scheme && name === '__call__') return readBy(way, scheme)
    // `super().authenticate(request)` finds nobody.
    if (name === 'authenticate') return missing
    return handsOn.test(name) ? passOn(way) : undefined
  },
  session: () => ofVisitor,
  differ: (one, other) =>
    isVisitor(one) !== isVisitor(other) &&
    [one, other].every((thing) => isVisitor(thing) || thing === unknown),
  user: (tracer, lookers) => lookers.flatMap((one) => byOfFile(tracer, one) ?? []).slice(0, 1),
}

/** Whether a member belongs to something that the program has made, and not to a class or a file. */
const isOfThing = (way: Way, one: Expression, names: Names): boolean =>
  one.is === 'member' && /^(?:instance|object)$/.test(settled(way, one.of, names).is)

const settled = (way: Way, one: Expression, names: Names): Value => {
  const own = way.evaluate(one, names)
  return own.is === 'started' ? own.value : oneOf(way.tracer.evaluate(one, names.scope))
}

/** What a setting is called: `config['API_KEY']` */
const nameOf = (one: Expression): string => {
  if (one.is === 'item') return one.at.is === 'text' ? one.at.value : ''
  if (one.is === 'call') return one.args[0]?.value.is === 'text' ? one.args[0].value.value : ''
  return one.is === 'name' || one.is === 'member' ? one.name : ''
}

/** Empty, or only known where the program runs. */
const isUnset = (value: Value): boolean =>
  (value.is === 'constant' && !value.value) ||
  (value.is === 'text' && (value.text === '' || hasHole(value.text))) ||
  (value.is === 'list' && value.items.length === 0)

/** Where it is a package that reads a token, the file around it speaks of one, or those beside it that it uses. */
function byOfFile(tracer: Tracing, one: Located<'function'>): SignIn | undefined {
  const own = sourceOf(tracer, one)
  const { module } = one.scope
  const beside = module.code.imports.flatMap(({ from }) =>
    /^\.\w/.test(from) ? (tracer.names.moduleAt(from, module)?.path ?? []) : [],
  )
  const [file = '', ...others] = [module.path, ...new Set(beside)].map((path) =>
    tracer.program.excerpt(path, 1, Number.POSITIVE_INFINITY),
  )
  const isOfSession = /\bsession(?:\[|\.get\()|\blogin_required\b/.test(file)
  const ofFile = isOfSession ? undefined : (signInIn(file) ?? signInIn(others.join('\n')))
  const found = signInIn(own) ?? (/\bsession\b|\bg\.user\b/.test(own) ? ofVisitor : ofFile)
  return found === ofVisitor || found?.scheme.type === 'http' ? found : undefined
}

/** `class KeyCheck(APIKeyHeader)` finds no key, or refuses the request by itself. */
function readBy(way: Way, { by, isOptional }: Scheme): Thing {
  way.signIns.push(by)
  way.miss()
  if (!isOptional) throw new Thrown(errorOf('unauthorized', [plain(401)]))
  return missing
}

/** Middleware hands a request on with these; what is around a handler calls that. */
const handsOn = /^(?:dispatch|call_next|get_response|app|__call__)$/
const passOn = (way: Way): never => {
  throw new End(way.isLast ? 'answered' : 'passed')
}

const isToken = /^(?:user|access|auth|api)_?(?:token|key)$/i

/** These functions refuse a request without a token. */
const demandsToken = /^(?:verify_jwt_in_request|jwt_required|fresh_jwt_required|jwt_refresh_token_required)$/
const readsToken =
  /^(?:get_jwt(?:_identity|_claims|_subject)?|get_current_user|current_identity|get_raw_jwt)$/
/** `abort(401)`, `self.permission_denied(request)` */
const signsIn =
  /^(?:authorize_(?:access_)?token|fetch_token|get_access_token|process_response|verify_and_process)$/
const aborts = /^(?:abort|permission_denied|not_authenticated|handle_no_permission)$/

function call(way: Way, { to, path, args, self }: ForeignCall): Thing | undefined {
  const [first = unknown, second = unknown] = args
  const name = lastOf(path)
  if (self && isVisitor(self)) return way.member(self, name)
  // `token = await oauth2_scheme(request)`, `oauth2_scheme.__call__(request)`
  const scheme = schemeOf(to) ?? (self?.is === 'started' ? schemeOf(self.value) : undefined)
  if (scheme?.by) return readBy(way, scheme)
  const part = self?.is === 'object' && !self.type ? partOf(way, self, name, args) : undefined
  if (part) return part
  if (way.incomplete && self && way.isRequest(self) && /^(?:get_)?json$|^form$/.test(name)) return sentIn(way)
  switch (name) {
    case 'list':
    case 'set':
      return args.length === 0 ? { is: 'list', items: [] } : first
    case 'dict':
      return args.length === 0 && !args.named ? objectOf({}) : first
    case 'bool':
    case 'str':
    case 'int':
    // `HttpResponse(json.dumps({'error': 'Which?'}))`
    case 'dumps':
    case 'url_for':
    case 'reverse':
    case 'reverse_lazy':
    case 'partial':
      return first
    case 'resolve':
      return path.startsWith('django.urls.') ? matchOf(way) : undefined
    // No more stands before the addresses of most installations.
    case 'get_script_prefix':
      return plain('/')
    case 'get_authorization_header':
      return way.look('header', 'Authorization')
    case 'len':
      return first.is === 'list' ? plain(first.items.length) : first
    // `parse_qs(url.query).pop('user_token')`
    case 'pop':
      if (to || !isToken.test(textIn(first) ?? '')) return undefined
      if (args.length > 1 || !way.isPrepared) return way.look('query', textIn(first)!)
      way.miss()
      throw new Thrown(errorOf('KeyError', []))
    // `max(role_of(user), order.role_of_all)`: what else there is may be more than nothing.
    case 'max':
    case 'min': {
      const all = first.is === 'list' ? first.items : args
      return all.length > 0 && all.every(isEmpty) ? all[0] : unknown
    }
    // `if not all(answers): raise Forbidden`
    case 'all':
    case 'any': {
      const held = first.is === 'list' ? first.items.map((one) => way.truthOf(one)) : [undefined]
      const enough = name === 'any'
      return held.includes(enough) ? plain(enough) : held.includes(undefined) ? unknown : plain(!enough)
    }
    // What a program asks its plugins has no answers without any.
    case 'send':
      return path.startsWith('blinker.') ? { is: 'list', items: [] } : undefined
    case 'getattr':
    case 'hasattr': {
      const found = textIn(second) === undefined ? unknown : way.member(first, textIn(second)!)
      const isNone = isMissing(found) || (isView(first) && found.is === 'plain' && found.value === undefined)
      if (!isNone || !args[2]) return found
      return isMissing(found) && args[2].is === 'plain' ? { ...args[2], isMissed: true } : args[2]
    }
    case 'isinstance':
      if (isVisitor(first)) return decided(/anonym/i.test(keyIn(second)))
      if (isMissing(first)) return decided(false)
      return first.is === 'plain' && (first.value ?? undefined) === undefined
        ? plain(false)
        : tested(way.isOf(first, second))
    // `orders.filter(owner=request.user)` fails: nobody is in no table.
    case 'filter':
    case 'exclude':
    case 'create':
    case 'get_or_create':
    case 'update_or_create':
      if (way.incomplete || ![...(args.named?.values() ?? [])].some(isVisitor)) return undefined
      way.miss()
      throw new Thrown(errorOf('TypeError', [plain(500)]))
    // `get_object_or_404(cars, path=request.GET.get('path'))` finds none without that.
    case 'get_object_or_404':
    case 'aget_object_or_404':
      if (!way.incomplete || ![...args.slice(1), ...(args.named?.values() ?? [])].some(isMissing))
        return undefined
      way.miss()
      throw new Thrown(errorOf('NotFound', [plain(404)]))
    // `hmac.compare_digest(token, settings.TOKEN)`
    case 'compare_digest':
      return args.some(isEmpty) ? decided(false) : undefined
    // `re.match(r'Bearer (\\S+)', header)`, `bearer.match(header)`
    case 'match':
    case 'fullmatch':
    case 'search':
    case 'findall': {
      const isOfModule = /^(?:re|regex)\.\w+$/.test(path)
      if ((isOfModule ? second : first) && isEmpty(isOfModule ? second : first)) return missing
      return matching(name, isOfModule ? first : self, isOfModule ? second : first)
    }
    // `Request(scope)`
    case 'Request':
    case 'HTTPConnection':
      return way.request
    // `if not Permission(RoleNeed('editor')).can()`: nobody has any before signing in.
    case 'can':
      return self && isPermission(way, self) ? way.look('user', name) : undefined
  }
  // Each request has a context of its own, in which middleware has put what it found.
  if (/^contextvars\.ContextVar(?:\(\))?\.get$/.test(path))
    return objectOf({}, (one) => (showsWho(one) ? way.look('user', one) : unknown))
  if (demandsToken.test(name)) {
    way.signIns.push(signInBy('bearerAuth'))
    const optional = args.named?.get('optional')
    if (optional && way.truthOf(optional)) return missing
    way.miss()
    throw new Thrown(errorOf('unauthorized', [plain(401)]))
  }
  if (readsToken.test(name) && to) {
    way.signIns.push(signInBy('bearerAuth'))
    return way.look('user', name)
  }
  // `client.authorize_access_token(request)`: the request brings what another site has said of the user.
  if (signsIn.test(name)) {
    way.isSigningIn = true
    return unknown
  }
  if (aborts.test(name)) throw new Thrown(errorOf(name, args))
  if (handsOn.test(name)) return passOn(way)
  // `return login_required(view)(*args)`
  const guard = first.is === 'function' || isView(first) ? foreignDecorator(path) : undefined
  if (guard) return native(() => way.obey(guard, first))
  // `HttpResponseForbidden()` is an answer, and no error.
  if (makesError.test(path) && !/\bHttpResponse\w+$/.test(path)) return undefined
  // `has_group(user, groups)`
  if (args.some(isVisitor)) return missing
  return responseOf(path, args) ?? (servesAll.test(path) && !args.some(isMissing) ? unknown : undefined)
}

/** Of `flask_principal`, or one of the program that builds on that */
function isPermission({ tracer }: Way, one: Thing): boolean {
  if (one.is === 'started' && one.value.is === 'outside') return one.value.path.startsWith(principal)
  return one.is === 'object' && one.type !== undefined && foreignBases(tracer, one.type).includes(principal)
}
const principal = 'flask_principal.Permission'

/** `re.compile(r'^/static/').match(request.path)`, where both are known */
function matching(how: string, pattern: Thing | undefined, given: Thing): Thing | undefined {
  const text = textIn(given)
  const made =
    pattern?.is === 'started' && pattern.value.is === 'outside' ? pattern.value.args?.[0] : undefined
  const said = textIn(pattern) ?? textOf(made)
  if (text === undefined || (said === undefined && !made)) return undefined
  // `re.compile(settings.LOGIN_URL)`: whatever it is, it leads to that page.
  if (said === undefined) return /LOGIN/.test(wordsOf(made)) ? tested(isSignIn.test(text)) : undefined
  const whole = `(?:${said.replace(holes, '')})`
  const fits = fitting(how === 'match' ? `^${whole}` : how === 'fullmatch' ? `^${whole}$` : whole)
  return fits && tested(fits(text))
}

/** What stands in a value that only the running program knows: `env('LOGIN_URL').lstrip('/')` */
const wordsOf = (value: Value | undefined, depth = 0): string =>
  value?.is === 'outside' && depth < 4
    ? [value.path, ...[value.self, ...(value.args ?? [])].map((one) => wordsOf(one, depth + 1))].join(' ')
    : (textOf(value) ?? '')

/** `options.values()`, `options.get('page', 1)`, where all of a dictionary is known */
function partOf(way: Way, one: Of<'object'>, name: string, [key, usual]: Given): Thing | undefined {
  const { members, reads } = one
  // `'code' in request.args`, `'Authorization' in request.headers`
  if (reads && name === 'has' && keyIn(key))
    return isMissed(way.member(one, keyIn(key))) ? decided(false) : unknown
  if (reads || members.has('...')) return undefined
  if (name === 'values') return { is: 'list', items: [...members.values()] }
  const at = /^(?:get|has)$/.test(name) ? textIn(key) : undefined
  if (at === undefined) return undefined
  // `'error' in found`
  return name === 'has' ? plain(members.has(at)) : (members.get(at) ?? usual ?? plain(null))
}

/** `JsonResponse({}, status=401)`, `HttpResponseForbidden()`, `redirect(url_for('login'))` */
function responseOf(path: string, args: Given): Thing | undefined {
  const name = lastOf(path)
  // What a handler has given may be a response already.
  const isMade = args[0]?.is === 'object' && args[0].members.has('status')
  if (name === 'make_response' && isMade && !args[1]) return args[0]
  const code = ['status_code', 'status', 'code'].map((one) => args.named?.get(one)).find(statusIn)
  // `jsonify(error='Which car?')`
  const parts = name === 'jsonify' && args.named ? objectOf(Object.fromEntries(args.named)) : unknown
  const said = args[0] ?? args.named?.get('content') ?? args.named?.get('detail') ?? parts
  if (/redirect/i.test(name)) {
    const to = args[0] ?? args.named?.get('url')
    return responseWith(plain(302), unknown, /log_?in/i.test(name) || !to ? plain(name) : to)
  }
  if (code) return responseWith(code, said)
  const [, kind] = /^HttpResponse(\w+)$/.exec(name) ?? []
  if (kind) return responseWith(plain(statusNamed(kind) ?? 200), said)
  const [, status] = args
  return /Response$|^(?:jsonify|make_response)$/.test(name)
    ? responseWith(statusIn(status) ? status : plain(200), said)
    : undefined
}
