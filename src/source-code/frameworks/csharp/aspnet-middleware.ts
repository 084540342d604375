import type { SignIn } from '../../program/contract'
import { type Call, methodsOf, type Property } from '../../program/natives'
import { Noted, once } from '../../program/once'
import { type Located, oneOf, outside } from '../../program/values'
import { type MiddlewareWords, outcomeAt } from '../../sign-in/outcome-at'
import { signInIn, strongest } from '../../sign-in/sign-ins'
import { methodOf } from '../marks'
import { type Reading, Router, Routers } from '../routes'

// Middleware of a program's own that sends away who has not signed in.

const visit = 'aspnet.visit'

const words: MiddlewareWords = {
  handsOn: /"name":"_?next"/i,
  refuses: /"value":40[13]\b|Unauthorized|Forbid/,
  address: /"name":"Path"/,
  refusal: /"value":401\b|Unauthorized|"name":"ChallengeAsync"/,
  who: /auth|token|key|user|session|log_?in|identity|credential/i,
  args: [outside(visit)],
}

const middlewareOf = once((): Located<'function'>[] => [])

const sourceOf = ({ program }: Reading['tracer'], { code, scope }: Located<'function'>) =>
  program.excerpt(scope.module.path, code.line, code.lastLine)

/** `if (!settings.Security.RequireLogin) { context.User = admin; await _next(context); return; }` */
const letsInBySetting =
  /\bif\s*\(\s*!?\s*[\w.]*(?:settings|options|config)[\w.]*(?:log_?in|auth(?!or(?!i[sz]))|password|anonymous)\w*\s*\)(?:(?!\breturn\b|\b401\b|nauthorized)[\s\S]){0,600}?\b_?next(?:\.Invoke)?\(/i

const lenient = new Noted<true>()
/** Whether a setting can switch authentication off. */
export const isLenient = (tracer: Reading['tracer']): boolean => lenient.in(tracer) === true

/** Some only mean what has a mark of theirs. */
const asksForMark = /\bGet(?:Metadata|CustomAttributes?)<(?!I?AllowAnonymous)/

/** `if (!Sso.Check(context)) return;` */
const leavesToOthers =
  /\bif\s*\(\s*!\s*(?:await\s+)?[\w.]+\((?:context|ctx|http\w*)\b[^()]*\)\s*\)\s*\{?\s*return;/i

/** `app.UseMiddleware<SignedIn>()`, and `app.Use(async (context, next) => …)`, before all that a program answers. */
export function noteMiddleware({ tracer, self, args, types }: Call): void {
  const one = oneOf(self)
  const router = one.is === 'outside' ? one.data : undefined
  const isWhole = router instanceof Router ? Routers.of(tracer).apps.has(router) : one.is !== 'unknown'
  if (!isWhole) return
  const meaning = types[0] && tracer.meanings.of(types[0])
  const method =
    meaning?.is === 'defined' && meaning.code.methods.find(({ name }) => /^Invoke(?:Async)?$/.test(name))
  const middleware = method ? methodOf(method, meaning.code, meaning.module) : oneOf(args[0])
  if (middleware.is !== 'function') return
  const source = sourceOf(tracer, middleware)
  if (letsInBySetting.test(source)) lenient.set(tracer, true)
  const mayRefuse = /\b401\b|Unauthorized|ChallengeAsync/.test(source) || leavesToOthers.test(source)
  if (mayRefuse && !asksForMark.test(source)) middlewareOf(tracer).push(middleware)
}

/** Whether one of them surely refuses an anonymous request here. */
export function isClosedBefore(reading: Reading, isOpen: boolean): boolean {
  const { tracer, contract } = reading
  const outcomes = middlewareOf(tracer)
    .filter((middleware) => !isOpen || !/AllowAnonymous|GetEndpoint/.test(sourceOf(tracer, middleware)))
    .map((middleware) =>
      leavesToOthers.test(sourceOf(tracer, middleware)) ? 'unknown' : outcomeAt(reading, middleware, words),
    )
  contract.isWatched ||= !isOpen && outcomes.includes('unknown')
  return outcomes.includes('refused')
}

/** How people show them who they are. */
export const signInOfMiddleware = (tracer: Reading['tracer']): SignIn | undefined =>
  strongest(middlewareOf(tracer).flatMap((middleware) => signInIn(sourceOf(tracer, middleware)) ?? []))

const request = `${visit}.Request`
export const middlewareMembers: Record<string, Property> = {
  [`${request}.Path`]: (_, { contract }) => contract.addressSeen('whole'),
  [`${request}.Method`]: (_, { contract }) => contract.methodAsked,
  ...methodsOf<Property>(['text'], { Value: (self) => self }),
}
