import { sessionCookie } from '../../libraries/script-sessions'
import type { Guard, SignIn } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import type { Located } from '../../program/values'
import { onceFor } from '../../sign-in/anonymous-requests'
import { signInBy, signInIn, signInWithCookie, signInWithHeader } from '../../sign-in/sign-ins'
import { sourceOf } from '../handler-code'
import type { Reading } from '../routes'
import { anonymousIn, type Clues } from './anonymous'
import { speaksOfPeople } from './words'

// What middleware and handlers of Go do with a request that shows nothing of who sends it.

/** What following the code with a request has shown. */
export interface Seen {
  /** A package that it calls wants people to sign in like this: `r.BasicAuth()`. */
  by?: SignIn
  /** It looks at the session of its visitor. */
  asksSession: boolean
}

/** People come here who have not signed in. */
const signsInThere = /(?:log|sign)[-_]?in\/?$|sign[-_]?up\/?$/i

export const isRefusal = (status: string | undefined) => /^40[13]$/.test(status ?? '')

const outcomeOf = (tracer: Tracing, one: Located<'function'>) =>
  onceFor(tracer, 'outcome in Go', one, () => anonymousIn(tracer, one))

/** @param statuses those that it answers with itself */
export function guardOf(
  tracer: Tracing,
  one: Located<'function'>,
  statuses: readonly string[],
  seen: Seen,
): Guard {
  const found = outcomeOf(tracer, one)
  const asks = found.asking.size > 0 || seen.asksSession || Boolean(seen.by)
  const refuses = found.refuses || statuses.some(isRefusal)
  const by = asks ? signInOf(tracer, one, found, seen) : undefined
  const does = () => {
    // Whoever refuses people and looks at nothing that we know may look at something else.
    if (found.passes === 'surely' && (asks || !refuses)) return 'passes'
    if (refuses) return asks && !found.passes && !found.mayPass ? 'asks' : 'unknown'
    // It keeps some requests, and has to do with people.
    const mayAsk = found.passes !== 'surely' && speaksOfPeople(tracer, one)
    return found.isHidden || mayAsk ? 'unknown' : 'passes'
  }
  return { does: does(), ...(by && { by }) }
}

export function answererOf({ tracer, contract, path }: Reading, one: Located<'function'>, seen: Seen): Guard {
  const found = outcomeOf(tracer, one)
  const asks = found.asking.size > 0 || seen.asksSession || Boolean(seen.by)
  const by = asks ? signInOf(tracer, one, found, seen) : undefined
  // The whole request went to code that can't be read, and no other code has answered.
  const isElsewhere = found.isShown && !contract.replies.some(({ status }) => /^[123]/.test(status))
  // A wrong password is refused, too.
  const isOfSignIn = !asks && signsInThere.test(path)
  const mayAsk = isElsewhere || (found.isHidden && !isOfSignIn) || (asks && found.mayFail)
  const does = asks && found.fails && found.refuses ? 'asks' : mayAsk ? 'unknown' : 'answers'
  return { does, ...(by && { by }) }
}

/** How requests are authenticated there. */
function signInOf(
  tracer: Tracing,
  one: Located<'function'>,
  { asking, cookie, read }: Clues,
  seen: Seen,
): SignIn | undefined {
  if (seen.by) return seen.by
  const words = [...asking, one].map((code) => sourceOf(tracer, code)).join('\n')
  const isAuthorization = (name: string) => /^authorization$/i.test(name)
  const header = read?.name ?? [...tracer.contract.header.members.keys()].find(isAuthorization)
  if (header && isAuthorization(header)) {
    const whole = tracer.program.excerpt(one.scope.module.path, 1, Number.POSITIVE_INFINITY)
    const [how] = [words, whole].flatMap((text) => /\b(?:bearer|jwt|basic)\b/i.exec(text) ?? [])
    if (how) return signInBy(/basic/i.test(how) ? 'basicAuth' : 'bearerAuth')
    return signInWithHeader('Authorization')
  }
  if (read) return read.place === 'cookie' ? signInWithCookie(read.name) : signInWithHeader(read.name)
  const session = cookie ?? (seen.asksSession ? sessionCookie(tracer) : undefined)
  return session ? signInWithCookie(session) : signInIn(words)
}
