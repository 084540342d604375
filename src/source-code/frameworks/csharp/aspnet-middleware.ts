import type { Guard } from '../../program/contract'
import { type Call, methodsOf, type Property } from '../../program/natives'
import { type Located, oneOf, outside } from '../../program/values'
import { type MiddlewareWords, outcomeAt } from '../../sign-in/outcome-at'
import { signInIn } from '../../sign-in/sign-ins'
import { methodOf } from '../marks'
import { type Reading, Router, Routers } from '../routes'
import { OfProgram } from './aspnet-programs'

// Middleware of a program's own that refuses anonymous requests.

const visit = 'aspnet.visit'

const words: MiddlewareWords = {
  handsOn: /"name":"_?next"/i,
  refuses: /"value":40[13]\b|Unauthorized|Forbid/,
  address: /"name":"Path"/,
  refusal: /"value":401\b|Unauthorized|"name":"ChallengeAsync"/,
  who: /auth|token|key|user|session|log_?in|identity|credential/i,
  args: [outside(visit)],
}

interface Added {
  all: Located<'function'>[]
  /** A setting can switch authentication off. */
  isLenient: boolean
}
const added = new OfProgram((): Added => ({ all: [], isLenient: false }))

const sourceOf = ({ program }: Reading['tracer'], { code, scope }: Located<'function'>) =>
  program.excerpt(scope.module.path, code.line, code.lastLine)

/** `if (!settings.Security.RequireLogin) { context.User = admin; await _next(context); return; }` */
const letsInBySetting =
  /\bif\s*\(\s*!?\s*[\w.]*(?:settings|options|config)[\w.]*(?:log_?in|auth(?!or(?!i[sz]))|password|anonymous)\w*\s*\)(?:(?!\breturn\b|\b401\b|nauthorized)[\s\S]){0,600}?\b_?next(?:\.Invoke)?\(/i

export const isLenient = ({ tracer, route }: Reading): boolean =>
  added.around(tracer, route.module).some((one) => one.isLenient)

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
  if (letsInBySetting.test(source)) added.now(tracer).isLenient = true
  const mayRefuse = /\b401\b|Unauthorized|ChallengeAsync/.test(source) || leavesToOthers.test(source)
  if (mayRefuse && !asksForMark.test(source)) added.now(tracer).all.push(middleware)
}

/** What each of them does with an anonymous request for this address. */
export const middlewareGuards = (reading: Reading, isOpen: boolean): Guard[] =>
  added
    .around(reading.tracer, reading.route.module)
    .flatMap(({ all }) => all)
    .map((middleware): Guard => {
      const source = sourceOf(reading.tracer, middleware)
      if (isOpen && /AllowAnonymous|GetEndpoint/.test(source)) return { does: 'passes' }
      const outcome = leavesToOthers.test(source) ? 'unknown' : outcomeAt(reading, middleware, words)
      if (outcome === 'passed' || (outcome === 'unknown' && isOpen)) return { does: 'passes' }
      const by = signInIn(source)
      return { does: outcome === 'refused' ? 'asks' : 'unknown', ...(by && { by }) }
    })

const request = `${visit}.Request`
export const middlewareMembers: Record<string, Property> = {
  [`${request}.Path`]: (_, { contract }) => contract.addressSeen('whole'),
  [`${request}.Method`]: (_, { contract }) => contract.methodAsked,
  ...methodsOf<Property>(['text'], { Value: (self) => self }),
}
