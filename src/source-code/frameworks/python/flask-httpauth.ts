/*
 * Turns the auth objects of flask_httpauth into guards for handlers. Each constructor call yields
 * an outside value whose data lists the sign-ins it accepts, and guardOfAuth reads that list back
 * from the `self` of a decorator such as `auth.login_required`.
 */
import type { Guard, SignIn } from '../../program/contract'
import type { Native } from '../../program/natives'
import { oneOf, outside, plainTextOf, type Value } from '../../program/values'
import { signInBy, signInWithHeader } from '../../sign-in/sign-ins'
import { isToldOptional } from './foreign-decorators'

// `auth = HTTPTokenAuth(header='X-Key')`, and `@auth.login_required` above a handler.

const path = 'flask.httpauth'

const made =
  (waysOf: (call: Parameters<Native>[0]) => readonly SignIn[]): Native =>
  (call) =>
    outside(path, { data: waysOf(call) })

const waysIn = (value: Value | undefined): readonly SignIn[] => {
  const one = oneOf(value)
  // The cast relies on `made` being what puts data under this path. Other values give an empty
  // list, so MultiAuth skips them.
  return one.is === 'outside' && one.path === path ? (one.data as readonly SignIn[]) : []
}

export const httpAuthCalls: Record<string, Native> = {
  'flask_httpauth.HTTPBasicAuth': made(() => [signInBy('basicAuth')]),
  'flask_httpauth.HTTPDigestAuth': made(() => [
    { name: 'digestAuth', scheme: { type: 'http', scheme: 'digest' } },
  ]),
  'flask_httpauth.HTTPTokenAuth': made(({ args, named }) => {
    const header = plainTextOf(named.get('header') ?? args[2])
    const scheme = plainTextOf(named.get('scheme') ?? args[0]) ?? 'Bearer'
    if (header) return [signInWithHeader(header)]
    // A header that is given outranks the scheme. `HTTPTokenAuth('Token')` gives none and is not
    // bearer, so its sign-in is the Authorization header.
    return [/^bearer$/i.test(scheme) ? signInBy('bearerAuth') : signInWithHeader('Authorization')]
  }),
  // Any of them is enough.
  'flask_httpauth.MultiAuth': made(({ args }) => args.flatMap(waysIn)),
}

/** @param said what stands in the brackets of the decorator */
export function guardOfAuth(decorator: Value, said: string): Guard | undefined {
  const [by, ...or] = waysIn(decorator.is === 'outside' ? decorator.self : undefined)
  // An empty list leaves `by` undefined, and with it the result.
  return by && { does: isToldOptional(said) ? 'passes' : 'asks', by, or }
}
