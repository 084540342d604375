import type { TypeCode } from '../../code'
import type { Tracing } from '../../program/natives'
import { Noted } from '../../program/once'
import type { Located } from '../../program/values'
import { signInBy } from '../../sign-in/sign-ins'
import type { Reading } from '../routes'
import { askForSignIn } from './controllers'
import { noteWay } from './sign-in'

// Who may ask a resource of JAX-RS: its marks mean what those make of them who stand before it.

/** Dropwizard's feature requires a sign-in for all methods with an annotation for roles, even `@PermitAll`. */
const feature = /\bAuthDynamicFeature\s*[<(.]/
const speaksOfRoles = /^(?:RolesAllowed|PermitAll|DenyAll)$/
const knowsRoles = new Noted<true>()

export function noteFeature(tracer: Tracing, file: string, source: string): void {
  if (!feature.test(source)) return
  knowsRoles.set(tracer, true)
  if (/\bOAuthCredentialAuthFilter\b/.test(source)) noteWay(tracer, file, signInBy('bearerAuth'))
  if (/\bBasicCredentialAuthFilter\b/.test(source)) noteWay(tracer, file, signInBy('basicAuth'))
}

/** What stands before a method, beside what its own marks ask for. */
export function noteAccess(reading: Reading, type: TypeCode, { code }: Located<'function'>): void {
  const { tracer, contract } = reading
  const isAsked =
    knowsRoles.in(tracer) && [...code.marks, ...type.marks].some(({ name }) => speaksOfRoles.test(name))
  if (isAsked) contract.isOpen = false
  if (isAsked) askForSignIn(reading)
}
