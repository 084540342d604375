import type { Statement, TypeCode } from '../../code'
import type { Guard, SignIn } from '../../program/contract'
import { type Call, methodsOf, type Property, type Tracing } from '../../program/natives'
import { type Located, oneOf, outside, type Value } from '../../program/values'
import { type MiddlewareWords, outcomeAt } from '../../sign-in/outcome-at'
import { signInIn } from '../../sign-in/sign-ins'
import { callsIn } from '../../types/basics'
import { methodOf } from '../marks'
import { type Reading, Router, Routers } from '../routes'
import { middlewareGuard } from './anonymous'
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
/** A test refuses nothing: it holds or it doesn't. */
const testWords: MiddlewareWords = { ...words, refuses: /$^/ }

interface Middleware {
  runs: Located<'function'>
  source: string
  /** It only meets requests for which these hold. */
  where: readonly Located<'function'>[]
  /** What it looks for in a request that it refuses. */
  by?: SignIn | undefined
}
interface Added {
  all: Middleware[]
  /** A setting can switch authentication off. */
  isLenient: boolean
  /** It writes something else than what the rest of the program answers. */
  rewrites?: true
  /** What has to hold for all that is added now. */
  where: readonly Located<'function'>[]
}
const added = new OfProgram((): Added => ({ all: [], isLenient: false, where: [] }))

/**
 * `context.Response.Body = memory; await _next(context); … JsonSerializer.Serialize(new Answer(text))`. What stands
 * under a condition is mostly there for some installations.
 */
function rewrites({ code }: Located<'function'>): boolean {
  const body = usually(code.body)
  if (!body.some((one) => one.is === 'set' && one.to.is === 'member' && one.to.name === 'Body')) return false
  const calls = [...callsIn(body)].map(({ name }) => name)
  const after = calls.slice(calls.findIndex((one) => /^_?next$|^Invoke$/i.test(one)))
  const isMade = after.some((one) => /^Serialize(?:Object)?(?:Async)?$/.test(one))
  return after.includes('WriteAsJsonAsync') || (isMade && after.includes('WriteAsync'))
}

/** Whether middleware may put all answers into something else. */
export const areRewritten = ({ tracer, route }: Reading): boolean =>
  added.around(tracer, route.module).some((one) => one.rewrites)

/** `app.UseWhen(context => context.Request.Path.StartsWithSegments("/api"), part => part.UseMiddleware<Keys>())` */
export function onlyWhere(tracer: Tracing, test: Value | undefined, add: () => void): void {
  const now = added.now(tracer)
  const { where } = now
  const one = oneOf(test)
  now.where = one.is === 'function' ? [...where, one] : where
  add()
  now.where = where
}

/** What runs unless something fails. */
const usually = (body: readonly Statement[]): Statement[] =>
  body.flatMap((one) => (one.is !== 'block' ? one : one.catches === undefined ? usually(one.body) : []))

/** The source of middleware, with the methods of its class that may decide for it: `if (!IsKnown(context)) …` */
function sourceOf({ program }: Tracing, { code, scope }: Located<'function'>, type?: TypeCode): string {
  const all = new Set([code])
  for (const { body } of all) {
    for (const { name } of callsIn(usually(body))) {
      const own = type?.methods.find((one) => one.name === name)
      if (own) all.add(own)
    }
  }
  return [...all].map(({ line, lastLine }) => program.excerpt(scope.module.path, line, lastLine)).join('\n')
}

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

/** `{ await next(context); if (context.Response.StatusCode == 403) … }`: it only changes what others have answered. */
const comesAfter = /^[^{]*\{(?:\s|\/\/.*)*await\s+(?:this\.)?_?next\b/i

/** `app.UseMiddleware<SignedIn>()`, and `app.Use(async (context, next) => …)`, before all that a program answers. */
export function noteMiddleware({ tracer, self, args, types }: Call): void {
  const one = oneOf(self)
  const router = one.is === 'outside' ? one.data : undefined
  const isWhole = router instanceof Router ? Routers.of(tracer).apps.has(router) : one.is !== 'unknown'
  if (!isWhole) return
  const meaning = types[0] && tracer.meanings.of(types[0])
  const method =
    meaning?.is === 'defined' && meaning.code.methods.find(({ name }) => /^Invoke(?:Async)?$/.test(name))
  const runs = method ? methodOf(method, meaning.code, meaning.module) : oneOf(args[0])
  if (runs.is !== 'function') return
  const source = sourceOf(tracer, runs, method ? meaning.code : undefined)
  const now = added.now(tracer)
  if (rewrites(runs)) now.rewrites = true
  if (letsInBySetting.test(source)) now.isLenient = true
  if (comesAfter.test(source)) return
  const mayRefuse = /\b401\b|Unauthorized|ChallengeAsync/.test(source) || leavesToOthers.test(source)
  if (mayRefuse && !asksForMark.test(source)) now.all.push({ runs, source, where: now.where })
}

/**
 * What each of them does with an anonymous request for this address.
 * @param isAsked whether the route itself asks for a sign-in: then those before it may only be there for some installations
 */
export const middlewareGuards = (reading: Reading, isOpen: boolean, isAsked: boolean): Guard[] =>
  added
    .around(reading.tracer, reading.route.module)
    .flatMap(({ all }) => all)
    .map((one): Guard => {
      const { runs, source, where } = one
      if (isOpen && /AllowAnonymous|GetEndpoint/.test(source)) return { does: 'passes' }
      const tests = where.map((test) => outcomeAt(reading, test, testWords))
      if (tests.includes('refused')) return { does: 'passes' }
      const isUnclear = tests.includes('unknown') || leavesToOthers.test(source)
      const outcome = isUnclear ? 'unknown' : outcomeAt(reading, runs, words)
      if (outcome === 'passed' || (outcome === 'unknown' && isOpen)) return { does: 'passes' }
      const followed = outcome === 'unknown' && !isUnclear ? middlewareGuard(reading, runs) : undefined
      if (followed?.does === 'passes' || (followed && !isAsked && followed.does !== 'unknown'))
        return followed
      // `request.Headers.TryGetValue(KeyName, out var key)`: the name stands elsewhere.
      one.by ??= signInIn(source) ?? (followed ?? middlewareGuard(reading, runs)).by
      const { by } = one
      return { does: outcome === 'refused' ? 'asks' : 'unknown', ...(by && { by }) }
    })

const request = `${visit}.Request`
export const middlewareMembers: Record<string, Property> = {
  [`${request}.Path`]: (_, { contract }) => contract.addressSeen('whole'),
  [`${request}.Method`]: (_, { contract }) => contract.methodAsked,
  ...methodsOf<Property>(['text'], { Value: (self) => self }),
}
