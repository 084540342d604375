import type { Guard, SignIn } from '../../program/contract'
import { signInBy, signInWithHeader } from '../../sign-in/sign-ins'

/** The session of a visitor; what its cookie is called, the framework knows. */
export const ofVisitor: SignIn = { name: 'session', scheme: {} }

/** `@login_required`, and others by which packages keep anonymous requests out. */
const asksForUser =
  /^(?:\w*login|permissions?|roles?|staff_member|superuser)_(?:required|accepted)$|^user_passes_test$/
const asksForToken =
  /^(?:\w*(?:jwt|token)\w*_(?:required|auth)|requires_auth|auth_required)$|jwt.*\.(?:requires?|has)_\w+$/i
const optional = /"name":"optional"[^}]*"value":true/
/** `@jwt_required(optional=True)` */
export const isToldOptional = (args: string): boolean => optional.test(args)

const keyOfSecurity = signInWithHeader('Authentication-Token')

/** `@auth_required('token', 'session')` of `flask_security`: any of these is enough. */
function ofSecurity(name: string, args: string): Guard | undefined {
  if (name === 'auth_token_required') return { does: 'asks', by: keyOfSecurity }
  if (name === 'http_auth_required') return { does: 'asks', by: signInBy('basicAuth') }
  if (name !== 'auth_required') return undefined
  const said = ['token', 'session', 'basic'].filter((one) => args.includes(`"${one}"`))
  const known: Record<string, SignIn> = {
    token: keyOfSecurity,
    session: ofVisitor,
    basic: signInBy('basicAuth'),
  }
  const [by, ...or] = (said.length > 0 ? said : ['session', 'token']).map((one) => known[one]!)
  return { does: 'asks', by: by!, or }
}

/**
 * What a decorator of a package does with an anonymous request, if its name is known.
 * @param args what it was called with, in the form of our code
 */
export function foreignDecorator(path: string, args = ''): Guard | undefined {
  const whole = path.replaceAll('()', '')
  const name = whole.split('.').at(-1) ?? ''
  if (whole.startsWith('flask_security.')) {
    const guard = ofSecurity(name, args)
    if (guard) return guard
  }
  const does = isToldOptional(args) ? 'passes' : 'asks'
  if (asksForToken.test(name) || asksForToken.test(whole)) return { does, by: signInBy('bearerAuth') }
  // `@authenticate(basic_auth)`
  if (name === 'authenticate') return { does, by: signInBy(/basic/i.test(args) ? 'basicAuth' : 'bearerAuth') }
  if (name === 'requires') return { does }
  return asksForUser.test(name) ? { does, by: ofVisitor } : undefined
}
