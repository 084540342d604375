import type { Expression } from '../../../code'
import {
  findsPerson,
  knowsTokens,
  lenientToken,
  namedStrategies,
  noteSessionCookie,
  providerSignIn,
  sessionCookie,
  strategyNamed,
} from '../../../libraries/script-sessions'
import { waysIn } from '../../../program/contract'
import { fitting } from '../../../program/fitting-pattern'
import type { Tracing } from '../../../program/natives'
import { once } from '../../../program/once'
import { holes, outside, text, textOf, unset, type Value } from '../../../program/values'
import { End, Thrown } from '../../../sign-in/anonymous/ends'
import { isOfSettings, ownerOf } from '../../../sign-in/anonymous/expressions'
import { noToken } from '../../../sign-in/anonymous/foreign'
import {
  decided,
  isMissed,
  isMissing,
  missing,
  native,
  type Of,
  objectOf,
  plain,
  something,
  started,
  type Thing,
  unknown,
} from '../../../sign-in/anonymous/things'
import type { ForeignCall, Language, Way } from '../../../sign-in/anonymous/way'
import { foreignGuard } from '../../../sign-in/foreign-guards'
import { isHarmless } from '../../../sign-in/names'
import { signInWithCookie } from '../../../sign-in/sign-ins'
import { fitsGlob, matchesGlobs } from './globs'
import { h3Calls } from './h3-request'
import { callGuard, inheritedGuard, meetGuard, readMetadata } from './nest-request'
import { isAside } from './packages'
import { handOnTo } from './procedure-request'
import { contextAround, webCalls } from './web-request'

// What scripts and their packages do with an anonymous request.

/** `config.noAuthentication`: an installation may turn its sign-in off, but most keep it. */
const turnsOff =
  /(?:disabled?|no|skip|without|bypass)_?(?:api_?)?(?:auth(?!or)|log_?in|sign_?in)\w*$|(?:auth\w*|log_?in|sign_?in)_?(?:is_?)?disabled$/i

/** `jwt.verify(token, …)`: there is no token. */
const checksToken =
  /^(?:jsonwebtoken|jose|jwt-simple|fast-jwt|paseto|njwt)\b.*\.(?:\w*[vV]erify|decode|decrypt)\w*$/

/** `bcrypt.compare(secret, token, (error, isSame) => …)` */
const comparesSecrets =
  /^(?:(?:@node-rs\/)?(?:bcrypt|argon2)\w*\b.*\.(?:compare|verify)|(?:node:)?crypto\.timingSafeEqual)(?:Sync)?$/

/** `auth.api.getSession({ headers })`, whatever the package is; `sessions.getSession(id)` finds that of somebody. */
const findsSession = /(?:^|\.)(?:get|load|resolve|validate)(?:Server|Auth|Iron)?(?:Session|CurrentUser)$/
const isOfRequest = (way: Way, one: Thing): boolean =>
  way.isRequest(one) ||
  (one.is === 'object' && ['headers', 'req', 'request'].some((name) => one.members.has(name)))

const isElectron = (one: Expression): boolean => {
  if ((one.is !== 'member' && one.is !== 'item') || one.of.is !== 'member') return false
  const name = one.is === 'member' ? one.name : one.at.is === 'text' && one.at.value
  return name === 'electron' && one.of.name === 'versions'
}

export const scripts: Language = {
  above: 'super',
  call,
  make(way, { to, path, args }) {
    if (path === 'Promise') return promised(way, args[0])
    // `createError('NO_BADGE', 'Who are you?', 401)` makes a class of errors.
    if (path === 'fastify.Error') return objectOf({ statusCode: started((to?.data as Value) ?? unset, true) })
    if (path === 'RegExp') return unknown
    return webCalls.get(path)?.(way, args)
  },
  meet(way, one, next) {
    if (one.is === 'outside' && one.path === namedStrategies) {
      const names = (one.data as (string | undefined)[]).map((name) => plain(name))
      return way.call(strategy(way, [{ is: 'list', items: names }]), [next])
    }
    if (one.is === 'outside' && one.path === providerSignIn) {
      way.isSigningIn = true
      // Whoever comes back from there is known.
      if (way.request?.is === 'object') way.request.members.set('user', something)
      return signedIn(way, next)
    }
    // It sends strangers to the login page.
    if (one.is === 'outside' && one.path === 'connect-ensure-login.ensureLoggedIn()') {
      const user = way.look('session', 'user')
      if (!isMissing(user)) return way.call(next, [])
      way.miss()
      throw new End('refused', '302')
    }
    if (one.is === 'outside' && one.path === lenientToken) way.signIns.push(...waysIn(one.data))
    // `app.use(settings.icon && favicon(settings.icon))`
    const isAway = one.is === 'constant' || isAside(way.tracer, one)
    return meetGuard(way, one, next) ?? (isAway ? way.call(next, []) : undefined)
  },
  inherited: inheritedGuard,
  setting(_, one, names) {
    // `process.versions.electron`: an app for one person isn't the server that a contract is for.
    if (isElectron(one)) return plain(undefined)
    if ((one.is !== 'name' && one.is !== 'member') || !turnsOff.test(one.name)) return undefined
    const { scope } = names
    const isKept =
      one.is === 'name' && !names.find(one.name) && ownerOf(one.name, scope) === scope.module.scope
    return isKept || isOfSettings(one, names) ? plain(false) : undefined
  },
  // What a function has taken from around it: `createContext: () => contextOf(c)`
  kept(way, path) {
    if (path === 'hono.Context') return way.request && contextAround(way, way.request)
    return /^(?:express|next|fastify)\.(?:Fastify)?Request$/.test(path) ? way.request : undefined
  },
  session(tracer) {
    const cookie = sessionCookie(tracer)
    return cookie ? signInWithCookie(cookie) : undefined
  },
  user(tracer) {
    const cookie = sessionCookie(tracer)
    // With both tokens and a session cookie, either may have set the user.
    if (knowsTokens(tracer)) {
      const token = cookie ? undefined : strategyNamed(tracer, 'jwt')
      return token && token !== 'password' ? [...token] : []
    }
    return cookie ? [signInWithCookie(cookie)] : undefined
  },
}

function call(way: Way, { to, path, args }: ForeignCall): Thing | undefined {
  const [first = unknown, second = unknown] = args
  const callback = args.findLast((one) => one.is === 'function')
  const known = webCalls.get(path) ?? h3Calls.get(path)
  if (known) return known(way, args)
  handOnTo(way, { to, path, args })
  const said = readMetadata(way, { to, path, args }) ?? callGuard(way, { to, path, args })
  if (said) return said
  // `routePath(c)`, `setCookie(c, name, value)`
  if (path.startsWith('hono/') && !callback && way.isRequest(first)) return unknown
  // `getServerSession(options)`, `auth()`: an anonymous request has no user.
  if (findsPerson.has(path)) {
    // It needs no settings of its own.
    if (path.startsWith('next-auth')) noteSessionCookie(way.tracer, 'next-auth.session-token')
    return way.look('session', 'user')
  }
  if (matchesGlobs.test(path)) return fitsGlob(first, second)
  // It gives an empty one to whoever hasn't signed in.
  if (path === 'iron-session.getIronSession') {
    const idle = native(() => unknown)
    return objectOf({ save: idle, destroy: idle, updateConfig: idle }, (name) => way.look('session', name))
  }
  if (findsSession.test(path) && args.every((one) => isOfRequest(way, one)))
    return way.look('session', 'user')
  // `knex('cars').where({ plate: undefined })` is an error.
  if (
    way.incomplete &&
    /^(?:and|or)?where(?:Not)?$/i.test(path) &&
    args.some(lacksPart) &&
    usesKnex(way.tracer).is
  ) {
    way.miss()
    throw new Thrown(unknown)
  }
  switch (path) {
    case 'require':
    case 'import': {
      const name = first.is === 'plain' ? String(first.value) : ''
      return started(way.tracer.call(to!, [text(name)], way.module), true)
    }
    // `const credentials = basicAuth(request)`
    case 'basic-auth':
    case 'basic-auth.default':
      return way.look('header', 'Authorization')
    case 'typeof':
      return typeTest(first, second)
    case 'RegExp':
      return first.is === 'plain'
        ? started(outside('pattern', { args: [text(String(first.value))] }), true)
        : unknown
    case 'Promise.all':
    case 'Promise.resolve':
    case 'util.promisify':
    case 'Boolean':
    case 'String':
      return first
    case 'Promise.reject':
      throw new Thrown(first)
    case 'Object.hasOwn':
      return second.is === 'plain' ? existence(way.member(first, String(second.value))) : unknown
    case 'Array.isArray':
      if (first.is === 'plain') return isMissed(first) ? decided(false) : plain(false)
      return first.is === 'unknown' || first.is === 'started' ? unknown : plain(first.is === 'list')
    case 'Object.assign':
      if (first.is === 'object')
        for (const one of args.slice(1))
          if (one.is === 'object') for (const [name, value] of one.members) first.members.set(name, value)
      return first
    case 'pattern.test': {
      const pattern = to?.self?.is === 'outside' ? textOf(to.self.args?.[0]) : undefined
      return fits(pattern, first)
    }
  }
  // Only a handler that signs people in is sent a password, or the middleware before it.
  if (!way.isLast && comparesSecrets.test(path)) {
    way.isSigningIn ||= way.isPasswordSent
    if (way.isPasswordSent) return undefined
    way.miss()
    return callback ? way.call(callback, [plain(null), decided(false)]) : decided(false)
  }
  if (/(?:^|passport\.|default\.)auth(?:enticate|orize)$/.test(path) && /passport/.test(path))
    return strategy(way, args)
  // `expressjwt({ secret })` creates middleware, and isn't called with the request yet.
  const isLenient =
    first.is === 'object' && ['passthrough', 'credentialsRequired'].some((one) => first.members.has(one))
  if (/\bjwt\b/.test(path) && to && !isLenient && !args.some((one) => way.isRequest(one))) {
    const made = outside(`${path}()`)
    if (foreignGuard(made).does === 'asks') return started(made, true)
  }
  // `logger('short')(request, response, next)`
  const isAsked = args.some((one) => way.isRequest(one) || isMissing(one))
  if (to && !callback && !isAsked && isHarmless(path)) return started(outside(`${path}()`), true)
  // `const [, token] = (header ?? '').split('Bearer ')`: there is no second part.
  const isNone = isMissing(first) || (first.is === 'plain' && (first.value ?? '') === '')
  if (!checksToken.test(path) || !isNone) return undefined
  way.miss()
  // Where the code says from where it has the token, that isn't another one.
  const isFound = way.looked
    .slice(way.lookedBefore)
    .some(({ place }) => /^(?:header|cookie|query|body)$/.test(place))
  if (!isFound) way.look('header', 'Authorization')
  if (!callback) throw new Thrown(noToken)
  return way.call(callback, [{ ...noToken }, missing])
}

const usesKnex = once(({ program }: Tracing) => ({
  is: [...program.settings].some(([path, said]) => path.endsWith('package.json') && said.includes('"knex"')),
}))
const lacksPart = (one: Thing): boolean =>
  isMissing(one) || (one.is === 'object' && [...one.members.values()].some(isMissing))

/** `typeof token === 'string'` */
function typeTest(of: Thing, type: Thing): Thing {
  const said = type.is === 'plain' ? type.value : undefined
  if (of.is === 'plain')
    return of.isMissed ? decided(typeof of.value === said) : plain(typeof of.value === said)
  if (of.is === 'function' || of.is === 'native') return plain(said === 'function')
  if (of.is === 'object' || of.is === 'list') return plain(said === 'object')
  return of.is === 'unknown' && !of.isThere ? unknown : said === 'undefined' ? plain(false) : unknown
}

const existence = (one: Thing): Thing =>
  one.is === 'plain'
    ? { ...plain(one.value !== undefined), ...(isMissed(one) && { isMissed: true }) }
    : unknown

function fits(pattern: string | undefined, said: Thing): Thing {
  const [, source] = /^\/(.*)\/\w*$/s.exec(pattern ?? '') ?? [undefined, pattern]
  // Unknown parts of a pattern, such as a base path setting, are mostly empty.
  const test = source === undefined ? undefined : fitting(source.replace(holes, ''))
  if (isMissing(said)) return decided(false)
  return test && said.is === 'plain' ? plain(test(String(said.value))) : unknown
}

/** `new Promise((resolve, reject) => …)` settles with the first call of either. */
function promised(way: Way, executor: Thing | undefined): Thing {
  class Settled {
    constructor(readonly value: Thing) {}
  }
  const resolve = native(([value = plain(undefined)]) => {
    throw new Settled(value)
  })
  const reject = native(([error = unknown]) => {
    throw new Thrown(error)
  })
  try {
    if (executor) way.call(executor, [resolve, reject])
    return unknown
  } catch (error) {
    if (error instanceof Settled) return error.value
    throw error
  }
}

/** Where no handler comes after it, Passport sends people on to a page. */
function signedIn(way: Way, next: Thing): Thing {
  if (way.isLast) throw new End('answered', '302')
  return way.call(next, [])
}

/** `passport.authenticate('jwt', { session: false }, (error, user) => …)(req, res, next)` */
function strategy(way: Way, args: readonly Thing[]): Thing {
  const [first] = args
  const names = (first?.is === 'list' ? first.items : [first]).map((one) =>
    one?.is === 'plain' ? String(one.value) : '',
  )
  const decides = args.findLast((one): one is Of<'function'> => one.is === 'function')
  return native((handed) => {
    const how = names.map((name) => strategyNamed(way.tracer, name))
    const isFirst = how.every((one) => one === 'password')
    if (!isFirst) {
      for (const one of how) way.signIns.push(...(one === 'password' || one.length === 0 ? [undefined] : one))
      // That strategy lets all others pass.
      if (names.includes('anonymous')) return way.call(handed.at(-1) ?? unknown, [])

      way.miss()
    }
    way.isSigningIn ||= isFirst
    // A login route is sent a password, so it may find a user.
    const user: Thing = isFirst ? unknown : decided(false)
    if (decides) return way.call(decides, [plain(null), user, isFirst ? unknown : missing])
    if (isFirst) return signedIn(way, handed.at(-1) ?? unknown)
    throw new Thrown(noToken)
  })
}
