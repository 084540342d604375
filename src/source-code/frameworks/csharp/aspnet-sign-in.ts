import type { Mark } from '../../code'
import type { Guard, SignIn } from '../../program/contract'
import { isInReach } from '../../program/links/csharp'
import { type Call, methodsOf, type Native, type Property, type Tracing } from '../../program/natives'
import { once } from '../../program/once'
import {
  isTrue,
  type Located,
  type Module,
  membersOf,
  oneOf,
  outside,
  plainTextOf,
  unknown,
  type Value,
} from '../../program/values'
import {
  signInBy,
  signInIn,
  signInWithCookie,
  signInWithHeader,
  signInWithQuery,
  strongest,
} from '../../sign-in/sign-ins'
import { isTestFile } from '../../test-files'
import { namedArgument } from '../../types/basics'
import type { Reading } from '../routes'
import { handlerGuard, noteAnswering } from './anonymous'
import { noteForgeryFilter } from './aspnet-antiforgery'
import { describes, filterSource, refuses, typeOf } from './aspnet-marks'
import { isLenient, middlewareGuards, noteMiddleware } from './aspnet-middleware'
import { OfProgram } from './aspnet-programs'
import { settleInputs } from './aspnet-requests'

// Who has to sign in to a program of ASP.NET, and how it knows them.

interface Said {
  /** The schemes that a program adds. */
  ways: SignIn[]
  /** The same by their names. */
  schemes: Map<string, SignIn>
  /** Those that it names for people who call it: any of them will do. */
  described: SignIn[]
  /** That of its pages, which others may stand beside. */
  cookie?: SignIn
  /** Whether `[Authorize]` means the cookie, where the program names its usual scheme. */
  isByCookie?: boolean
  /** All that it answers asks for a sign-in, unless it says otherwise. */
  isClosed?: true
  /** Its controllers do. */
  isFiltered?: true
  /** `app.MapControllers().RequireSso()`: a package that isn't here may ask before them. */
  isUnread?: true
}
const said = new OfProgram((): Said => ({ ways: [], schemes: new Map(), described: [] }))

const remember = (tracer: Tracing, signIn: SignIn | undefined): void => {
  if (signIn) said.now(tracer).ways.push(signIn)
}

type Look = (call: Call) => void

const by =
  (signIn: SignIn): Look =>
  ({ tracer }) =>
    remember(tracer, signIn)

/** `AddScheme<KeyOptions, KeyHandler>("Key", …)`: a class of the program reads the credentials. */
const byClass: Look = ({ tracer, types, args }) => {
  const type = types.at(-1)
  const meaning = type && tracer.meanings.of(type)
  if (meaning?.is !== 'defined') return
  const { line, lastLine } = meaning.code
  const source = tracer.program.excerpt(meaning.module.path, line, lastLine)
  if (!/Authori[sz]ation|Authenticat/.test(source)) return
  const signIn = signInIn(source) ?? signInIn(helpersIn(tracer, meaning.module, source))
  remember(tracer, signIn)
  const name = plainTextOf(args[0])
  if (name && signIn) said.now(tracer).schemes.set(name, signIn)
}

/** `Request.GetKey()`, which the program adds to requests */
const helpersIn = (tracer: Tracing, module: Module, source: string): string =>
  Array.from(source.matchAll(/\.(Get\w+)\(/g), ([, name]) => tracer.names.extensions(module, name!)[0])
    .flatMap((one) =>
      one ? tracer.program.excerpt(one.scope.module.path, one.code.line, one.code.lastLine) : [],
    )
    .join('\n')

/** `[Authorize(AuthenticationSchemes = "Keys,Basic")]`: any of them will do. */
function waysNamed(
  tracer: Tracing,
  module: Module,
  around: readonly Said[],
  marks: readonly Mark[],
): SignIn[] {
  const names = marks.flatMap(({ name, args }) => {
    const schemes = name === 'Authorize' ? namedArgument(args, 'AuthenticationSchemes') : undefined
    return schemes ? (plainTextOf(tracer.evaluate(schemes, module.scope))?.split(/[,\s]+/) ?? ['']) : []
  })
  const found = names.map((name) => around.find(({ schemes }) => schemes.has(name))?.schemes.get(name))
  return found.every((one) => one !== undefined) ? [...new Set(found)] : []
}

/** `UseMiddleware<TokenReader>()` tells how requests are authenticated where no scheme does. */
export const lookAtMiddleware: Look = (call) => {
  noteMiddleware(call)
  if (said.now(call.tracer).ways.length === 0) byClass(call)
}

/** `AddCookie("Shop", options => options.Cookie.Name = "shop")`; without one, its scheme names it. */
const byCookie =
  (usual: string): Look =>
  ({ tracer, args, module }) => {
    const own = said.now(tracer)
    own.cookie = signInWithCookie(`.AspNetCore.${plainTextOf(args[0]) ?? usual}`)
    const change = args.find((one) => one.is === 'function')
    if (change) tracer.call(change, [outside('CookieAuthenticationOptions')], module)
  }

/** `AddAuthentication(JwtBearerDefaults.AuthenticationScheme)`, `options.DefaultScheme = "Cookies"` */
const noteUsual = (tracer: Tracing, scheme: Value | undefined): void => {
  const one = oneOf(scheme)
  const name = plainTextOf(one) ?? (one.is === 'outside' ? one.path : '')
  if (name) said.now(tracer).isByCookie = /cookie|identity|openid/i.test(name)
}

/** `AddSecurityDefinition("Key", new OpenApiSecurityScheme { In = ParameterLocation.Header, Name = "X-Key", … })` */
const byDescription: Look = ({ tracer, args }) => {
  const about = membersOf(args[1])
  const part = (name: string) => {
    const one = oneOf(about.get(name))
    return plainTextOf(one) ?? (one.is === 'outside' ? one.path.slice(one.path.lastIndexOf('.') + 1) : '')
  }
  const signIn = describedAs(part('Type'), part('In'), part('Name'), part('Scheme'))
  if (!signIn) return
  remember(tracer, signIn)
  said.now(tracer).described.push(signIn)
}

function describedAs(type: string, place: string, name: string, scheme: string): SignIn | undefined {
  if (/^basic$/i.test(scheme)) return signInBy('basicAuth')
  if (type !== 'ApiKey' || /^authorization$/i.test(name)) return signInBy('bearerAuth')
  if (!name) return undefined
  if (place === 'Query') return signInWithQuery(name)
  return place === 'Cookie' ? signInWithCookie(name) : signInWithHeader(name)
}

/** A program may have a method of the same name, which does more. */
const each = (names: string, look: Look): Record<string, Native> =>
  Object.fromEntries(
    names.split(' ').map((name): [string, Native] => [
      `any.${name}`,
      (call) => {
        const { tracer, module, self = unknown, args } = call
        look(call)
        // Another program of the same solution may have a method of that name for itself.
        const own = tracer.names
          .extensions(module, name)
          .find(
            ({ code: { parameters }, scope }) =>
              isInReach(tracer.program, module.path, scope.module.path) &&
              parameters.filter(({ value, rest }) => !value && !rest).length <= args.length + 1,
          )
        return own ? tracer.invoke(own, { ...call, self: undefined, args: [self, ...args] }) : self
      },
    ]),
  )

/** What stands above a handler or is said of its route. */
export interface Asked {
  isAsked: boolean
  isOpen: boolean
  /** Whether the filters of controllers stand before it, too. */
  isFiltered?: boolean
  marks?: readonly Mark[]
}

/** What all that stands before a handler does with an anonymous request. */
export function noteSignIn(
  reading: Reading,
  { isAsked, isOpen, isFiltered = true, marks = [] }: Asked,
): void {
  const { contract, tracer, route } = reading
  contract.isOpen = isOpen
  const around = said.around(tracer, route.module)
  const isClosed = around.some((one) => one.isClosed || (isFiltered && one.isFiltered))
  const isUnread = isFiltered && around.some((one) => one.isUnread)
  const how = (): Pick<Guard, 'by' | 'or'> => {
    const [by, ...or] = waysNamed(tracer, route.module, around, marks)
    return by ? { by, or } : waysFor(around, wayFor(tracer, route.module, around, marks))
  }
  const rule = (): Guard => {
    if (isOpen) return { does: 'passes' }
    if (!isAsked && !isClosed) return { does: isUnread ? 'unknown' : 'passes' }
    return isLenient(reading) ? { does: 'unknown' } : { does: 'asks', ...how() }
  }
  const own = rule()
  const before = middlewareGuards(reading, isOpen, own.does === 'asks').map((guard): Guard => {
    return { ...guard, ...(guard.does === 'asks' && !guard.by && how()) }
  })
  contract.guards.push(...before, own)
  if (isOpen) contract.guards.push(...filterGuards(tracer, route.module, marks))
}

/** Where an API takes a key, its description may name several places for it. */
function waysFor(around: readonly Said[], by: SignIn | undefined): Pick<Guard, 'by' | 'or'> {
  const [first, ...or] = around.find(({ described }) => described.length > 0)?.described ?? []
  if (first && by && by.name !== 'cookieAuth') return { by: first, or }
  return by ? { by } : {}
}

/** `[Authorize(AuthenticationSchemes = "Cookies")]` says more than what the rest of the program accepts. */
function wayFor(
  tracer: Tracing,
  module: Module,
  around: readonly Said[],
  marks: readonly Mark[],
): SignIn | undefined {
  const schemes = marks.flatMap((mark) => schemeIn(tracer, module, mark))
  const own = around.find((one) => one.cookie || one.ways.length > 0)
  const other = strongest(own?.ways ?? [])
  if (schemes.length > 0 && schemes.every((one) => /cookie/i.test(one))) return own?.cookie
  if (schemes.some((one) => /jwt|bearer/i.test(one))) return other ?? signInBy('bearerAuth')
  if (schemes.length > 0) return other
  const isByCookie = around.find((one) => one.isByCookie !== undefined)?.isByCookie
  if (own?.cookie && (isByCookie || !other)) return own.cookie
  return other ?? writtenSignIn(tracer)
}

/** Also what an attribute of the program's own says of itself: `AuthenticationSchemes = Schemes.Api;` */
function schemeIn(tracer: Tracing, module: Module, { name, args }: Mark): string[] {
  const said = name === 'Authorize' ? namedArgument(args, 'AuthenticationSchemes') : undefined
  if (said) return [JSON.stringify(said)]
  const type = typeOf(tracer, module, name)
  if (type?.is !== 'type') return []
  const source = tracer.program.excerpt(type.module.path, type.code.line, type.code.lastLine)
  const own = /\bAuthenticationSchemes\s*=\s*([^;]+);/.exec(source)?.slice(1)
  const above = type.code.bases.flatMap((one) =>
    one.is === 'named' && one.name !== type.code.name ? one.name.replace(/Attribute$/, '') : [],
  )
  return own ?? above.flatMap((one) => schemeIn(tracer, type.module, { name: one, args: [], line: 0 }))
}

/** `[AllowAnonymous, TypeFilter(typeof(NeedsKey))]`: filters that don't look for the former ask all the same. */
const filterGuards = (tracer: Tracing, module: Module, marks: readonly Mark[]): Guard[] =>
  marks
    .map((one) => filterSource(tracer, module, one))
    .filter((one) => /\bOnActionExecuting/.test(one) && /Unauthorized|\b401\b/.test(one))
    .filter((one) => !/AllowAnonymous/.test(one))
    .map((source) => {
      const by = signInIn(source)
      return { does: 'asks', ...(by && { by }) }
    })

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
    : looks || (isRefusing && looksAtRequest.test(source))
  if (!isUnclear || contract.guards.some(({ does }) => does === 'asks')) {
    contract.guards.push({ does: isUnclear ? 'unknown' : 'answers' })
    return
  }
  const signIn = wayFor(tracer, route.module, said.around(tracer, route.module), [])
  const guard = handlerGuard(reading, handler, signIn)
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

/** The way to sign in that stands in code of which no call was found. */
const writtenSignIn = once(({ program }: Tracing): SignIn | undefined => {
  const ways = program.paths.flatMap((path): SignIn[] => {
    if (!path.endsWith('.cs') || isTestFile(path)) return []
    const source = program.excerpt(path, 1, Number.POSITIVE_INFINITY)
    const isHandler = /:\s*AuthenticationHandler</.test(source)
    const way = /\.AddJwtBearer\(/.test(source) ? signInBy('bearerAuth') : isHandler && signInIn(source)
    return way ? [way] : []
  })
  return strongest(ways)
})

const says =
  (change: (said: Said) => void): Native =>
  ({ tracer, self }) => {
    change(said.now(tracer))
    return self
  }
const closing = says((one) => {
  one.isClosed = true
})
const filtering = says((one) => {
  one.isFiltered = true
})

/** `options.Filters.Add<PermissionFilter>()` stands before all controllers. */
const addFilter: Native = (call) => {
  const { tracer, args, types, module } = call
  noteForgeryFilter(call)
  const one = oneOf(args[0])
  const type = one.is === 'object' ? one.type?.type : types[0]?.type
  // `new AuthorizeFilter(policy)`
  const isUsual = one.is === 'outside' && /^AuthorizeFilter\b/.test(one.path)
  const name = one.is === 'type' ? one.code.name : type?.is === 'named' ? type.name : ''
  const asks =
    /auth|permission|log_?in|token/i.test(name) && refuses(tracer, module, { name, args: [], line: 0 })
  if (isUsual || asks) said.now(tracer).isFiltered = true
  return undefined
}

export const signingIn: Record<string, Native> = {
  'MvcOptions.Filters.Add': addFilter,
  ...each('AddJwt', ({ tracer, named }) => {
    remember(tracer, signInBy('bearerAuth'))
    if (isTrue(named.get('enableGlobalAuthorize'))) said.now(tracer).isClosed = true
  }),
  ...each(
    'AddJwtBearer AddOpenIddict AddBearerToken AddAuthenticationJwtBearer AddMicrosoftIdentityWebApi AddMicrosoftIdentityWebApiAuthentication AddOAuth2Introspection AddIdentityServerAuthentication AddLocalApi AddIdentityServerJwt AddIdentityApiEndpoints',
    by(signInBy('bearerAuth')),
  ),
  ...each('AddBasic AddBasicAuthentication', by(signInBy('basicAuth'))),
  ...each('AddScheme', byClass),
  ...each('AddSecurityDefinition', byDescription),
  ...each('AddCookie', byCookie('Cookies')),
  ...each('AddOpenIdConnect AddMicrosoftIdentityWebApp', ({ tracer }) => {
    said.now(tracer).cookie ??= signInWithCookie('.AspNetCore.Cookies')
  }),
  ...each('AddIdentity AddDefaultIdentity', (call) => {
    byCookie('Identity.Application')({ ...call, args: [] })
    said.now(call.tracer).isByCookie ??= true
  }),
  ...each('AddIdentityServer', ({ tracer }) => {
    const own = said.now(tracer)
    own.cookie ??= signInWithCookie('idsrv')
    own.isByCookie ??= true
  }),
  ...each('AddIdentityCookies ConfigureApplicationCookie', byCookie('Identity.Application')),
  ...each('AddAuthentication', ({ tracer, args: [scheme], module }) => {
    if (scheme?.is === 'function') tracer.call(scheme, [outside('AuthenticationOptions')], module)
    else noteUsual(tracer, scheme)
  }),
  ...Object.fromEntries(
    ['DefaultScheme', 'DefaultAuthenticateScheme'].map((name): [string, Native] => [
      `AuthenticationOptions.${name}=`,
      ({ tracer, args }) => {
        noteUsual(tracer, args[0])
        return undefined
      },
    ]),
  ),
  'CookieAuthenticationOptions.Cookie.Name=': ({ tracer, args }) => {
    const name = plainTextOf(args[0])
    if (name) said.now(tracer).cookie = signInWithCookie(name)
    return undefined
  },
  // A fallback policy asks for a sign-in on all endpoints that don't say otherwise.
  'any.AddAuthorization': ({ tracer, args, module, self }) => {
    if (args[0]) tracer.call(args[0], [outside('AuthorizationOptions')], module)
    return self
  },
  'AuthorizationOptions.FallbackPolicy=': closing,
  'any.SetFallbackPolicy': closing,
  'aspnet.Controllers.RequireAuthorization': filtering,
  'aspnet.Controllers.*': (call) =>
    describes(String(call.data))
      ? call.self
      : says((one) => {
          one.isUnread = true
        })(call),
}
