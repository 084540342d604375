/*
 * Answers calls to Shiro's filters and subject and to Sa-Token's router for a request without a
 * user. Shiro's questions come down to looking up a session, a header or a user. The router keeps
 * no state in an object: each call in the chain gets `isMet`, works out whether the rule still
 * applies, and binds the result into the next call.
 */
import { End } from '../../../sign-in/anonymous/ends'
import { lacksSomething } from '../../../sign-in/anonymous/foreign'
import { not } from '../../../sign-in/anonymous/operators'
import {
  type Given,
  missing,
  native,
  objectOf,
  plain,
  something,
  type Thing,
  textIn,
  unknown,
} from '../../../sign-in/anonymous/things'
import type { Way } from '../../../sign-in/anonymous/way'
import { fits } from '../path-patterns'
import { demand, natives } from './words'

// How Shiro and Sa-Token know who sends a request, and which requests they ask.

export const notSignedIn = (way: Way): Thing => not(way, not(way, way.look('session', '')))

/** What filters of Shiro inherit. */
export function ofShiro(way: Way, name: string): Thing | undefined {
  switch (name) {
    case 'isLoginAttempt':
    case 'executeLogin':
      // notSignedIn negates the looked-up session twice, which turns it into a yes or no: a
      // missing session gives true, then false, so the attempt counts as failed.
      return notSignedIn(way)
    case 'getAuthzHeader':
      return way.look('header', 'Authorization')
    case 'isLoginRequest':
      return plain(false)
    case 'getSubject':
      return shiroSubject(way)
    default:
      return undefined
  }
}

export const shiroSubject = (way: Way): Thing =>
  objectOf({
    // `getSubject(request, response).login(new Token(key))` throws, where the request has no key.
    login: native(([token = unknown]) => (lacksSomething(token) ? demand(way, missing) : something)),
    ...natives('getPrincipal isAuthenticated isRemembered getSession isPermitted hasRole', () =>
      way.look('user', ''),
    ),
    '...': unknown,
  })

/** `SaRouter.match("/**").notMatch("/login").check(() -> StpUtil.checkLogin())` */
export function router(way: Way, isMet: boolean, name: string, args: Given): Thing {
  // `SaRouter.match("/open/**").stop()`: no later rule is asked.
  if (name === 'stop' && isMet) throw new End('passed')
  const said = args.filter(({ is }) => is !== 'function')
  const methods = said.flatMap((one) =>
    one.is === 'started' && one.value.is === 'outside'
      ? (/\bSaHttpMethod\.(\w+)$/.exec(one.value.path)?.[1] ?? [])
      : [],
  )
  const textsOf = (some: Given) => some.flatMap((one) => (one.is === 'list' ? one.items : [one])).map(textIn)
  const patterns = textsOf(said)
  const address = textIn(way.call(way.member(way.request!, 'getServletPath'), []))
  const isOneOf = (some: Given) =>
    textsOf(some).some((one) => one !== undefined && address !== undefined && fits(one, address))
  const isKnown = isOneOf(said)
  const method = textIn(way.call(way.member(way.request!, 'getMethod'), []))
  // Methods decide alone where some are named. Otherwise a pattern that fits settles it, and
  // `decide` is asked last, just for a pattern that can't be read in `match` or `notMatch`.
  const isOne =
    methods.length > 0
      ? methods.some((one) => one === method || one === 'ALL')
      : isKnown || (/^(?:notM|m)atch$/.test(name) && patterns.includes(undefined) && way.decide(unknown))
  // `SaRouter.match("/**", "/login", it -> StpUtil.checkLogin())` leaves out what comes second.
  const isLeftOut = name === 'match' && said.length === 2 && args.length === 3 && isOneOf(said.slice(1))
  const isNow =
    name === 'match' ? isMet && isOne && !isLeftOut : name === 'notMatch' ? isMet && !isOne : isMet
  const check = args.findLast((one) => one.is === 'function')
  if (check && isNow) way.call(check, [something])
  return objectOf({}, (next) => native((more) => router(way, isNow, next, more)))
}
