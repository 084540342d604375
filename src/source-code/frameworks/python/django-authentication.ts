import type { SignIn } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { instanceOf, type Located, type Module, oneOf, plainTextOf, type Value } from '../../program/values'
import { signInIn, signInWithQuery } from '../../sign-in/sign-ins'
import { allMethods } from '../marks'
import { type Outcome, outcomeOf } from './anonymous/guards'
import { ofVisitor } from './foreign-decorators'

/** What code says beside itself. */
const wordsAside = /"""[\s\S]*?"""|'''[\s\S]*?'''|#.*$/gm

// Authentication classes run before permissions: if one refuses an anonymous request, permissions don't matter.

/** Authentication classes of packages let anonymous requests pass. */
const isOfPackage =
  /^(?:rest_framework\w*|knox|oauth2_provider|dj_rest_auth|mozilla_django_oidc|allauth|social_django|rest_social_auth)\./

/** A class as the settings name it: `'shop.auth.TokenAuthentication'`. */
export function classNamed(tracer: Tracing, value: Value, module: Module): Value {
  const one = oneOf(value)
  const [, home, name] = /^([\w.]+)\.(\w+)$/.exec(plainTextOf(one) ?? '') ?? []
  const other = home ? tracer.names.moduleAt(home, module) : undefined
  return (other && name && tracer.names.exported(other, name, 'value')) || one
}

/** What one does with a request without credentials; undefined where that can't be told. */
export function withoutCredentials(tracer: Tracing, value: Value): 'goes on' | 'refuses' | undefined {
  const one = oneOf(value)
  if (one.is !== 'type') {
    const name = one.is === 'outside' ? one.path : (plainTextOf(one) ?? '')
    return isOfPackage.test(name) ? 'goes on' : undefined
  }
  const methods = allMethods(tracer, one)
  const asking = askedOf(tracer, one)
  if (asking) {
    const { guard, gives } = asking
    if (guard.does === 'asks') return 'refuses'
    const givesNoUser = typeof gives === 'string' ? gives !== 'request' : gives.is === 'plain' && !gives.value
    return guard.does === 'passes' && givesNoUser ? 'goes on' : undefined
  }
  const refuses = methods.some(
    (method) =>
      looksFor.test(method.code.name) && !isOnlyForTheirs.test(method.code.name) && raises(tracer, method),
  )
  return refuses ? undefined : 'goes on'
}

/** What a class of the program does by itself with an anonymous request. */
function askedOf(tracer: Tracing, type: Located<'type'>): Outcome | undefined {
  const method = allMethods(tracer, type).find(({ code }) => code.name === 'authenticate')
  return method && outcomeOf(tracer, { ...method, self: instanceOf(type) })
}

/** What packages call to find out whether anything was shown at all. */
const looksFor = /^get_\w*(?:header|token|key|value|authorization)$/
const isOnlyForTheirs = /validated/

const raises = (tracer: Tracing, { code, scope }: Located<'function'>): boolean =>
  /^[ \t]*raise\b/m.test(sourceOf(tracer, scope.module, code))

/** What its own method reads of a request. */
export function readByClass(tracer: Tracing, value: Value): SignIn | undefined {
  const one = oneOf(value)
  const by = one.is === 'type' ? askedOf(tracer, one)?.guard.by : undefined
  return by === ofVisitor ? undefined : by
}

/** How they show who they are, as the code of the class says. */
export function signInOfClass(tracer: Tracing, value: Value): SignIn | undefined {
  const one = oneOf(value)
  const source = one.is === 'type' ? sourceOf(tracer, one.module, one.code) : ''
  const parameter = /headers|META/.test(source) ? undefined : inQuery.exec(source)?.[1]
  return parameter ? signInWithQuery(parameter) : signInIn(source)
}

/** `request.query_params.get('jwt')` */
const inQuery = /\b(?:query_params|GET)(?:\.get\(|\[)\s*['"]([\w-]+)['"]/

const sourceOf = ({ program }: Tracing, { path }: Module, code: { line: number; lastLine: number }): string =>
  program.excerpt(path, code.line, code.lastLine).replace(wordsAside, '')
