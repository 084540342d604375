import type { Mark } from '../../code'
import type { SignIn } from '../../program/contract'
import type { Call, Native, Tracing } from '../../program/natives'
import { Noted, once } from '../../program/once'
import { type Module, membersOf, oneOf, outside, plainTextOf, unknown } from '../../program/values'
import { signInBy, signInIn, signInWithCookie, signInWithHeader, strongest } from '../../sign-in/sign-ins'
import { isTestFile } from '../../test-files'
import { namedArgument } from '../../types/basics'
import type { Reading } from '../routes'
import { describes, filterSource, refuses } from './aspnet-marks'
import { isClosedBefore, isLenient, noteMiddleware, signInOfMiddleware } from './aspnet-middleware'

// Who has to sign in to a program of ASP.NET, and how it knows them.

const said = new Noted<SignIn>()

const remember = (tracer: Tracing, signIn: SignIn | undefined): void =>
  said.set(tracer, strongest([said.in(tracer), signIn].filter((one) => one !== undefined)))

/** That of the pages, where a program has other ways as well. */
const cookie = new Noted<SignIn>()

type Look = (call: Call) => void

const by =
  (signIn: SignIn): Look =>
  ({ tracer }) =>
    remember(tracer, signIn)

/** `AddScheme<KeyOptions, KeyHandler>("Key", …)`: a class of the program reads the credentials. */
const byClass: Look = ({ tracer, types }) => {
  const type = types.at(-1)
  const meaning = type && tracer.meanings.of(type)
  if (meaning?.is !== 'defined') return
  const { line, lastLine } = meaning.code
  const source = tracer.program.excerpt(meaning.module.path, line, lastLine)
  if (/Authori[sz]ation|Authenticat/.test(source)) remember(tracer, signInIn(source))
}

/** `UseMiddleware<TokenReader>()` tells how requests are authenticated where no scheme does. */
export const lookAtMiddleware: Look = (call) => {
  noteMiddleware(call)
  if (!said.in(call.tracer)) byClass(call)
}

/** `AddCookie("Shop", options => options.Cookie.Name = "shop")`; without one, its scheme names it. */
const byCookie =
  (usual: string): Look =>
  ({ tracer, args, module }) => {
    const signIn = signInWithCookie(`.AspNetCore.${plainTextOf(args[0]) ?? usual}`)
    cookie.set(tracer, signIn)
    remember(tracer, signIn)
    const change = args.find((one) => one.is === 'function')
    if (change) tracer.call(change, [outside('CookieAuthenticationOptions')], module)
  }

/** `AddSecurityDefinition("Key", new OpenApiSecurityScheme { In = ParameterLocation.Header, Name = "X-Key", … })` */
const byDescription: Look = ({ tracer, args }) => {
  const about = membersOf(args[1])
  const said = (name: string) => {
    const one = oneOf(about.get(name))
    return plainTextOf(one) ?? (one.is === 'outside' ? one.path.slice(one.path.lastIndexOf('.') + 1) : '')
  }
  const [type, place, name] = [said('Type'), said('In'), said('Name')]
  if (/^basic$/i.test(said('Scheme'))) remember(tracer, signInBy('basicAuth'))
  else if (type !== 'ApiKey' || /^authorization$/i.test(name)) remember(tracer, signInBy('bearerAuth'))
  else if (name) remember(tracer, place === 'Cookie' ? signInWithCookie(name) : signInWithHeader(name))
}

/** A program may have a method of the same name, which does more. */
const each = (names: string, look: Look): Record<string, Native> =>
  Object.fromEntries(
    names.split(' ').map((name): [string, Native] => [
      `any.${name}`,
      (call) => {
        const { tracer, module, self = unknown, args } = call
        look(call)
        const own = tracer.names.extensions(module, name)[0]
        return own ? tracer.invoke(own, { ...call, self: undefined, args: [self, ...args] }) : self
      },
    ]),
  )

/** `[Authorize]` and its like, on a method, its class or the route. */
/** @param isFiltered whether the filters of controllers stand before it, too */
export function noteSignIn(reading: Reading, isAsked: boolean, isOpen = false, isFiltered = true): void {
  const { contract, tracer } = reading
  const areAllAsked = closed.in(tracer) || (isFiltered && filtered.in(tracer))
  const isClosed = isClosedBefore(reading, isOpen)
  contract.isOpen = isOpen && !isClosed
  if (!isClosed && (isOpen || !(isAsked || areAllAsked))) {
    if (!isOpen && isFiltered && unread.in(tracer)) contract.gaps.add('auth-unknown')
    contract.isUnmarked = !contract.isWatched
    return
  }
  if (isLenient(tracer)) {
    contract.gaps.add('auth-unknown')
    return
  }
  const how = said.in(tracer) ?? writtenSignIn(tracer) ?? signInOfMiddleware(tracer)
  if (how) contract.signedInBy(how)
  else contract.gaps.add('auth-unknown')
}

/** `[AllowAnonymous, TypeFilter(typeof(NeedsKey))]`: filters that don't look for the former ask all the same. */
export function noteFilters({ contract, tracer }: Reading, module: Module, marks: readonly Mark[]): void {
  const sources = marks
    .map((one) => filterSource(tracer, module, one))
    .filter((one) => /\bOnActionExecuting/.test(one) && /Unauthorized|\b401\b/.test(one))
    .filter((one) => !/AllowAnonymous/.test(one))
  if (sources.length === 0) return
  const how = strongest(sources.flatMap((one) => signInIn(one) ?? []))
  contract.isOpen = false
  contract.isUnmarked = false
  if (how) contract.signedInBy(how)
  else contract.gaps.add('auth-unknown')
}

/** `[Authorize(AuthenticationSchemes = "Cookies")]` says more than what the rest of the program accepts. */
export function noteScheme({ contract, tracer }: Reading, marks: readonly Mark[]): void {
  const schemes = marks.flatMap(({ name, args }) =>
    name === 'Authorize' ? (namedArgument(args, 'AuthenticationSchemes') ?? []) : [],
  )
  const isByCookie = schemes.length > 0 && schemes.every((one) => /cookie/i.test(JSON.stringify(one)))
  if (!isByCookie || contract.security.size === 0) return
  contract.security.clear()
  const how = cookie.in(tracer)
  if (how) contract.signedInBy(how)
  else contract.gaps.add('auth-unknown')
}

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

const closed = new Noted<true>()
/** Controllers alone are. */
const filtered = new Noted<true>()
/** `app.MapControllers().RequireSso()`: a package that isn't here may ask before them. */
const unread = new Noted<true>()
const closing =
  (what: Noted<true>): Native =>
  ({ tracer, self }) => {
    what.set(tracer, true)
    return self
  }

/** `options.Filters.Add<PermissionFilter>()` stands before all controllers. */
const addFilter: Native = ({ tracer, args, types, module }) => {
  const one = oneOf(args[0])
  const type = one.is === 'object' ? one.type?.type : types[0]?.type
  // `new AuthorizeFilter(policy)`
  const isUsual = one.is === 'outside' && /^AuthorizeFilter\b/.test(one.path)
  const name = one.is === 'type' ? one.code.name : type?.is === 'named' ? type.name : ''
  const asks =
    /auth|permission|log_?in|token/i.test(name) && refuses(tracer, module, { name, args: [], line: 0 })
  if (isUsual || asks) filtered.set(tracer, true)
  return undefined
}

export const signingIn: Record<string, Native> = {
  'MvcOptions.Filters.Add': addFilter,
  ...each('AddJwt', ({ tracer, named }) => {
    remember(tracer, signInBy('bearerAuth'))
    const all = oneOf(named.get('enableGlobalAuthorize'))
    if (all.is === 'constant' && all.value === true) closed.set(tracer, true)
  }),
  ...each(
    'AddJwtBearer AddBearerToken AddAuthenticationJwtBearer AddMicrosoftIdentityWebApi AddMicrosoftIdentityWebApiAuthentication AddOAuth2Introspection AddIdentityServerAuthentication AddIdentityServerJwt AddIdentityApiEndpoints',
    by(signInBy('bearerAuth')),
  ),
  ...each('AddBasic AddBasicAuthentication', by(signInBy('basicAuth'))),
  ...each('AddScheme', byClass),
  ...each('AddSecurityDefinition', byDescription),
  ...each('AddCookie AddOpenIdConnect AddMicrosoftIdentityWebApp', byCookie('Cookies')),
  ...each(
    'AddIdentity AddDefaultIdentity AddIdentityCookies ConfigureApplicationCookie',
    byCookie('Identity.Application'),
  ),
  'CookieAuthenticationOptions.Cookie.Name=': ({ tracer, args }) => {
    const name = plainTextOf(args[0])
    if (name) cookie.set(tracer, signInWithCookie(name))
    if (name && said.in(tracer)?.name === 'cookieAuth') said.set(tracer, signInWithCookie(name))
    return undefined
  },
  // A fallback policy asks for a sign-in on all endpoints that don't say otherwise.
  'any.AddAuthorization': ({ tracer, args, module, self }) => {
    if (args[0]) tracer.call(args[0], [outside('AuthorizationOptions')], module)
    return self
  },
  'AuthorizationOptions.FallbackPolicy=': closing(closed),
  'any.SetFallbackPolicy': closing(closed),
  'aspnet.Controllers.RequireAuthorization': closing(filtered),
  'aspnet.Controllers.*': (call) => (describes(String(call.data)) ? call.self : closing(unread)(call)),
}
