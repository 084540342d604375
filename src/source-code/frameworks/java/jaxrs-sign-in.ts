import type { TypeCode } from '../../code'
import type { Tracing } from '../../program/natives'
import { Noted, once } from '../../program/once'
import type { Located, Module } from '../../program/values'
import { signInBy } from '../../sign-in/sign-ins'
import type { Reading } from '../routes'
import { askForSignIn } from './controllers'
import { refuses } from './filters'
import { isStrict, sourceOf } from './guards'
import { marksSought, opensToAll } from './marks'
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
  if (isAsked || (!contract.isOpen && closesAll(tracer))) askForSignIn(reading)
}

/** `if (token == null) return;` lets people through who show nothing, unless `if (user == null) throw …` comes at the end. */
const letsPass = (source: string): boolean =>
  /\breturn\s*;/.test(source.replace(preflight, '')) ||
  (/!=\s*null/.test(source) && !requiresUser.test(source))
const preflight = /\bif\s*\([^;{]*\bOPTIONS\b[^;{]*\{?\s*return\s*;/g
const requiresUser =
  /\b\w*(?:principal|user|identity|session|token)\w*\s*==\s*null\s*\)\s*\{?\s*(?:throw\b|\w+\.abortWith\()/i

/** `if (!method.isAnnotationPresent(Open.class)) context.register(SignedIn.class)`, or only where a mark asks for it */
function isForSome(tracer: Tracing, { name }: TypeCode): boolean {
  const registers = new RegExp(`\\bregister\\(\\s*(?:new\\s+)?${name}\\b`)
  return tracer.program.building('java', 'DynamicFeature').some(({ path }) => {
    const source = tracer.program.excerpt(path, 1, Number.POSITIVE_INFINITY)
    return registers.test(source) && !marksSought(source).every(opensToAll)
  })
}

/** `class SignedIn implements ContainerRequestFilter` stands before all resources, unless a mark binds it to some. */
const closesAll = once((tracer: Tracing): boolean => {
  const isBound = ({ marks }: TypeCode, module: Module) =>
    marks.some(({ name }) => {
      const type = tracer.names.find(module, name, 'type')
      return type?.is === 'type' && type.code.marks.some((one) => one.name === 'NameBinding')
    })
  const closes = tracer.program.building('java', 'ContainerRequestFilter').some((module) =>
    [...module.types.values()].some(({ code }) => {
      const filter = code.methods.find(({ name }) => name === 'filter')
      return (
        filter !== undefined &&
        refuses.test(sourceOf(tracer, module, filter)) &&
        isStrict(sourceOf(tracer, module, code), letsPass(sourceOf(tracer, module, filter))) &&
        !isBound(code, module) &&
        !isForSome(tracer, code)
      )
    }),
  )
  return closes
})
