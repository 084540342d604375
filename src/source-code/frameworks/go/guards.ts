import { sessionCookie } from '../../libraries/script-sessions'
import type { Guard, SignIn } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import type { Located } from '../../program/values'
import { onceFor } from '../../sign-in/anonymous-requests'
import { signsInThere } from '../../sign-in/names'
import {
  signInBy,
  signInIn,
  signInWithCookie,
  signInWithHeader,
  signInWithQuery,
} from '../../sign-in/sign-ins'
import { sourceOf } from '../handler-code'
import type { Reading } from '../routes'
import { anonymousIn, isRefusal, type Outcome } from './anonymous'
import type { Clues, Read } from './clues'

// What middleware and handlers of Go do with a request that shows nothing of who sends it.

/** What following the code with a request has shown. */
export interface Seen {
  /** Packages that it calls want people to sign in like this: `r.BasicAuth()`. */
  by: readonly SignIn[]
  /** It looks at the session of its visitor. */
  asksSession: boolean
}

function outcomeOf(tracer: Tracing, one: Located<'function'>): Outcome {
  const found = onceFor(tracer, `outcome in Go: ${tracer.contract.method}`, one, () =>
    anonymousIn(tracer, one),
  )
  return found.isOfAddress ? anonymousIn(tracer, one) : found
}

const looksWho = ({ asking, reads }: Outcome, { asksSession, by }: Seen) =>
  asking.size > 0 || asksSession || by.length > 0 || reads.length > 0

/** @param statuses those that it answers with itself */
export function guardOf(
  tracer: Tracing,
  one: Located<'function'>,
  statuses: readonly string[],
  seen: Seen,
): Guard {
  const found = outcomeOf(tracer, one)
  const asks = looksWho(found, seen)
  const refuses = found.refuses || statuses.some(isRefusal)
  const does = () => {
    if (found.passes === 'surely') return 'passes'
    // Without a look at who sends a request, it refuses others: those who come too often, or from elsewhere.
    const isOther = statuses.length > 0 && !statuses.includes('401')
    if (!asks && !found.isShown && !found.heedsEarlier && (isOther || !refuses)) return 'passes'
    if (refuses) return asks && !found.passes && !found.mayPass ? 'asks' : 'unknown'
    return found.isHidden || (asks && found.mayFail) ? 'unknown' : 'passes'
  }
  const verdict = does()
  // Some only look whether a browser sends the request by itself.
  const source = sourceOf(tracer, one)
  const isKept = verdict === 'asks' || !/[cx]srf/i.test(source) || keepsUser.test(source)
  const { takesGuests } = found
  return {
    does: verdict,
    ...(asks && waysIn(tracer, one, found, seen, isKept)),
    ...(takesGuests && { takesGuests }),
  }
}

/** `c.Set("user", user)` */
const keepsUser = /\b(?:Set\w*|WithValue|Locals)\(.*(?:user|session|auth|account|claims)/i

export function answererOf({ tracer, contract, path }: Reading, one: Located<'function'>, seen: Seen): Guard {
  const found = outcomeOf(tracer, one)
  const asks = looksWho(found, seen)
  const does = () => {
    // A wrong password is refused, too.
    if (signsInThere.test(path)) return 'answers'
    if (asks && found.fails && found.refuses) return 'asks'
    // The whole request went to code that can't be read, and no other code has answered.
    if (found.isShown && !contract.replies.some(({ status }) => /^[123]/.test(status))) return 'unknown'
    // It answers no request that we know of.
    if (found.fails && found.refuses) return 'unknown'
    // Without a look at who sends a request, what it refuses is something else: a wrong password.
    return (asks || found.isShown) && (found.refuses || found.isHidden || found.fails) ? 'unknown' : 'answers'
  }
  return { does: does(), ...(asks && waysIn(tracer, one, found, seen)) }
}

/** How requests are authenticated there. */
function waysIn(
  tracer: Tracing,
  one: Located<'function'>,
  { asking, cookie, reads, heedsEarlier }: Clues,
  seen: Seen,
  isKept = true,
): Pick<Guard, 'by' | 'or' | 'heedsEarlier'> {
  const words = [...asking, one].map((code) => sourceOf(tracer, code)).join('\n')
  const session = cookie ?? (seen.asksSession ? sessionCookie(tracer) : undefined)
  const files = new Set([...asking, one].map(({ scope }) => scope.module.path))
  const direct = [...seen.by, ...reads.flatMap((read) => waysOf(tracer, files, read, words))]
  // A token in an address alone may be one for something else.
  const isOfAddress = direct.every(({ scheme }) => scheme.in === 'query')
  const visitor = session ? [signInWithCookie(session)] : []
  const found = isOfAddress
    ? [visitor[0] ?? signInIn(words)]
    : [...direct, ...(seen.asksSession ? visitor : [])]
  const [by, ...or] = isKept ? found.flatMap((way) => way ?? []) : []
  return { ...(by && { by, or }), ...(heedsEarlier && { heedsEarlier }) }
}

/** @param files those of the functions that look for a sign-in, which come first, and those of their callers */
function waysOf(tracer: Tracing, files: ReadonlySet<string>, { place, name }: Read, words: string): SignIn[] {
  if (place === 'cookie') return [signInWithCookie(name)]
  if (place === 'query') return [signInWithQuery(name)]
  if (!/^authorization$/i.test(name)) return [signInWithHeader(name)]
  // `if scheme != "Basic" && scheme != "Bearer"`
  if (/"Basic\b/.test(words) && /"Bearer\b/.test(words))
    return [signInBy('bearerAuth'), signInBy('basicAuth')]
  const whole = Array.from(files, (path) => tracer.program.excerpt(path, 1, Number.POSITIVE_INFINITY))
  const [how] = [words, ...whole].flatMap((text) => /\b(?:bearer|jwt|basic)\b/i.exec(text) ?? [])
  return [how ? signInBy(/basic/i.test(how) ? 'basicAuth' : 'bearerAuth') : signInWithHeader('Authorization')]
}
