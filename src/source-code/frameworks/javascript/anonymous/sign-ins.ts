/*
 * Turns what finished walks saw into the sign-ins a refused caller could use. Places where a walk
 * looked are translated one by one and joined with the sign-ins the walk recorded itself. Only if
 * that yields nothing is the script as a whole asked for a session cookie or tokens. An undefined
 * entry in a walk's `signIns` means that something asks in a way nobody could name, and it
 * suppresses that last guess, so the result is then an empty list.
 */
import { knowsTokens, sessionCookie, strategyNamed } from '../../../libraries/script-sessions'
import type { SignIn } from '../../../program/contract'
import type { Tracing } from '../../../program/natives'
import {
  order,
  signInBy,
  signInIn,
  signInWithCookie,
  signInWithHeader,
  signInWithQuery,
} from '../../../sign-in/sign-ins'
import { sourceOf } from '../../handler-code'
import { isKeyHeader } from '../../ways-to-sign-in'
import type { Looked, Way } from './way'

/**
 * `bearer` matches inside longer words such as `bearerToken`, the others only as whole words:
 * `jwt.verify` matches, `jwtOptions` doesn't.
 */
const scheme = /bearer|\b(?:jwt|jsonwebtoken|basic)\b/i

/** The ways to sign in to a program that refuses anonymous requests: any of them will do. */
export function signInsOf(tracer: Tracing, walks: readonly Way[]): SignIn[] {
  const found = new Map<string, SignIn>()
  for (const walk of walks) {
    const all = [...walk.signIns, ...walk.looked.flatMap((one) => signInsAt(tracer, walk, one)), walk.foreign]
    // Sign-ins with equal schemes count as one, whichever walk they come from; the later one
    // replaces the earlier.
    for (const one of all) if (one) found.set(JSON.stringify(one.scheme), one)
  }
  const isOther = walks.some(({ signIns }) => signIns.includes(undefined))
  if (found.size === 0 && !isOther) {
    const other = usual(tracer, walks)
    return other ? [other] : []
  }
  return [...found.values()].sort((one, another) => order.indexOf(one.name) - order.indexOf(another.name))
}

/** One function may read a bearer token from `Authorization`, and another a name and a password. */
function signInsAt(tracer: Tracing, walk: Way, one: Looked): (SignIn | undefined)[] {
  if (one.place !== 'header' || !/^authorization$/i.test(one.name)) return [signInAt(tracer, walk, one)]
  // Takes the first quoted scheme of each looker, so `both` needs two functions: one that names
  // both schemes contributes just the first.
  const schemes = [...walk.lookers].map((looker) => quoted.exec(sourceOf(tracer, looker))?.[1]?.toLowerCase())
  const both = schemes.includes('basic') && schemes.includes('bearer')
  return both ? [signInBy('basicAuth'), signInBy('bearerAuth')] : [signInAt(tracer, walk, one)]
}

/** `header.startsWith('Basic ')` */
const quoted = /['"`/^](Basic|Bearer)\b/

function signInAt(tracer: Tracing, walk: Way, { place, name }: Looked): SignIn | undefined {
  if (place === 'cookie') return signInWithCookie(name)
  if (place === 'query') return signInWithQuery(name)
  if (place === 'session') {
    const cookie = sessionCookie(tracer)
    return cookie ? signInWithCookie(cookie) : undefined
  }
  if (place !== 'header' || !isKeyHeader.test(name)) return undefined
  if (!/^authorization$/i.test(name)) return signInWithHeader(name)
  const words = [...walk.lookers].map((one) => sourceOf(tracer, one)).join('\n')
  const files = [...new Set([...walk.lookers].map(({ scope }) => scope.module.path))]
  const whole = files.map((path) => tracer.program.excerpt(path, 1, Number.POSITIVE_INFINITY)).join('\n')
  // The readers of the header are searched first, since elsewhere in their files another scheme
  // may be named. `Basic` gives `basicAuth`, `jwt` gives `bearerAuth`, and no match leaves a plain
  // `Authorization` header.
  const [how] = scheme.exec(words) ?? scheme.exec(whole) ?? []
  return how ? signInBy(/basic/i.test(how) ? 'basicAuth' : 'bearerAuth') : signInWithHeader('Authorization')
}

/** The sign-in behind `req.user`, where code out of sight sets that. */
function usual(tracer: Tracing, walks: readonly Way[]): SignIn | undefined {
  const cookie = sessionCookie(tracer)
  // With both tokens and a session cookie, either may have set the user.
  if (knowsTokens(tracer)) return cookie ? undefined : tokens(tracer)
  if (cookie) return signInWithCookie(cookie)
  return signInIn(walks.flatMap(({ lookers }) => [...lookers].map((one) => sourceOf(tracer, one))).join('\n'))
}

function tokens(tracer: Tracing): SignIn | undefined {
  const how = strategyNamed(tracer, 'jwt')
  return how === 'password' ? undefined : how
}
