import type { Guard, SignIn } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import type { Located } from '../../program/values'
import { End, Thrown } from '../../sign-in/anonymous/ends'
import { errorOf } from '../../sign-in/anonymous/foreign'
import { not } from '../../sign-in/anonymous/operators'
import { endWith, responseWith } from '../../sign-in/anonymous/responses'
import { callText, isAmong } from '../../sign-in/anonymous/texts'
import {
  decided,
  isEmpty,
  isMissing,
  mayMiss,
  missing,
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
import type { ForeignCall, Handed, Language, Way } from '../../sign-in/anonymous/way'
import { signInBy, signInWithHeader } from '../../sign-in/sign-ins'
import { foreignBase, type Standing } from './laravel-middleware'

// An anonymous request as Laravel hands it to middleware and handlers, and what PHP and Laravel do with it.

/** What the program's settings and policies say. */
export interface Known {
  /** How users sign in to the guard of this name; without one, to the default guard. */
  signIn(tracer: Tracing, guard: string | undefined): SignIn
  /** Whether guests have this ability; undefined where something else decides about it. */
  permitsGuests(tracer: Tracing, ability: string | undefined): boolean | undefined
  /** What middleware of a package does. */
  ofPackage?(tracer: Tracing, standing: Standing): Guard
  /** Whether installations have to set this before it says anything. */
  isUnset?(tracer: Tracing, setting: string): boolean
  /** Whether the route that is asked for has one of these names. */
  isNamed(names: readonly string[]): boolean | undefined
}

const refuse = (): never => {
  throw new Thrown(errorOf('AuthenticationException', [plain(401)]))
}

const showsWho = /^(?!.*[cx]srf).*(?:auth|token|key|secret|signature|user(?!_?agent))/i

/** The text of a body, of which a request may lack parts. */
const sentText: Thing = { is: 'unknown', isThere: true }

/** `trim($name)`, where there is none: nothing comes of that. */
const keepsNothing =
  /^(?:filter_var|html(?:specialchars|entities)|strip_tags|addslashes|strto(?:upper|lower)|[lr]?trim|(?:uc|lc)first|ucwords|(?:raw)?urldecode|nl2br|stripslashes|str_replace|preg_replace|mb_\w+|strval|base64_decode)$/

/** @param more what a route says to its middleware: `auth.api:true` */
export function laravelRequest(
  way: Way,
  known: Known,
  more: readonly string[] = [],
): Handed & { request: Of<'object'> } {
  const read = (place: 'header' | 'cookie' | 'query', name: Thing | undefined): Thing => {
    const said = textIn(name)
    // Input of a handler is no credential: `$request->input('token')`
    const isKey = said !== undefined && showsWho.test(said) && (place !== 'query' || !way.isLast)
    return isKey ? way.look(place, said) : way.read(place, said)
  }
  const reading = (place: 'header' | 'cookie' | 'query') => native(([name]) => read(place, name))
  const [header, cookie, query] = [reading('header'), reading('cookie'), reading('query')]
  // Where a program only asks whether it is there, its guard reads it.
  const hasHeader = native(([name]) => {
    if (/^authorization$/i.test(textIn(name) ?? '')) way.signIns.push(known.signIn(way.tracer, 'api'))
    return read('header', name)
  })
  const named = native((names) => isNamed(way, known, names))
  /** `$request->only(['email', 'password'])`, `request(['email'])` */
  const some = (names: readonly Thing[]): Thing => {
    const all = names.flatMap((one) => (one.is === 'list' ? one.items : [one])).map(textIn)
    return objectOf(
      Object.fromEntries(
        all.flatMap((name) => (name === undefined ? [] : [[name, way.read('query', name)]])),
      ),
    )
  }
  // Middleware is followed once for all methods.
  const asked = () => (way.isLast ? way.tracer.contract.method : undefined)
  const method = native(() => (asked() === undefined ? unknown : plain(asked())))
  // `$request->name`
  const part = (name: string) => (way.incomplete ? way.read('query', name) : undefined)
  const parts: Record<string, Thing> = {
    user: native(([guard]) => userOf(way, known, textIn(guard))),
    bearerToken: native(() => {
      way.signIns.push(signInBy('bearerAuth'))
      return way.look('header', 'Authorization')
    }),
    header,
    hasHeader,
    headers: objectOf({ get: header, has: hasHeader }),
    cookie,
    hasCookie: cookie,
    cookies: objectOf({ get: cookie, has: cookie }),
    ...Object.fromEntries('query input get post has filled server'.split(' ').map((name) => [name, query])),
    routeIs: named,
    method,
    getMethod: method,
    isMethod: native(([name]) => isSame(asked(), textIn(name))),
    // Whatever came, this is a text.
    string: native(([name]) => {
      read('query', name)
      return something
    }),
    // Other members are of the program, or came with the request.
    '...': unknown,
  }
  if (way.incomplete) {
    parts.only = native((names) => some(names))
    parts.file = parts.hasFile = query
  }
  const request = objectOf(parts, part)
  if (way.incomplete)
    request.members.set(
      'getContent',
      native(() => sentText),
    )
  return {
    request,
    self: request,
    args({ code, scope }, next) {
      if (!way.isLast) return [request, next, ...more.map((one) => plain(one))]
      return code.parameters.map(({ name, type }) => {
        const meaning = type && way.tracer.meanings.of({ type, module: scope.module })
        // `FindCars $request` may be a class that is only filled from one.
        const base = meaning?.is === 'defined' ? foreignBase(way.tracer, meaning) : undefined
        const isOfFramework = meaning?.is === 'foreign' && /Request$/.test(meaning.name)
        if (base === undefined ? name !== 'request' && !isOfFramework : !/Request$/.test(base)) return unknown
        if (meaning?.is === 'defined')
          request.type = { is: 'type', code: meaning.code, module: meaning.module, statics: new Map() }
        return request
      })
    },
    answer: (given) => endWith(way, given),
  }
}

const isSame = (method: string | undefined, name: string | undefined): Thing =>
  tested(method === undefined || name === undefined ? undefined : method === name.toUpperCase())

/** A form request, whose `authorize()` says whether it may be made. */
export function formRequest(way: Way, known: Known, type: Located<'type'> | undefined): Handed {
  const handed = laravelRequest(way, known)
  if (type) handed.request.type = type
  return {
    ...handed,
    args: () => [],
    answer: (given) => (way.decide(given) ? new End('passed') : new End('refused', '401')),
  }
}

function isNamed(way: Way, known: Known, names: readonly Thing[]): Thing {
  const found = known.isNamed(names.map((one) => textIn(one) ?? '*'))
  way.isRouteUnread ||= found === undefined
  return tested(found)
}

/** The guard that `auth()->shouldUse('api')` has chosen. */
const chosenGuard = new WeakMap<Way, string>()
/** Requests that have brought a password, and so have a user now. */
const signedIn = new WeakSet<Way>()

function userOf(way: Way, known: Known, guard: string | undefined): Thing {
  if (way.incomplete || signedIn.has(way)) return something
  way.signIns.push(known.signIn(way.tracer, guard ?? chosenGuard.get(way)))
  const found = way.look('user', guard ?? '')
  return isMissing(found) ? nobody : found
}

/** Whoever asks it for something fails. */
export const nobody: Thing = { ...missing }

/** `auth()`, `Auth::guard('api')`, `$this->auth` */
function authOf(way: Way, known: Known, guard?: string): Thing {
  const user = native(() => userOf(way, known, guard))
  // `auth()->check() == false`
  const check = native(() => not(way, not(way, userOf(way, known, guard))))
  const demand = native(() => {
    const found = userOf(way, known, guard)
    if (!isMissing(found)) return found
    way.miss()
    return refuse()
  })
  const basic = native(() => {
    way.signIns.push(signInBy('basicAuth'))
    way.miss()
    return responseOf([unknown, plain(401)])
  })
  const signIn = native(() => {
    signedIn.add(way)
    return something
  })
  const auth = objectOf({
    ...Object.fromEntries('login loginUsingId onceUsingId setUser'.split(' ').map((name) => [name, signIn])),
    attempt: native(([credentials]) => {
      way.isSigningIn = true
      // Nobody is known by a name or a password that is missing.
      if (way.incomplete && credentials?.is === 'object' && [...credentials.members.values()].some(isEmpty))
        return decided(false)
      if (!way.choose()) return plain(false)
      signedIn.add(way)
      return something
    }),
    ...Object.fromEntries(
      'user id getUser token getToken bearerToken'.split(' ').map((name) => [name, user]),
    ),
    ...Object.fromEntries(
      'authenticate authorize userOrFail checkOrFail'.split(' ').map((name) => [name, demand]),
    ),
    check,
    hasUser: check,
    viaRemember: check,
    guest: native(() => not(way, userOf(way, known, guard))),
    onceBasic: basic,
    basic,
    guard: native(([name]) => authOf(way, known, textIn(name))),
    shouldUse: native(([name]) => {
      chosenGuard.set(way, textIn(name) ?? '')
      return unknown
    }),
    // `parseToken('token')` takes `Authorization: Token …`
    parseToken: native(([how]) => {
      const isOwn = textIn(how) !== undefined && !/^bearer$/i.test(textIn(how)!)
      const by = isOwn ? signInWithHeader('Authorization') : signInBy('bearerAuth')
      return authOf(way, { ...known, signIn: () => by }, guard)
    }),
    '...': unknown,
  })
  return auth
}

/** `$this->authorize('update', $order)`, `Gate::allows('update', $order)` */
function permission(way: Way, known: Known, [ability]: readonly Thing[], isDemanded: boolean): Thing {
  if (way.incomplete) return something
  const isForGuests = known.permitsGuests(way.tracer, textIn(ability))
  if (isForGuests) return plain(true)
  userOf(way, known, undefined)
  const isPermitted = isForGuests === undefined ? mayMiss : decided(false)
  return !isDemanded || way.decide(isPermitted) ? isPermitted : refuse()
}

/** A response, and what builds one: `response()->json($cars, 401)`. */
function responseOf([said = unknown, status = plain(200)]: readonly Thing[]): Of<'object'> {
  const made = native((args) => responseOf(args))
  const response = responseWith(status, said)
  const more: Record<string, Thing> = {
    json: made,
    make: made,
    noContent: native(() => response),
    view: native(([, data, code]) => responseOf([data ?? unknown, ...(code ? [code] : [])])),
    setStatusCode: native(([code = unknown]) => {
      response.members.set('status', code)
      return response
    }),
  }
  response.reads = (name) => (Object.hasOwn(more, name) ? more[name] : undefined) ?? native(() => response)
  return response
}

/** `redirect('/login')`, `redirect()->guest('/')` */
export function redirection(to: Thing | undefined): Thing {
  const response = responseWith(plain(302), unknown, to)
  response.reads = (name) =>
    native(([next]) => {
      if (/^(?:with|header|cookie)/.test(name)) return response
      return redirection(name === 'guest' ? plain('login') : next)
    })
  return response
}

const isAuth = /^(?:Auth|JWTAuth|Sentinel|\w*Guard|AuthManager)$/
const soundsLikeAuth = /auth(?!or(?!i[sz])|enticate$)|guard|jwt|sentinel/i
const lastOf = (path: string) => path.split(/[.\\]/).at(-1)!

export const laravelLanguage = (known: Known): Language => ({
  above: 'parent',
  hasBlocks: false,
  isEmptyFalse: true,
  // `auth()->user()->orders()`, where nobody has signed in, `$request->file('scan')->store()`, where none came
  lacking(way, _, __, self) {
    if (self !== nobody && !(way.incomplete && isMissing(self))) return undefined
    way.miss()
    throw new Thrown(errorOf('Error', []))
  },
  kept(way, path) {
    if (isAuth.test(lastOf(path)) || path.endsWith('Auth\\Factory')) return authOf(way, known)
    // `Illuminate\Contracts\Auth\Factory`: views have one of that name, too, but neither guards nor users.
    const [, asked] = /^Factory\.(guard|user|check|guest|id)$/.exec(path) ?? []
    if (asked) return way.member(authOf(way, known), asked)
    if (path === 'Redirector') return redirection(undefined)
    if (path === 'ResponseFactory') return responseOf([])
    return path === 'Request' || path === 'laravel.Request' ? way.request : undefined
  },
  named: (way, name, isFound) => (!isFound && soundsLikeAuth.test(name) ? authOf(way, known) : undefined),
  call: (way, call) => functionOf(way, known, call) ?? methodOf(way, known, call),
  make(_, { path, args }) {
    return /Response$/.test(path) ? responseOf(args) : undefined
  },
  inherited(way, type, _, args) {
    const next = args.find(({ is }) => is === 'native')
    return next && way.obey(ofPackage(way, known, { path: foreignBase(way.tracer, type), args: [] }), next)
  },
  session: (tracer) => known.signIn(tracer, undefined),
})

const isSecret = /key|token|secret|password|credential/i

/** What functions of PHP and Laravel give. */
function functionOf(way: Way, known: Known, { path, args }: ForeignCall): Thing | undefined {
  const [first = unknown, second = unknown] = args
  switch (path.replace(/^\\/, '')) {
    case 'auth':
      return authOf(way, known, textIn(first))
    case 'request':
      if (way.incomplete && first.is === 'list') return way.call(way.member(way.request!, 'only'), args)
      return args.length > 0 ? way.call(way.member(way.request!, 'input'), args) : way.request
    // `app('request')`
    case 'app':
      return textIn(first) === 'request' ? way.request : undefined
    case 'env':
    case 'config':
    case 'Config.get': {
      const name = textIn(first) ?? ''
      // A demo refuses changes to whoever sends them.
      if (/demo|maintenance|read_?only/i.test(name)) return plain(false)
      // Keys are taken to be set, but not a list of the only people who may see the program.
      const isLeft = args.length === 1 && !isSecret.test(name) && known.isUnset?.(way.tracer, name)
      return isLeft ? plain(null) : undefined
    }
    case 'is_null':
    case 'empty':
    case 'blank':
      return not(way, first)
    case 'isset':
    case 'filled':
    case 'boolval':
    case 'optional':
    case 'trim':
    case 'strtolower':
    case 'route':
    case 'url':
      return first
    case 'count':
      return first.is === 'list' ? plain(first.items.length) : first
    case 'instanceof':
      return isMissing(first) ? decided(false) : tested(way.isOf(first, second))
    case 'json_decode':
      return first === sentText ? objectOf({}, (name) => way.read('body', name)) : undefined
    case 'is_object':
    case 'is_array':
      return first.is === 'object' || first.is === 'list' ? plain(true) : undefined
    // Nobody's token equals one that is missing.
    case 'hash_equals':
      return way.incomplete && (isEmpty(first) || isEmpty(second)) ? decided(false) : undefined
    case 'in_array':
      return second.is === 'list' ? isAmong(first, second.items) : undefined
    case 'strlen':
      return textIn(first) === undefined ? undefined : plain(textIn(first)!.length)
    case 'substr': {
      const [from, length] = args.slice(1).map((one) => (one.is === 'plain' ? Number(one.value) : Number.NaN))
      const text = textIn(first)
      if (text === undefined || from === undefined || from < 0 || Number.isNaN(from + (length ?? 0)))
        return undefined
      return plain(text.slice(from, length === undefined ? undefined : length < 0 ? length : from + length))
    }
    case 'str_starts_with':
    case 'str_contains':
      return first.is === 'plain' && !isMissing(first)
        ? callText(String(first.value), path.slice('str_'.length), [second])
        : undefined
    case 'abort':
      throw new Thrown(errorOf('abort', args))
    case 'abort_if':
    case 'abort_unless':
    case 'throw_if':
    case 'throw_unless':
      if (way.decide(first) === path.endsWith('_if'))
        throw new Thrown(second.is === 'object' ? second : errorOf('abort', args.slice(1)))
      return unknown
    case 'response':
    case 'view':
      return responseOf(path === 'view' ? [] : args)
    case 'redirect':
    case 'to_route':
      return redirection(first)
    default:
      // `backpack_user()`, `admin_auth()`: packages have functions of their own for that.
      if (/_auth$/.test(path)) return authOf(way, known)
      if (way.incomplete && isEmpty(first) && keepsNothing.test(path)) return first
      return /_user$/.test(path) && args.length === 0 ? userOf(way, known, undefined) : undefined
  }
}

const ofPackage = ({ tracer }: Way, known: Known, standing: Standing): Guard =>
  known.ofPackage?.(tracer, standing) ?? { does: 'unknown' }

/** `$this->authenticate->handle($request, $next, 'api')`: middleware of the program asks one of a package. */
function handedOn(
  way: Way,
  known: Known,
  path: string,
  [, next, ...more]: readonly Thing[],
): Thing | undefined {
  if (next?.is !== 'native') return undefined
  const args = more.flatMap((one) => textIn(one) ?? [])
  const guard = ofPackage(way, known, { path: path.replace(/\.handle$/, ''), args })
  if (guard.does !== 'asks' || way.incomplete) return way.obey(guard, next)
  // Whoever has called it may catch that, and try another one.
  way.signIns.push(guard.by, ...(guard.or ?? []))
  way.miss()
  return refuse()
}

/** What methods do that the program doesn't define. */
function methodOf(way: Way, known: Known, { path, args }: ForeignCall): Thing | undefined {
  const name = lastOf(path)
  if (/^(?:authorize\w*)$/.test(name)) return permission(way, known, args, true)
  if (name === 'handle') return handedOn(way, known, path, args)
  // `$this->authenticate($request, ['api'])` of the framework's middleware
  if (name === 'authenticate' && args[0] && way.isRequest(args[0]) && !way.incomplete) {
    const guards = args[1]?.is === 'list' ? args[1].items.flatMap((one) => textIn(one) ?? []) : []
    for (const guard of guards.length > 0 ? guards : [undefined])
      way.signIns.push(known.signIn(way.tracer, guard))
    way.miss()
    return refuse()
  }
  // `Gate::forUser($user)->allows('update', $order)`
  if (path === 'Gate.forUser')
    return objectOf({}, (asked) =>
      native((args) => methodOf(way, known, { to: undefined, path: `Gate.${asked}`, args }) ?? unknown),
    )
  if (!/^Gate\b/.test(path)) return path === 'Route.is' ? isNamed(way, known, args) : undefined
  return /^(?:denies|none)$/.test(name)
    ? not(way, permission(way, known, args, false))
    : permission(way, known, args, false)
}
