import type { Contract, SignIn, signIns } from '../program/contract'
import { type Input, type Located, type Module, oneOf, outside, type Value } from '../program/values'
import { sourceOf, wrappedIn } from './handler-code'
import type { Reading } from './routes'

// Ways to sign in, as found by what middleware and handlers read and by the words in their code.

/** A guard of a package that asks for this sign-in, or for one of several. */
export const signIn = (how: keyof typeof signIns | readonly SignIn[]): Value =>
  outside('sign-in', { data: how })

/** What a middleware is called. */
export const nameOf = (value: Value): string => {
  const one = oneOf(value)
  if (one.is === 'function') return one.name ?? one.code.name
  if (one.is === 'outside') return one.maker ? `${one.path} ${one.maker}` : one.path
  return one.is === 'type' ? one.code.name : ''
}

/** A cookie that shows who sends a request. */
export const isKept = /^(?!.*[cx]srf).*(?:token|session|auth|jwt|\bsid\b)/i

/** A middleware asks for a sign-in: how, its code may say, or what was read before it. */
export function noteGuard({ tracer, contract }: Reading, guard: Value): void {
  if (guard.is === 'function') noteSignIn({ tracer, contract }, guard)
  if (contract.security.size > 0) return
  // `handlers.map(catchErrors)`: what is wrapped says how.
  const source = guard.is === 'function' ? sourceOf(tracer, wrappedIn(guard)) : ''
  const { header, cookie } = contract
  const [kept] = [...cookie.members.keys()].filter((name) => isKept.test(name))
  const hasKey = [...header.members.keys()].some((name) => isKeyHeader.test(name))
  if (!kept || hasKey) signInAs(contract, contract.lookedAt + source + nameOf(guard))
  if (contract.security.size > 0) return
  if (kept) contract.signedInWith('cookie', kept)
  else contract.gaps.add('auth-unknown')
}

/** What a program shows itself with to another. */
export const isKeyHeader =
  /(?:api|app|access|auth|admin|pass|secret)[-_]?key|^(?!idempotency)[\w-]+-key$|^(?!.*[cx]srf).*(?:token|jwt)|secret|auth(?:ori[sz](?:ation|e)|entication)?$|^x-(?:\w+-)?session(?:-?id)?$/i

/** `?token=…` */
export const keyParameter = ({ query }: Contract): string | undefined =>
  [...query.members.keys()].find((name) => /^(?:\w*token|\w*key|secret)$/i.test(name))

/**
 * How requests are authenticated, as the words of the code that checks them say, or what it reads.
 * @param parameter one of the query that it wants
 */
export function signInAs(contract: Contract, words: string, parameter?: string): void {
  const key = [...contract.header.members.keys()].find((name) => isKeyHeader.test(name))
  const readsBearer = readsWho(contract.header) && [...contract.called].some((name) => /bearer/i.test(name))
  if (readsBearer || /\bbearer\b|jwt/i.test(words)) contract.signedIn('bearerAuth')
  else if (/\bbasic\b|basic_?auth/i.test(words)) contract.signedIn('basicAuth')
  else if (key) contract.signedInWith('header', key)
  else if (parameter) contract.signedInWith('query', parameter)
  else contract.gaps.add('auth-unknown')
}

export const readsWho = ({ members }: Input): boolean => [...members.keys()].some(isAuthorization)

const isAuthorization = (name: string) => name.toLowerCase() === 'authorization'

/** Code that reads credentials tells their scheme: a bearer's token, or a name and a password. */
export function noteSignIn(
  { tracer, contract }: Pick<Reading, 'tracer' | 'contract'>,
  handler: Located<'function'>,
): void {
  if (contract.security.size > 0 || !readsWho(contract.header)) return
  const { path } = handler.scope.module
  signInAs(contract, tracer.program.excerpt(path, 1, Number.POSITIVE_INFINITY))
}

/** The middleware has read credentials; the handler doesn't require what was read for that. */
export function noteLooked(
  { tracer, contract }: Pick<Reading, 'tracer' | 'contract'>,
  { path }: Module,
): void {
  for (const name of [...contract.header.members.keys()])
    if (isAuthorization(name)) contract.header.members.delete(name)
  contract.lookedAt += tracer.program.excerpt(path, 1, Number.POSITIVE_INFINITY)
}
