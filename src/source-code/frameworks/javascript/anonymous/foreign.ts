/*
 * Decides what calls into packages and built-ins give when they run for an anonymous request.
 * `callForeign` takes plain calls and `makeForeign` those with `new`. Both go from exact paths to
 * patterns; for calls, a general rule comes last, by which a function that is handed the request
 * or a missing value finds nothing. Failed checks are thrown as `Thrown`, so that the program's
 * own `catch` can meet them, and what was asked for is noted on the shared `way`.
 */
import { findsPerson, strategyNamed } from '../../../libraries/script-sessions'
import { fitting } from '../../../program/fitting-pattern'
import { holes, type Outside, outside, text, textOf } from '../../../program/values'
import { foreignGuard } from '../../../sign-in/foreign-guards'
import { isHarmless } from '../../../sign-in/names'
import { statusNamed } from '../../status'
import {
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
} from './things'
import { Thrown, type Way } from './way'
import { webCalls } from './web-request'

// What functions of packages do with an anonymous request and what was read from it.

/** These run their callback later, or on an event. */
const callsLater =
  /(?:^|\.)(?:on|once|off|addEventListener|set(?:Interval|Timeout|Immediate)|nextTick|queueMicrotask|waitUntil|finally)$/
/** `jwt.verify(token, …)`: there is no token. */
const checksToken =
  /^(?:jsonwebtoken|jose|jwt-simple|fast-jwt|paseto|njwt)\b.*\.(?:\w*[vV]erify|decode|decrypt)\w*$/
/**
 * Wider than `checksToken`, as no package is asked for. It therefore counts only together with a
 * missing value or the request itself.
 */
const checks = /(?:verif|validat|decode|decrypt|authenticat|introspect|unseal)\w*$/i
const makesError =
  /(?:Error|Exception|Unauthorized|Forbidden|Boom)\w*$|^(?:http-errors|createError|@hapi\/boom)\b/i

/** An error that a token is missing. */
const noToken: Thing = { is: 'object', members: new Map<string, Thing>([['message', plain('unauthorized')]]) }

/**
 * The first rule that fits wins, so a special case has to stand above the general ones. Without
 * `to`, the bare `method` name serves as the path, and the patterns still apply to it.
 */
export function callForeign(
  way: Way,
  to: Outside | undefined,
  args: Thing[],
  self?: Thing,
  method = '',
): Thing {
  const path = to?.path ?? method
  const [first = unknown, second = unknown] = args
  const callback = args.findLast((one) => one.is === 'function')
  const known = webCalls.get(path)
  if (known) return known(way, args)
  // `routePath(c)`, `setCookie(c, name, value)`
  if (path.startsWith('hono/') && !callback && way.isRequest(first)) return unknown
  // `getServerSession(options)`, `auth()`: an anonymous request has no user.
  if (findsPerson.has(path)) return way.look('session', 'user')
  switch (path) {
    case 'require':
    case 'import': {
      const name = first.is === 'plain' ? String(first.value) : ''
      return started(way.tracer.call(to!, [text(name)], way.module), true)
    }
    case 'Promise.all':
    case 'Promise.resolve':
    case 'util.promisify':
    case 'Boolean':
    case 'String':
      // Promises aren't modelled: a value stands for its own promise. Handing it on unchanged also
      // keeps its `isMissed` mark, so `Boolean(token)` is still known to be missing.
      return first
    case 'Promise.reject':
      throw new Thrown(first)
    case 'Object.hasOwn':
      return second.is === 'plain' ? existence(way.member(first, String(second.value))) : unknown
    case 'Array.isArray':
      // The mark is carried over, so that a branch on this `false` can still be traced to the
      // missing credential.
      if (first.is === 'plain') return { ...plain(false), ...(isMissed(first) && { isMissed: true }) }
      return first.is === 'unknown' || first.is === 'started' ? unknown : plain(first.is === 'list')
    case 'Object.assign':
      // Changes the first object itself, as the real function does. Later arguments win over
      // earlier ones, and those that aren't objects are skipped.
      if (first.is === 'object')
        for (const one of args.slice(1))
          if (one.is === 'object') for (const [name, value] of one.members) first.members.set(name, value)
      return first
    case 'pattern.test': {
      const pattern = to?.self?.is === 'outside' ? textOf(to.self.args?.[0]) : undefined
      return fits(pattern, first)
    }
  }
  if (/(?:^|passport\.|default\.)authenticate$/.test(path) && /passport/.test(path))
    return strategy(way, args)
  if (makesError.test(path)) return errorOf(path, args)
  // `expressjwt({ secret })` creates middleware, and isn't called with the request yet.
  const isLenient =
    first.is === 'object' && ['passthrough', 'credentialsRequired'].some((one) => first.members.has(one))
  // Only a call without the request makes middleware. If an option allows for a missing token, or
  // nothing asks for a sign-in, the rules below decide.
  if (/\bjwt\b/.test(path) && to && !isLenient && !args.some((one) => way.isRequest(one))) {
    const made = outside(`${path}()`)
    if (foreignGuard(made).does === 'asks') return started(made, true)
  }
  if (checksToken.test(path) && isMissing(first)) {
    way.miss()
    way.look('header', 'Authorization')
    // With a callback the failure arrives as its first argument, as in `jwt.verify(token, key,
    // (error, user) => …)`; without one it has to be thrown.
    if (!callback) throw new Thrown(noToken)
    return way.call(callback, [{ ...noToken }, missing])
  }
  // `passport.session()(req, res, next)`
  const next = args.at(-1)
  // Here the package's middleware is called by hand with the request and `next`, so it is met like
  // one that the framework runs.
  if (to && way.isRequest(first) && next?.is === 'native') return way.meet(to, next)
  const isRequest = args.some((one) => way.isRequest(one))
  // `sso.middleware(options)(request, next)`: it may refuse the request.
  way.isUnsure ||= !to && !method && way.isRequest(first) && next?.is === 'native'
  const isOther = isHarmless(path)
  // Harmless functions, such as loggers, don't refuse a request.
  if (isRequest && !isOther) way.isShown = true
  // `sso.find(request)`, `users.findByToken(token)`: nothing is found.
  const lacks = args.some(lacksSomething)
  // A harmless function finds nothing only if it checks something and a value is missing. For
  // others the request, a missing argument or a missing object to call on is enough.
  const isVain = isOther
    ? lacks && checks.test(path)
    : isRequest || lacks || (self !== undefined && isMissing(self))
  const found: Thing = isVain ? missing : unknown
  // Within `try`, a check without a credential is taken to throw.
  if (isVain && way.isPrepared && checks.test(path)) {
    // The miss has to be noted before the throw, as the program's `catch` takes over from there.
    way.miss()
    throw new Thrown(noToken)
  }
  // `storage.run(context, next)`
  const goesOn = callback ? undefined : args.findLast((one) => one.is === 'native')
  if (goesOn && !callsLater.test(path)) return way.call(goesOn, [])
  if (callback?.is === 'function' && !callsLater.test(path)) {
    // The name of the first parameter tells the style: `(err, user) => …` gets `null` and what was
    // found, while `(user) => …` gets what was found first.
    const isErrorFirst = /^_*(?:e|er|err|error)$/.test(callback.code.parameters[0]?.name ?? '')
    const given = way.call(callback, isErrorFirst ? [plain(null), found] : [found, found])
    // `wrap(list)`, `db.transaction((trx) => …)`
    return isVain ? found : given.is === 'plain' && !given.isMissed ? unknown : given
  }
  return found
}

/**
 * Looks two levels deep, enough for `find({ where: { token } })`, where `token` is a member of a
 * member.
 */
const lacksSomething = (one: Thing): boolean =>
  isMissing(one) ||
  (one.is === 'object' &&
    [...one.members.values()].some(
      (part) => isMissing(part) || (part.is === 'object' && [...part.members.values()].some(isMissing)),
    ))

/**
 * Only a plain value tells whether it is there: `undefined` gives `false`, with the mark of a
 * missing credential kept.
 */
const existence = (one: Thing): Thing =>
  one.is === 'plain'
    ? { ...plain(one.value !== undefined), ...(isMissed(one) && { isMissed: true }) }
    : unknown

function fits(pattern: string | undefined, said: Thing): Thing {
  // `/^\/api/i` gives `^\/api`; a text without slashes around it is taken as the source itself.
  const [, source] = /^\/(.*)\/\w*$/s.exec(pattern ?? '') ?? [undefined, pattern]
  // Unknown parts of a pattern, such as a base path setting, are mostly empty.
  const test = source === undefined ? undefined : fitting(source.replace(holes, ''))
  // A missing value never fits, even if the pattern can't be read.
  if (isMissing(said)) return { ...plain(false), isMissed: true }
  return test && said.is === 'plain' ? plain(test(String(said.value))) : unknown
}

/** `new CustomError('Unauthorized', 401)` of a package, `createError(401)` */
function errorOf(path: string, args: readonly Thing[]): Thing {
  // `new CustomError('Unauthorized', 401)` gets the message `Unauthorized 401` and the status 401.
  // A number from 400 to 599 among the arguments wins over the name of the error; if neither
  // tells, `status` is left out.
  const said = args.flatMap((one) => (one.is === 'plain' && one.value !== undefined ? [one.value] : []))
  const status =
    said.find((one) => typeof one === 'number' && one >= 400 && one < 600) ??
    statusNamed(path.split('.').at(-1) ?? '')
  return objectOf({
    name: plain(path),
    message: plain(said.join(' ')),
    ...(status !== undefined && { status: plain(Number(status)) }),
  })
}

/**
 * `new RegExp(…)` stays `unknown`, as its pattern isn't followed here. Any other object of a
 * package is at least there, hence `something`.
 */
export function makeForeign(way: Way, to: Outside, args: Thing[]): Thing {
  const { path } = to
  const known = webCalls.get(path)
  if (known) return known(way, args)
  if (path === 'Promise') return promised(way, args[0])
  if (makesError.test(path)) return errorOf(path, args)
  if (path === 'RegExp') return unknown
  return something
}

/** `new Promise((resolve, reject) => …)` settles with the first call of either. */
function promised(way: Way, executor: Thing | undefined): Thing {
  // Declared anew in each call, so `instanceof` matches only this promise. If an inner promise
  // calls the `resolve` of an outer one, the throw passes through the inner `catch`.
  class Settled {
    constructor(readonly value: Thing) {}
  }
  // Throwing leaves the executor at once, so a later `resolve` or `reject` can't change the
  // outcome.
  const resolve = native(([value = plain(undefined)]) => {
    throw new Settled(value)
  })
  const reject = native(([error = unknown]) => {
    throw new Thrown(error)
  })
  try {
    if (executor) way.call(executor, [resolve, reject])
    // The executor came to its end without settling, for instance because it waits for an event.
    return unknown
  } catch (error) {
    if (error instanceof Settled) return error.value
    throw error
  }
}

/** `passport.authenticate('jwt', { session: false }, (error, user) => …)(req, res, next)` */
export function strategy(way: Way, args: readonly Thing[]): Thing {
  const [first] = args
  const names = (first?.is === 'list' ? first.items : [first]).map((one) =>
    one?.is === 'plain' ? String(one.value) : '',
  )
  const decides = args.findLast((one): one is Of<'function'> => one.is === 'function')
  // Nothing happens until the middleware itself is called with the request, so a strategy that is
  // only made leaves no trace.
  return native((handed) => {
    const how = names.map((name) => strategyNamed(way.tracer, name))
    // A single strategy other than a password makes the whole list one that an anonymous request
    // fails.
    const isFirst = how.every((one) => one === 'password')
    if (!isFirst) {
      way.signIns.push(...how.map((one) => (one === 'password' ? undefined : one)))
      way.miss()
    }
    way.isSigningIn ||= isFirst
    // A login route is sent a password, so it may find a user.
    const user: Thing = isFirst ? unknown : { ...plain(false), isMissed: true }
    // With a callback the program decides for itself: it gets no error and, unless this is a login
    // by password, `false` for the user.
    if (decides) return way.call(decides, [plain(null), user, isFirst ? unknown : missing])
    // A login by password without a callback goes on to `next`, the last of what was handed over.
    if (isFirst) return way.call(handed.at(-1) ?? unknown, [])
    throw new Thrown(noToken)
  })
}
