import type { Mark } from '../../code'
import { Contract, type Guard, type SignIn } from '../../program/contract'
import { isInReach } from '../../program/links/csharp'
import { type Call, type Knowledge, methodsOf, type Native, type Tracing } from '../../program/natives'
import { once } from '../../program/once'
import {
  allOf,
  type Module,
  membersOf,
  oneOf,
  outside,
  plainTextOf,
  type Typed,
  text,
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
import { each } from '../../types/basics'
import { Marks, methodOf } from '../marks'
import { waysOfScheme } from './anonymous'
import { madeOf } from './aspnet-marks'
import { OfProgram } from './aspnet-programs'

// How a program of ASP.NET knows who calls it: its schemes, each under a name, and the policies that choose among them.

/** `policy.AddAuthenticationSchemes("Keys").RequireRole("staff")` */
export interface Policy {
  schemes: string[]
  /** `policy.RequireAssertion(_ => true)` lets all pass. */
  isForAll?: true
}

/** What `[Authorize]` says beside that somebody has to have signed in. */
export interface Authorized {
  policy?: string | Policy | undefined
  schemes: readonly string[]
  /** Neither a policy nor a role is named. */
  isBare: boolean
}

interface Known {
  /** What each scheme accepts, by its name: any of them will do. */
  schemes: Map<string, readonly SignIn[]>
  /** Those that leave it to others: `options.ForwardDefaultSelector = context => …` */
  forwards: Map<string, string[]>
  /** What it uses where nothing else is said: `DefaultAuthenticateScheme` comes before `DefaultScheme`. */
  usual?: string
  asked?: string
  policies: Map<string, Policy>
  /** That of `[Authorize]` without any. */
  main?: Policy
  /** Ways that middleware knows, and not a scheme. */
  others: SignIn[]
  /** Those that the program names for people who call it: any of them will do. */
  described: SignIn[]
  /** Those of the program's own schemes, and whether these look nowhere else. */
  followed: Map<SignIn, boolean>
}
const known = new OfProgram(
  (): Known => ({
    schemes: new Map(),
    forwards: new Map(),
    policies: new Map(),
    others: [],
    described: [],
    followed: new Map(),
  }),
)

// ---- Schemes

export type Look = (call: Call) => void

const lastText = (args: readonly Value[]): string | undefined =>
  args.flatMap((one) => plainTextOf(one) ?? [])[0]

/** `AddJwtBearer()`, `AddJwtBearer("Partners", options => …)`; some make theirs the usual one. */
const adds =
  (name: string, signIn: SignIn, isUsual = false): Look =>
  ({ tracer, args }) => {
    const own = known.now(tracer)
    const called = lastText(args) ?? name
    own.schemes.set(called, [signIn])
    if (isUsual) own.usual = called
  }

const bearer = signInBy('bearerAuth')

const usualCookies = 'Cookies'
const ofAccounts = 'Identity.Application'
const eitherOfThem = 'Identity.Application or Bearer'
/** Whichever the program has. */
const anyCookie = '*'

/** `AddCookie("Shop", options => options.Cookie.Name = "shop")`; without one, its scheme names it. */
const addsCookie =
  (usual: string): Look =>
  ({ tracer, args, module }) => {
    const name = plainTextOf(args[0]) ?? usual
    const { schemes } = known.now(tracer)
    if (!schemes.has(name)) schemes.set(name, [signInWithCookie(`.AspNetCore.${name}`)])
    const change = args.find((one) => one.is === 'function')
    if (change) tracer.call(change, [outside(cookieOptions, { data: name })], module)
  }
const cookieOptions = 'CookieAuthenticationOptions'

const nameCookie: Native = ({ tracer, args, self }) => {
  const name = plainTextOf(args[0])
  const cookie = oneOf(self)
  const options = cookie.is === 'outside' ? oneOf(cookie.self) : unknown
  const scheme = options.is === 'outside' && typeof options.data === 'string' ? options.data : usualCookies
  if (name) known.now(tracer).schemes.set(scheme, [signInWithCookie(name)])
  return undefined
}

/** `AddPolicyScheme("Either", …, options => options.ForwardDefaultSelector = context => …)` */
const addsForwarding: Look = ({ tracer, args, module }) => {
  const to: string[] = []
  known.now(tracer).forwards.set(plainTextOf(args[0]) ?? '', to)
  const change = args.find((one) => one.is === 'function')
  if (change) tracer.call(change, [outside(forwarding, { data: to })], module)
}
const forwarding = 'PolicySchemeOptions'

const forward: Native = ({ tracer, args: [to = unknown], self, module }) => {
  const options = oneOf(self)
  const named = to.is === 'function' ? tracer.call(to, [outside('HttpContext')], module) : to
  if (options.is === 'outside' && Array.isArray(options.data))
    options.data.push(...allOf(named).flatMap((one) => plainTextOf(one) ?? []))
  return undefined
}

/** What a class of the program's own reads of a request to know who sends it. */
function readBy(tracer: Tracing, typed: Typed, method: RegExp): SignIn | undefined {
  const meaning = tracer.meanings.of(typed)
  if (meaning.is !== 'defined') return undefined
  const { code, module } = meaning
  const source = tracer.program.excerpt(module.path, code.line, code.lastLine)
  if (!/Authori[sz]ation|Authenticat/.test(source)) return undefined
  const runs = code.methods.find(({ name }) => method.test(name))
  const isUsual = /\bAuthorization"|\bHeader\w*\.Authorization\b/.test(source)
  const read =
    runs && !isUsual && namesRead(tracer, () => tracer.call(methodOf(runs, code, module), [], module))
  const said = (read && keyAmong(read)) || signInIn(source)
  // Whatever the scheme of that header is called, a token follows it.
  return said ?? (isUsual ? bearer : signInIn(helpersIn(tracer, module, source)))
}

interface Read {
  header: string[]
  query: string[]
  cookie: string[]
}

/** The names under which code looks for something in a request. */
function namesRead(tracer: Tracing, follow: () => void): Read {
  const { contract } = tracer
  const own = new Contract('GET')
  own.isAnswering = true
  tracer.contract = own
  tracer.limited(5000, follow)
  tracer.contract = contract
  return {
    header: [...own.header.members.keys()],
    query: [...own.query.members.keys()],
    cookie: [...own.cookie.members.keys()],
  }
}

const isKey = /key|token|secret|session|identity|^auth/i
const keyAmong = ({ header, query, cookie }: Read): SignIn | undefined => {
  // The only thing that it looks at is one, whatever its name.
  const isOnly = header.length + query.length + cookie.length === 1
  const [inHeader, inQuery, inCookie] = [header, query, cookie].map((names) =>
    names.find((one) => isOnly || isKey.test(one)),
  )
  if (inHeader) return signInWithHeader(inHeader)
  return inQuery ? signInWithQuery(inQuery) : inCookie ? signInWithCookie(inCookie) : undefined
}

/** `Request.GetKey()`, which the program adds to requests */
const helpersIn = (tracer: Tracing, module: Module, source: string): string =>
  Array.from(
    source.matchAll(/\.(Get\w+)\(/g),
    ([, name]) => tracer.names.methods.extensions(module, name!)[0],
  )
    .flatMap((one) =>
      one ? tracer.program.excerpt(one.scope.module.path, one.code.line, one.code.lastLine) : [],
    )
    .join('\n')

/** `AddScheme<KeyOptions, KeyHandler>("Key", …)`: a class of the program reads the credentials. */
const addsOwn: Look = ({ tracer, types, args }) => {
  const type = types.at(-1)
  if (!type) return
  const source = sourceOfType(tracer, type)
  if (source && takesGuests.test(source)) return
  const { schemes, followed } = known.now(tracer)
  const { ways, isWhole } = waysOfScheme(tracer, type)
  const said = ways.length > 0 ? undefined : readBy(tracer, type, /^HandleAuthenticateAsync$/)
  const found = said ? [said] : ways
  // One that looks at nothing but addresses lets people in without any.
  if (found.length === 0 && (!source || readsRequest.test(source))) return
  schemes.set(lastText(args) ?? '', found)
  for (const one of ways) followed.set(one, isWhole)
}

const sourceOfType = (tracer: Tracing, typed: Typed): string | undefined => {
  const meaning = tracer.meanings.of(typed)
  if (meaning.is !== 'defined') return undefined
  const { code, module } = meaning
  return tracer.program.excerpt(module.path, code.line, code.lastLine)
}

const readsRequest =
  /\b(?:Headers|Cookies|Query|Authorization|Session)\b|:\s*(?!AuthenticationHandler\b)\w*Handler</
/** `return Success(null, Kinds.Anonymous)`: policies then decide what a guest may do. */
const takesGuests = /\bSuccess\([^;]*\bAnonymous\b/

/** `UseMiddleware<TokenReader>()` tells how requests are authenticated where no scheme does. */
export const lookAtReader: Look = ({ tracer, types: [type] }) => {
  const { schemes, others } = known.now(tracer)
  const signIn = schemes.size === 0 && type ? readBy(tracer, type, /^Invoke(?:Async)?$/) : undefined
  if (signIn) others.push(signIn)
}

/** `AddSecurityDefinition("Key", new OpenApiSecurityScheme { In = ParameterLocation.Header, Name = "X-Key", … })` */
const describes: Look = ({ tracer, args }) => {
  const about = membersOf(args[1])
  const part = (name: string) => {
    const one = oneOf(about.get(name))
    return plainTextOf(one) ?? (one.is === 'outside' ? one.path.slice(one.path.lastIndexOf('.') + 1) : '')
  }
  const signIn = describedAs(part('Type'), part('In'), part('Name'), part('Scheme'))
  if (signIn) known.now(tracer).described.push(signIn)
}

function describedAs(type: string, place: string, name: string, scheme: string): SignIn | undefined {
  if (/^basic$/i.test(scheme)) return signInBy('basicAuth')
  if (type !== 'ApiKey' || /^authorization$/i.test(name)) return signInBy('bearerAuth')
  if (!name) return undefined
  if (place === 'Query') return signInWithQuery(name)
  return place === 'Cookie' ? signInWithCookie(name) : signInWithHeader(name)
}

const setsUsual =
  (place: 'usual' | 'asked'): Native =>
  ({ tracer, args }) => {
    const name = plainTextOf(args[0])
    if (name) known.now(tracer)[place] = name
    return undefined
  }

/** A program may have a method of the same name, which does more. */
export const looking = (names: string, look: Look): Record<string, Native> =>
  Object.fromEntries(
    names.split(' ').map((name): [string, Native] => [
      `any.${name}`,
      (call) => {
        const { tracer, module, self = unknown, args } = call
        look(call)
        // Another program of the same solution may have a method of that name for itself.
        const own = tracer.names.methods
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

// ---- Policies

const builder = 'AuthorizationPolicyBuilder'

const namesIn = (values: readonly (Value | undefined)[]): string[] =>
  values.flatMap(
    (one) =>
      plainTextOf(one)
        ?.split(/[,\s]+/)
        .filter(Boolean) ?? [],
  )

/** One that was built, or what builds it: `policy => policy.RequireRole("staff")`. */
export function policyIn({ tracer, module }: Call, value: Value | undefined): Policy | undefined {
  const one = oneOf(value)
  if (one.is === 'outside' && one.path === builder) return one.data as Policy
  if (one.is !== 'function') return undefined
  const made: Policy = { schemes: [] }
  tracer.call(one, [outside(builder, { data: made })], module)
  return made
}

const building =
  (change: (policy: Policy, call: Call) => void): Native =>
  (call) => {
    const self = oneOf(call.self)
    if (self.is === 'outside' && self.path === builder) change(self.data as Policy, call)
    return call.self
  }

const addSchemes = building(({ schemes }, { args }) => schemes.push(...namesIn(args)))

const addPolicy: Native = (call) => {
  const [name, policy] = [plainTextOf(call.args[0]), policyIn(call, call.args[1])]
  if (name !== undefined && policy) known.now(call.tracer).policies.set(name, policy)
  return call.self
}

const setMain: Native = (call) => {
  const policy = policyIn(call, call.args.at(-1))
  if (policy) known.now(call.tracer).main = policy
  return call.self
}

/** `[Authorize("Staff", AuthenticationSchemes = "Keys,Basic")]`, by what is said under each name */
const authorized = (first: Value | undefined, said: (name: string) => Value | undefined): Authorized => {
  const policy = plainTextOf(first ?? said('Policy'))
  const isBare = !first && !said('Policy') && !said('Roles')
  const named = said('AuthenticationSchemes')
  // Names that can't be read stand for none that is known.
  const schemes = named && plainTextOf(named) === undefined ? [''] : namesIn([named])
  return { policy, schemes, isBare }
}

const attribute = 'AuthorizeAttribute'

/** What all of these attributes say, also those of the program's own that build on it. */
export function authorizedBy(tracer: Tracing, module: Module, marks: readonly Mark[]): Authorized[] {
  const within = new Marks(tracer, module)
  return marks.flatMap((mark) => {
    if (mark.name === 'Authorize') {
      const [first] = mark.args.filter(({ name }) => !name)
      return authorized(first && tracer.evaluate(first.value, within.scope), (name) =>
        within.named(mark, name),
      )
    }
    const own = madeOf(tracer, within, module, mark, /^AuthorizeAttribute$/)
    if (!own) return []
    const members = membersOf(own.made)
    return authorized(own.above?.args?.[0], (name) => members.get(name))
  })
}

/** `RequireAuthorization("Staff")`, `RequireAuthorization(policy => …)`, `RequireAuthorization(new AuthorizeAttribute { … })` */
export function authorizedWith(call: Call): Authorized[] {
  const all = call.args.flatMap((arg): Authorized[] => {
    const one = oneOf(arg)
    if (one.is === 'outside' && one.path === attribute)
      return [authorized(one.args?.[0], (name) => (one.data as ReadonlyMap<string, Value>).get(name))]
    return [{ policy: plainTextOf(one) ?? policyIn(call, one), schemes: [], isBare: false }]
  })
  return all.length > 0 ? all : [bare]
}
export const bare: Authorized = { schemes: [], isBare: true }

// ---- Who may call a route

/** The first thing that programs around a file say. */
const first = <Found>(
  around: readonly Known[],
  find: (one: Known) => Found | undefined,
): Found | undefined => {
  for (const one of around) {
    const found = find(one)
    if (found !== undefined) return found
  }
  return undefined
}

const policyOf = (around: readonly Known[], { policy, isBare }: Authorized): Policy | undefined =>
  typeof policy === 'string'
    ? first(around, ({ policies }) => policies.get(policy))
    : (policy ?? (isBare ? first(around, ({ main }) => main) : undefined))

/** Whether such a policy lets all pass, though somebody names it. */
export function isForAll(tracer: Tracing, module: Module, all: readonly Authorized[]): boolean {
  const around = known.around(tracer, module)
  return all.length > 0 && all.every((one) => policyOf(around, one)?.isForAll)
}

function waysBy(around: readonly Known[], name: string, depth = 0): readonly (SignIn | undefined)[] {
  if (name === anyCookie)
    return [
      first(around, ({ schemes }) => [...schemes.values()].flat().find((one) => one.name === 'cookieAuth')),
    ]
  const others = depth < 3 ? first(around, ({ forwards }) => forwards.get(name)) : undefined
  if (others) return others.flatMap((one) => waysBy(around, one, depth + 1))
  return first(around, ({ schemes }) => schemes.get(name)) ?? [undefined]
}

function usualOf(around: readonly Known[]): string[] {
  const own = around.find(({ asked, usual, schemes }) => asked ?? usual ?? schemes.size > 0)
  const named = own?.asked ?? own?.usual
  if (named) return [named]
  return own?.schemes.size === 1 ? [...own.schemes.keys()] : []
}

/** A program that makes policies when they are asked for may choose their schemes then. */
const choosesSchemes = once(({ program }: Tracing): boolean =>
  program.building('csharp', 'IAuthorizationPolicyProvider').some(({ path }) => {
    const source = program.excerpt(path, 1, Number.POSITIVE_INFINITY)
    return /\bnew\s+AuthorizationPolicyBuilder\(\s*[^\s)]|\.AddAuthenticationSchemes\(/.test(source)
  }),
)

/** How people who call something show who they are: any of several ways will do. */
export function waysOf(
  tracer: Tracing,
  module: Module,
  all: readonly Authorized[],
): Pick<Guard, 'by' | 'or'> {
  const around = known.around(tracer, module)
  // Other programs tell nothing of one whose beginning couldn't be followed.
  if (around.length > 1 && known.near(tracer, module).length === 0) return {}
  const isMade = (one: Authorized) => typeof one.policy === 'string' && !policyOf(around, one)
  if (all.some(isMade) && choosesSchemes(tracer)) return {}
  const said = all.flatMap((one) => [...one.schemes, ...(policyOf(around, one)?.schemes ?? [])])
  const usualWays = (one: readonly Known[]) => usualOf(one).flatMap((name) => waysBy(one, name))
  // A website and an API may both answer with the same controllers.
  const shared = known.sharing(tracer, module).flatMap((one) => usualWays([one]))
  const found =
    said.length > 0
      ? said.flatMap((name) => waysBy(around, name))
      : shared.length > 1
        ? shared
        : usualWays(around)
  const ways = [...new Set(found)].flatMap((one) => one ?? [])
  const isTold = found.length > 0 && !found.includes(undefined)
  const areFollowed = (isWhole: boolean) =>
    ways.length > 0 && ways.every((way) => around.some(({ followed }) => followed.get(way) === isWhole))
  // Where no scheme does it, middleware that reads credentials tells how.
  const [by, ...or] = isTold || said.some(Boolean) ? ways : (first(around, readIn) ?? [])
  // Where an API takes a key, its description may name places for it that the code doesn't.
  const [described, ...more] =
    first(around, (one) => (one.described.length > 0 ? one.described : undefined)) ?? []
  const isOpen = said.length === 0 ? !areFollowed(true) : areFollowed(false)
  // Of a scheme that a package brings, the description is all that tells.
  const isDescribed = !by || (isOpen && by.name !== 'cookieAuth')
  // `AddJwtBearer()` takes tokens, whatever else the description names.
  const areOwn = ways.every((way) => around.some(({ followed }) => followed.has(way)))
  if (described && isDescribed) return { by: described, or: areOwn ? more : [...more, ...ways] }
  return by ? { by, or } : {}
}

/** What the middleware of a program reads. */
const readIn = ({ others }: Known): readonly SignIn[] | undefined => {
  const read = strongest(others)
  return read && [read]
}

// ---- What a program calls

const names: Record<string, string> = {
  'JwtBearerDefaults.AuthenticationScheme': 'Bearer',
  'IdentityServerAuthenticationDefaults.AuthenticationScheme': 'Bearer',
  'BearerTokenDefaults.AuthenticationScheme': 'BearerToken',
  'CookieAuthenticationDefaults.AuthenticationScheme': usualCookies,
  'OpenIdConnectDefaults.AuthenticationScheme': 'OpenIdConnect',
  'NegotiateDefaults.AuthenticationScheme': 'Negotiate',
  'CertificateAuthenticationDefaults.AuthenticationScheme': 'Certificate',
  'OpenIddictServerAspNetCoreDefaults.AuthenticationScheme': 'OpenIddict.Server.AspNetCore',
  'OpenIddictValidationAspNetCoreDefaults.AuthenticationScheme': 'OpenIddict.Validation.AspNetCore',
  'IdentityConstants.ApplicationScheme': ofAccounts,
  'IdentityConstants.BearerScheme': 'Identity.Bearer',
  'IdentityServerConstants.DefaultCookieAuthenticationScheme': 'idsrv',
  'IdentityServerConstants.LocalApi.AuthenticationScheme': 'IdentityServerAccessToken',
}

export const schemes: Knowledge = {
  members: Object.fromEntries(Object.entries(names).map(([path, name]) => [path, () => text(name)])),
  calls: {
    ...looking(
      'AddJwtBearer AddAbpJwtBearer AddMicrosoftIdentityWebApi AddIdentityServerAuthentication AddOAuth2Introspection',
      adds('Bearer', bearer),
    ),
    ...looking('AddAuthenticationJwtBearer AddMicrosoftIdentityWebApiAuthentication AddJwt', (call) =>
      adds('Bearer', bearer, true)({ ...call, args: [] }),
    ),
    ...looking('AddBearerToken', adds('BearerToken', bearer)),
    ...looking('AddOpenIddict', ({ tracer }) => {
      for (const part of ['Server', 'Validation'])
        known.now(tracer).schemes.set(`OpenIddict.${part}.AspNetCore`, [bearer])
    }),
    ...looking('AddLocalApi', adds('IdentityServerAccessToken', bearer)),
    ...looking('AddIdentityServerJwt', ({ tracer }) => {
      const own = known.now(tracer)
      own.schemes.set('IdentityServerJwt', [bearer])
      own.asked = 'IdentityServerJwt'
    }),
    ...looking('AddBasic AddBasicAuthentication', adds('Basic', signInBy('basicAuth'))),
    ...looking('AddScheme', addsOwn),
    ...looking('AddPolicyScheme', addsForwarding),
    ...looking('AddCookie', addsCookie(usualCookies)),
    ...looking('AddIdentityCookies ConfigureApplicationCookie', addsCookie(ofAccounts)),
    // Whoever comes back from there gets a cookie.
    ...looking(
      'AddOpenIdConnect AddAbpOpenIdConnect AddMicrosoftIdentityWebApp AddMicrosoftIdentityWebAppAuthentication',
      ({ tracer, args }) => {
        const { schemes, forwards } = known.now(tracer)
        const hasCookie = [...schemes.values()].flat().some(({ name }) => name === 'cookieAuth')
        if (!hasCookie) schemes.set(usualCookies, [signInWithCookie(`.AspNetCore.${usualCookies}`)])
        forwards.set(lastText(args) ?? 'OpenIdConnect', [anyCookie])
      },
    ),
    ...looking('AddIdentity AddDefaultIdentity', (call) => {
      addsCookie(ofAccounts)({ ...call, args: [] })
      known.now(call.tracer).asked = ofAccounts
    }),
    ...looking('AddIdentityApiEndpoints', (call) => {
      addsCookie(ofAccounts)({ ...call, args: [] })
      const own = known.now(call.tracer)
      own.schemes.set('Identity.Bearer', [bearer])
      own.forwards.set('Identity.BearerAndApplication', ['Identity.Bearer', ofAccounts])
      own.asked = 'Identity.BearerAndApplication'
    }),
    // Whoever sends a token is known by that, others by their cookie.
    ...looking('ForwardIdentityAuthenticationForBearer', ({ tracer }) => {
      const own = known.now(tracer)
      own.schemes.set('Bearer', [bearer])
      own.schemes.set(ofAccounts, [signInWithCookie(`.AspNetCore.${ofAccounts}`)])
      own.forwards.set(eitherOfThem, ['Bearer', ofAccounts])
      own.asked = eitherOfThem
    }),
    ...looking('AddIdentityServer', ({ tracer }) => {
      const own = known.now(tracer)
      own.schemes.set('idsrv', [signInWithCookie('idsrv')])
      own.usual = 'idsrv'
    }),
    ...looking('AddSecurityDefinition', describes),
    ...looking('AddAuthentication', ({ tracer, args: [scheme], module }) => {
      if (scheme?.is === 'function') tracer.call(scheme, [outside('AuthenticationOptions')], module)
      const name = plainTextOf(scheme)
      if (name) known.now(tracer).usual = name
    }),
    'AuthenticationOptions.DefaultScheme=': setsUsual('usual'),
    'AuthenticationOptions.DefaultAuthenticateScheme=': setsUsual('asked'),
    [`${cookieOptions}.Cookie.Name=`]: nameCookie,
    ...methodsOf([forwarding], each('ForwardDefaultSelector= ForwardDefault= ForwardAuthenticate=', forward)),
    [builder]: ({ args }) => outside(builder, { data: { schemes: namesIn(args) } }),
    [`${builder}.AddAuthenticationSchemes`]: addSchemes,
    [`${builder}.AuthenticationSchemes.Add`]: addSchemes,
    [`${builder}.RequireAssertion`]: building((policy, { tracer, args: [test = unknown], module }) => {
      const one = oneOf(test.is === 'function' ? tracer.call(test, [unknown], module) : undefined)
      if (one.is === 'constant' && one.value === true) policy.isForAll = true
    }),
    [`${builder}.*`]: ({ self }) => self,
    [attribute]: ({ args, named }) => outside(attribute, { args, data: named }),
    'AuthorizationOptions.AddPolicy': addPolicy,
    'AuthorizationOptions.DefaultPolicy=': setMain,
    'any.AddAuthorizationBuilder': () => outside('AuthorizationBuilder'),
    'AuthorizationBuilder.AddPolicy': addPolicy,
    ...each('AuthorizationBuilder.SetDefaultPolicy AuthorizationBuilder.AddDefaultPolicy', setMain),
  },
}
