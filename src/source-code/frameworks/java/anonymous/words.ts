import type { Type } from '../../../code'
import { Thrown } from '../../../sign-in/anonymous/ends'
import { errorOf } from '../../../sign-in/anonymous/foreign'
import { type Given, isMissing, missing, native, plain, type Thing } from '../../../sign-in/anonymous/things'
import type { Way } from '../../../sign-in/anonymous/way'
import { statusNamed } from '../../status'

// What all that an anonymous request meets in Java is told by.

export const showsWho =
  /^(?!.*[cx]srf).*(?:auth|token|key|secret|signature|session|principal|user(?!-?agent)|login|jwt|identity)/i
export const lastOf = (path: string) => path.split('.').at(-1)!
export const typeName = (type: Type | undefined) => (type?.is === 'named' ? lastOf(type.name) : '')

/** `401`, `HttpStatus.UNAUTHORIZED`, `SC_UNAUTHORIZED` */
export function statusIn(one: Thing | undefined): string | undefined {
  if (one?.is === 'plain') return /^[1-5]\d\d$/.exec(String(one.value))?.[0]
  if (one?.is === 'object') return statusIn(one.members.get('status'))
  return one?.is === 'started' && one.value.is === 'outside' ? statusNamed(lastOf(one.value.path)) : undefined
}

const refuse = (): never => {
  throw new Thrown(errorOf('unauthorized', [plain(401)]))
}

export const demand = (way: Way, one: Thing): Thing => {
  if (!isMissing(one)) return one
  way.miss()
  return refuse()
}

export const natives = (names: string, does: (args: Given) => Thing): Record<string, Thing> =>
  Object.fromEntries(names.split(' ').map((name) => [name, native(does)]))

/** What a handler is given in place of a user, or of what a request lacks: any question to it is an error. */
export const nothing: Thing = { ...missing }
export const orNothing = (one: Thing): Thing => (isMissing(one) ? nothing : one)
