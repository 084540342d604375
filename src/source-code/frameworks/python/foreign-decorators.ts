import type { Guard, SignIn } from '../../program/contract'
import { signInBy } from '../../sign-in/sign-ins'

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

/**
 * What a decorator of a package does with an anonymous request, if its name is known.
 * @param args what it was called with, in the form of our code
 */
export function foreignDecorator(path: string, args = ''): Guard | undefined {
  const whole = path.replaceAll('()', '')
  const name = whole.split('.').at(-1) ?? ''
  const does = isToldOptional(args) ? 'passes' : 'asks'
  if (asksForToken.test(name) || asksForToken.test(whole)) return { does, by: signInBy('bearerAuth') }
  // `@authenticate(basic_auth)`
  if (name === 'authenticate') return { does, by: signInBy(/basic/i.test(args) ? 'basicAuth' : 'bearerAuth') }
  if (name === 'requires') return { does }
  return asksForUser.test(name) ? { does, by: ofVisitor } : undefined
}
