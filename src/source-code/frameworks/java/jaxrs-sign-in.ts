import type { Parameter, TypeCode } from '../../code'
import type { Guard } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { Noted } from '../../program/once'
import type { Located } from '../../program/values'
import { signInBy } from '../../sign-in/sign-ins'
import type { Reading } from '../routes'
import { guardOfMarks } from './marked-access'
import { settingNamed } from './settings'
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

const takesUser = ({ marks }: Parameter): boolean => marks.some(({ name }) => name === 'Auth')

/** What a resource asks for by its annotations, and by those of its parameters. */
export function guardOfResource(
  reading: Reading,
  type: TypeCode,
  { code }: Located<'function'>,
): Guard | undefined {
  const { tracer, route } = reading
  const marked = guardOfMarks(reading)
  const speaks = [...code.marks, ...type.marks].some(({ name }) => speaksOfRoles.test(name))
  // `@Auth User user` requires a user, `@Auth Optional<User> user` doesn't.
  const users = code.parameters.filter(takesUser)
  const isOptional = ({ type }: Parameter) => type?.is === 'named' && type.name === 'Optional'
  if ((speaks && knowsRoles.in(tracer)) || !users.every(isOptional)) return { does: 'asks' }
  if (users.length > 0) return { does: 'asks some' }
  const said = (name: string) =>
    settingNamed(tracer.program, `quarkus.security.jaxrs.${name}`, route.module.path)
  const isClosed =
    said('deny-unannotated-endpoints') === 'true' || said('default-roles-allowed') !== undefined
  return marked ?? (isClosed ? { does: 'asks' } : undefined)
}
