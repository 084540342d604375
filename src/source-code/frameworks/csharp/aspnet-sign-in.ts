import type { Mark } from '../../code'
import type { Guard } from '../../program/contract'
import { isInReach } from '../../program/links/csharp'
import { methodsOf, type Native, type Property, type Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { isTrue, type Located, type Module, oneOf, outside } from '../../program/values'
import { signsInThere } from '../../sign-in/names'
import { signInIn } from '../../sign-in/sign-ins'
import { isTestFile } from '../../test-files'
import { each } from '../../types/basics'
import type { Reading } from '../routes'
import { filterGuard, handlerGuard, noteAnswering } from './anonymous'
import { noteForgeryFilter } from './aspnet-antiforgery'
import { noteDescribedHeaders } from './aspnet-described-headers'
import { mayBeGuarded } from './aspnet-guarded-services'
import { describes, type Filter, filterBy, filterOf } from './aspnet-marks'
import { areRewritten, isLenient, middlewareGuards, noteMiddleware } from './aspnet-middleware'
import { OfProgram } from './aspnet-programs'
import { settleInputs } from './aspnet-requests'
import { type Authorized, bare, isForAll, lookAtReader, policyIn, schemes, waysOf } from './aspnet-schemes'
import { noteWrapper } from './aspnet-wrappers'

// Who has to sign in to a program of ASP.NET.

interface Said {
  /** What holds for all that says nothing itself. */
  fallback?: Authorized
  /** What filters ask of all controllers and pages. */
  ofControllers: Authorized[]
  /** `app.MapControllers().RequireAuthorization()` holds for no pages: those are mapped by themselves. */
  ofMapped: Authorized[]
  /** Filters of the program's own before all of them. */
  filters: Filter[]
  /** `app.MapControllers().RequireSso()`: a package that isn't here may ask before them. */
  isUnread?: true
}
const said = new OfProgram((): Said => ({ ofControllers: [], ofMapped: [], filters: [] }))

const closesAll =
  /^(?![ \t]*(?:\/\/|\*)).*(?:\bnew\s+AuthorizeFilter\(|\bAdd<AuthorizeFilter>|\b(FallbackPolicy)(?:\s*=(?!\s*null)|\())/m

/** The files that close all which says nothing itself; one that was never followed may do so, too. */
const closing = once(({ program }: Tracing) =>
  program.paths.flatMap((path) => {
    if (!path.endsWith('.cs') || isTestFile(path)) return []
    const [found, ofEndpoints] = closesAll.exec(program.excerpt(path, 1, Number.POSITIVE_INFINITY)) ?? []
    return found === undefined ? [] : { path, isForEndpoints: ofEndpoints !== undefined }
  }),
)
const followed = once((): Set<string> => new Set())
const mayBeClosed = (tracer: Tracing, { path }: Module, isFiltered: boolean): boolean =>
  closing(tracer).some(
    (one) =>
      (isFiltered || one.isForEndpoints) &&
      !followed(tracer).has(one.path) &&
      isInReach(tracer.program, path, one.path),
  )

/** `UseMiddleware<TokenReader>()` may refuse requests, and tells how people sign in. */
export const lookAtMiddleware = (call: Parameters<Native>[0]): void => {
  noteMiddleware(call)
  lookAtReader(call)
}

/** What stands above a handler or is said of its route. */
export interface Asked {
  /** What it says of who may call it, if it asks for a sign-in. */
  authorized: readonly Authorized[]
  isOpen: boolean
  /** Whether the filters of controllers stand before it, too. */
  isFiltered?: boolean
  /** A Razor page. */
  isPage?: boolean
  marks?: readonly Mark[]
}

/** What all that stands before a handler does with an anonymous request. */
export function noteSignIn(
  reading: Reading,
  { authorized, isOpen, isFiltered = true, isPage = false, marks = [] }: Asked,
): void {
  const { contract, tracer, route } = reading
  contract.isOpen = isOpen
  if (areRewritten(reading)) contract.gaps.add('response-schema-unknown')
  if (!isPage) noteDescribedHeaders(reading)
  const around = said.around(tracer, route.module)
  const isMapped = isFiltered && !isPage
  const own = [
    ...authorized,
    ...(isFiltered ? around.flatMap((one) => one.ofControllers) : []),
    ...(isMapped ? around.flatMap((one) => one.ofMapped) : []),
  ]
  const asked = own.length > 0 ? own : around.flatMap(({ fallback }) => fallback ?? []).slice(0, 1)
  const how = () => waysOf(tracer, route.module, asked)
  const rule = (): Guard => {
    if (isOpen || isForAll(tracer, route.module, asked)) return { does: 'passes' }
    if (asked.length === 0) {
      const isUnclear =
        (isMapped && around.some((one) => one.isUnread)) || mayBeClosed(tracer, route.module, isFiltered)
      return { does: isUnclear ? 'unknown' : 'passes' }
    }
    return isLenient(reading) ? { does: 'unknown' } : { does: 'asks', ...how() }
  }
  const usual = rule()
  const before = middlewareGuards(reading, isOpen, usual.does === 'asks').map((guard): Guard => {
    return { ...guard, ...(guard.does === 'asks' && !guard.by && how()) }
  })
  contract.guards.push(...before, usual)
  const filters = isFiltered ? around.flatMap((one) => one.filters) : []
  const names = new Set(marks.map(({ name }) => name.replace(/Attribute$/, '')))
  if (isOpen) names.add('AllowAnonymous')
  for (const filter of [...marks.flatMap((one) => filterOf(tracer, route.module, one) ?? []), ...filters])
    contract.guards.push(guardOf(reading, filter, names))
}

/** `await authorization.AuthorizeAsync(context.HttpContext.User, context, new ModuleRequirement())`: those refuse it. */
function handsOver({ program }: Tracing, { code, scope }: Located<'function'>): boolean {
  const text = program.excerpt(scope.module.path, code.line, code.lastLine)
  const [, whole = ''] = /^[^(]*\(\s*[\w.]+\s+(\w+)\s*\)/.exec(text) ?? []
  return whole !== '' && new RegExp(`\\.AuthorizeAsync\\([^;]*,\\s*${whole}\\s*,`).test(text)
}

/** What a filter of the program's own does: it asks all, whatever is allowed, unless it looks for that itself. */
function guardOf(
  reading: Reading,
  { runs, source, isForAll, isOptional }: Filter,
  marks: ReadonlySet<string>,
): Guard {
  if (!runs || (isOptional && marks.has('AllowAnonymous'))) return { does: 'passes' }
  // Refusing requests is all that an authorization filter is for, whatever it answers then.
  const mayRefuse =
    /^OnAuthorization/.test(runs.code.name) ||
    /Unauthorized|Forbid|\b40[13]\b|\.User\b[\s\S]*\.Result\s*=(?!=)/.test(source)
  if (!mayRefuse) return { does: 'passes' }
  if (marks.has('AllowAnonymous') && /AllowAnonymous/.test(source)) return { does: 'passes' }
  const guard = filterGuard(reading, runs, marks)
  if (guard.does === 'passes' && handsOver(reading.tracer, runs))
    return { does: 'asks', ...waysOf(reading.tracer, reading.route.module, []) }
  if (guard.does === 'passes' || (guard.does !== 'unknown' && guard.by)) return guard
  const by = guard.by ?? signInIn(source)
  // One that doesn't look for the user reads credentials of its own somewhere.
  const isAboutUser = [looksForUser, findsUser, /current_?context/i].some((one) => one.test(source))
  const ways = by ? { by } : isAboutUser ? waysOf(reading.tracer, reading.route.module, []) : {}
  // One for all controllers may only mean some of them.
  const isUnclear =
    guard.does === 'unknown' && isForAll && !/auth|permission|log_?in|token/i.test(runs.code.name)
  return isUnclear
    ? { does: 'unknown' }
    : { ...guard, does: guard.does === 'unknown' ? 'asks' : guard.does, ...ways }
}

const refusesItself =
  /\b(?:Unauthorized|Forbid|Challenge)\w*\(|\bStatus40[13]|\b40[13]\b|StatusCode\.(?:Unauthorized|Forbidden)|\bRedirect\w*\([^;]*log_?-?in/i
const looksForUser = /IsAuthenticated|current_?user|\.User\b|\((?:\w+,\s*)*User[,)]|\bpolic(?:y|ies)\(/i
/** `if (GetUserId() is null) return Challenge();`, `if (!await users.MatchesPolicy(policy)) return Forbid()` */
const refusesAnonymous =
  /\bif\s*\([^;{]*(?:\buserId\b|\bUser\.|GetUserId\(|IsAuthenticated|Polic(?:y|ies)\w*\()[^;{]*\)\s*\{?\s*return\s+(?:new\s+)?(?:Forbid|Challenge|Unauthorized)/
/** `Sso.Who(context)`, `Request.Headers["X-Key"]` */
const looksAtRequest = /\bHeaders\b|\b(?:Forbid|Challenge)\w*\(|\(\s*(?:http\w*|context|ctx|Request)\s*[,)]/i

/**
 * A handler may refuse requests itself: then only running it tells which. Where the program lets all come in, a refusal
 * may mean a wrong password.
 */
export function noteHandler(reading: Reading, handler: Located<'function'>): void {
  const { tracer, contract, route } = reading
  const { code, scope } = handler
  noteAnswering(reading, handler)
  settleInputs(contract)
  const places = [[code, scope.module] as const, ...contract.helpers]
  const source = places
    .map(([{ line, lastLine }, { path }]) => tracer.program.excerpt(path, line, lastLine))
    .join('\n')
  const isRefusing = refusesItself.test(source)
  const looks = contract.asksSession || looksForUser.test(source)
  const isUnclear = contract.isOpen
    ? refusesAnonymous.test(source)
    : looks || (isRefusing && looksAtRequest.test(source)) || mayBeGuarded(tracer, source)
  if (!isUnclear || contract.guards.some(({ does }) => does === 'asks')) {
    contract.guards.push({ does: isUnclear ? 'unknown' : 'answers' })
    return
  }
  const { by, or = [] } = waysOf(tracer, route.module, [])
  const guard = handlerGuard(reading, handler, by && [by, ...or])
  // It looks at more than a password, such as the device.
  if (guard.does === 'asks some' && signsInThere.test(reading.path)) guard.does = 'answers'
  const isFoundElsewhere =
    guard.does === 'answers' && (findsUser.test(source) || refusesAnonymous.test(source))
  contract.guards.push(isFoundElsewhere ? { does: 'unknown' } : guard)
}

/** Services may say who has signed in, and what stands behind them isn't followed. */
const findsUser =
  /(?:(?:current|authenticated)_?user|(?:work|execution)_?context|user_?(?:context|accessor|session))\w*\b/i

/** `User` of a controller or a request is who has signed in. */
const user: Property = (_, { contract }) => {
  contract.asksSession = true
  return outside('ClaimsPrincipal')
}
export const userMembers = methodsOf<Property>(['HttpContext', 'ControllerBase', 'Controller', 'PageModel'], {
  User: user,
})

const says =
  (change: (said: Said, call: Parameters<Native>[0]) => void): Native =>
  (call) => {
    change(said.now(call.tracer), call)
    return call.self
  }

/** A policy for all that says nothing itself; `null` takes it back. */
const fallBack = says((one, call) => {
  followed(call.tracer).add(call.module.path)
  const given = oneOf(call.args.at(-1))
  if (given.is === 'constant' && given.value === null) delete one.fallback
  else one.fallback = { ...bare, policy: policyIn(call, given) }
})
/** Something that can't be read may ask before controllers. */
export const noteUnread = says((one) => {
  one.isUnread = true
})
const filtering = says((one) => one.ofMapped.push(bare))

/** `options.Filters.Add<PermissionFilter>()` stands before all controllers. */
const addFilter: Native = (call) => {
  const { tracer, args, types, module } = call
  noteForgeryFilter(call)
  const one = oneOf(args[0])
  const type =
    types[0] ?? (one.is === 'object' ? one.type : one.is === 'outside' ? one.types?.[0] : undefined)
  const name = one.is === 'type' ? one.code.name : type?.type.is === 'named' ? type.type.name : ''
  const now = said.now(tracer)
  // `new AuthorizeFilter(policy)`
  if (/^AuthorizeFilter\b/.test(one.is === 'outside' ? one.path : '') || name === 'AuthorizeFilter') {
    followed(tracer).add(module.path)
    now.ofControllers.push({
      ...bare,
      policy: policyIn(call, one.is === 'outside' ? one.args?.[0] : undefined),
    })
  }
  const own = filterBy(tracer, module, name)
  if (own) now.filters.push({ ...own, isForAll: true, isOptional: !tracer.isCertain })
  noteWrapper(tracer, own)
  return undefined
}

export const signingIn: Record<string, Native> = {
  ...schemes.calls,
  'MvcOptions.Filters.Add': addFilter,
  // Everything is closed, unless it says otherwise.
  'any.AddAuthorization': ({ tracer, args, module, self }) => {
    if (args[0]) tracer.call(args[0], [outside('AuthorizationOptions')], module)
    return self
  },
  'any.AddJwt': (call) => {
    if (isTrue(call.named.get('enableGlobalAuthorize'))) said.now(call.tracer).fallback = bare
    return schemes.calls!['any.AddJwt']!(call)
  },
  'AuthorizationOptions.FallbackPolicy=': fallBack,
  ...each('any.SetFallbackPolicy any.AddFallbackPolicy', fallBack),
  'aspnet.Controllers.RequireAuthorization': filtering,
  'aspnet.Controllers.*': (call) => (describes(String(call.data)) ? call.self : noteUnread(call)),
}
