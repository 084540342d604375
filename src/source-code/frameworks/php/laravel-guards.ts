import type { FunctionCode } from '../../code'
import type { Contract, Guard, SignIn } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import {
  type Located,
  membersOf,
  oneOf,
  outside,
  plainTextOf,
  text,
  texts,
  type Value,
} from '../../program/values'
import { saidInExamples } from '../../settings-files'
import { End } from '../../sign-in/anonymous/ends'
import { judgeHandler, judgeMiddleware } from '../../sign-in/anonymous/judge'
import { missing, objectOf, unknown } from '../../sign-in/anonymous/things'
import { type Chain, handlers, waysThrough } from '../../sign-in/anonymous/ways'
import { signInBy, signInWithCookie, signInWithHeader, signInWithQuery } from '../../sign-in/sign-ins'
import { each } from '../../types/basics'
import { allMethods, classOf, methodOf } from '../marks'
import type { Reading, Route } from '../routes'
import { formRequest, type Known, laravelLanguage, laravelRequest } from './anonymous'
import { noteForgery } from './laravel-forgery'
import { foreignBase, type Standing, standingFor, typeAt } from './laravel-middleware'

// What the middleware before a route does with an anonymous request, and then what answers it.

/** Said of a route that is free from what stands before its neighbours. */
export const without = (name: string) => `without ${name}`
const isSpared = (name: string) => name.startsWith(without(''))

/** What a route is called, without what its groups put before that; those of a resource have names of their own. */
export const ownNames = new WeakMap<Route, string>()

/** `$request->routeIs('admin.login')`; undefined where it may be that one. */
function isNamed(route: Route, patterns: readonly string[]): boolean | undefined {
  const name = ownNames.get(route)
  if (name === undefined || patterns.length === 0) return undefined
  const mayBe = patterns.some((one) => one.includes('*') || (name !== '' && one.endsWith(name)))
  return mayBe ? undefined : false
}

/**
 * Notes who may call a route.
 *
 * @param own the names of the middleware that stands before this route alone
 * @returns the program's own middleware
 */
export function noteGuards(reading: Reading, own: readonly string[]): Located<'function'>[] {
  const { contract, tracer, route, guards } = reading
  const handler = oneOf(route.handlers[0])
  const around = guards.flatMap((one) => {
    if (one.is === 'unknown') return '?'
    return one.is === 'outside' && typeof one.data === 'string' ? one.data : []
  })
  const said = [...around, ...own, ...(handler.is === 'function' ? ofController(tracer, handler) : [])]
  const spared = said.filter(isSpared).map((name) => name.slice(without('').length))
  const names = said.filter((name) => !isSpared(name))
  const standing = standingFor(tracer, names, spared)
  const hasSession = names.includes('web') || standing.some(({ path }) => path.endsWith('StartSession'))
  const isForPages = standing.some(({ path }) => /\bEnsure\w*Stateful\w*$/.test(path))
  for (const one of standing) {
    const guard = guardOf(tracer, one, route)
    contract.guards.push(
      hasSession ? withSession(tracer, one, guard) : isForPages ? orSession(tracer, one, guard) : guard,
    )
  }
  // Nobody finds a session that hasn't been started: `auth()->user()` is whom others have found by a token.
  const byToken = hasSession ? undefined : tokenOf(contract)
  if (byToken)
    for (const [at, guard] of contract.guards.entries())
      if (guard.does !== 'asks' && guard.by?.scheme.in === 'cookie')
        contract.guards[at] = { ...guard, by: byToken }
  // Where people sign in as well, the signature of an address is only a part of it.
  const isSigned = standing.some(({ path }) => path.endsWith('ValidateSignature'))
  if (isSigned && contract.guards.some(({ does, by }) => does === 'asks' && by?.name !== signedUrl))
    Object.assign(contract.query.get('signature'), { schema: texts, required: true })
  // That token belongs to a session, which people have before they sign in.
  if (noteForgery(reading, standing, names.includes('web'), spared))
    Object.assign(contract.cookie.get(sessionCookie(tracer)), { schema: texts, required: true })
  // What is there for those who have not signed in is open to them, whatever else may stand before it.
  const { guards: all } = contract
  if (standing.some(isForGuests) && !all.some(({ does }) => does === 'asks'))
    all.splice(0, all.length, { does: 'answers' })
  return standing.flatMap(({ path }) => {
    const type = typeAt(tracer, path)
    return type ? (handleOf(tracer, type) ?? []) : []
  })
}

const signedUrl = 'signedUrl'

/** An API that the pages of the program call, too, takes their session. */
const orSession = (tracer: Tracing, { args }: Standing, guard: Guard): Guard =>
  guard.by && args.includes('sanctum') ? { ...guard, or: [signInAt(tracer, 'web')] } : guard

const isForGuests = ({ path }: Standing) => /\bRedirectIfAuthenticated$/.test(path)

const handleOf = (tracer: Tracing, type: Located<'type'>) =>
  allMethods(tracer, type).find(({ code }) => code.name === 'handle')

/** `auth:sanctum` asks for a token, or for the session of a page. */
function withSession(tracer: Tracing, { args }: Standing, guard: Guard): Guard {
  const { by } = guard
  return by && args.includes('sanctum') ? { ...guard, by: signInAt(tracer, 'web'), or: [by] } : guard
}

/** Whatever follows never meets an anonymous request. */
const isRefusedBefore = ({ contract }: Tracing) => contract.guards.some(({ does }) => does === 'asks')

const chainOf = (tracer: Tracing, one: Located<'function'>, known: Known): Chain => ({
  language: laravelLanguage(known),
  handOver: (way) => laravelRequest(way, known),
  asked: { method: tracer.contract.method, path: '' },
  functions: [one],
  hasHandler: true,
})

/** Whether a form request permits it: `return $this->user() !== null`. */
export function notePermission(tracer: Tracing, { self, ...authorize }: Located<'function'>): void {
  if (isRefusedBefore(tracer)) return
  const ways = waysThrough(tracer, {
    ...chainOf(tracer, authorize, laravel),
    handOver: (way) => formRequest(way, laravel, classOf(tracer, self)),
    hasHandler: false,
  })
  tracer.contract.guards.push(judgeMiddleware(tracer, laravelLanguage(laravel), ways))
}

const tokenOf = ({ guards }: Contract): SignIn | undefined =>
  guards.find(({ by }) => by?.scheme.type === 'http')?.by

export function noteAnswer(tracer: Tracing, handler: Located<'function'>): void {
  const before = tokenOf(tracer.contract)
  const signIn: Known['signIn'] = (tracing, guard) =>
    guard === undefined && before ? before : signInAt(tracing, guard)
  const chain = chainOf(tracer, handler, { ...laravel, signIn })
  handlers.set(tracer.contract, chain)
  if (isRefusedBefore(tracer)) return
  tracer.contract.guards.push(judgeHandler(tracer, chain.language, waysThrough(tracer, chain)))
}

const known = once((): Map<string, Guard> => new Map())

function guardOf(tracer: Tracing, standing: Standing, route: Route): Guard {
  const key = [standing.path, ...standing.args].join()
  const all = known(tracer)
  const before = all.get(key)
  if (before) return before
  let isForRoute = false
  const found = guardAt(tracer, standing, {
    ...laravel,
    isNamed: (names) => {
      isForRoute = true
      return isNamed(route, names)
    },
  })
  if (!isForRoute) all.set(key, found)
  return found
}

function guardAt(tracer: Tracing, standing: Standing, laravel: Known): Guard {
  if (isForGuests(standing)) return { does: 'answers' }
  const type = typeAt(tracer, standing.path)
  // Some programs keep parts of the framework beside their own.
  if (!type || type.module.code.space.startsWith('Illuminate\\')) return ofPackage(tracer, standing)
  const handle = handleOf(tracer, type)
  if (!handle) return ofPackage(tracer, { ...standing, path: foreignBase(tracer, type) })
  const chain = chainOf(tracer, handle, laravel)
  const ways = waysThrough(tracer, {
    ...chain,
    handOver: (way) => laravelRequest(way, laravel, standing.args),
    hasHandler: false,
  })
  const guard = judgeMiddleware(tracer, chain.language, ways)
  // `if (!user()->hasAccess()) …`: what has this name asks for a sign-in, whatever settings may spare.
  const isSignIn = /authenticate(?!d)/i.test(type.code.name) && /^(?:unknown|asks some)$/.test(guard.does)
  return isSignIn ? { ...guard, does: 'asks' } : guard
}

/** Middleware of well-known packages that surely lets all requests pass, even anonymous ones. */
const letsAllPass =
  /^(?:web|api|guest|throttle\w*|cache\w*|cors|bindings|locale\w*|(?:laravel)?locali[sz]\w*|set[-_.]?\w+|lang\w*|substitute\w*|start\w*|encrypt\w*|share\w*|(?:verify|validate)_?csrf\w*|csrf|trim\w*|convert\w*|handle\w*|trust\w*|json\w*|accept\w*|force\w*|log\w*|redirect\w*|doNotCacheResponse|honeypot|ProtectAgainstSpam|EnsureFrontend\w*|CreateFresh\w*|AuthenticateSession|add\w*headers|minify\w*)(?![a-z])/i
/** A role implies a signed-in user. */
const impliesUser =
  /^(?:laratrust|entrust)?(?:role|permission|role_or_permission|ability|abilities|scopes?)(?:middleware)?$/i

function ofPackage(tracer: Tracing, { path, args }: Standing): Guard {
  const name = path.slice(path.lastIndexOf('\\') + 1)
  const asks = (by: SignIn): Guard => ({ does: 'asks', by })
  const user = () => asks(signInAt(tracer, undefined))
  if (/jwt/i.test(path)) return asks(signInBy('bearerAuth'))
  if (name === 'Authenticate') {
    // `auth:web,api` takes what any of them does.
    const or = args.slice(1).map((one) => signInAt(tracer, one))
    return { ...asks(signInAt(tracer, args[0])), ...(or.length > 0 && { or }) }
  }
  // Of a package for OAuth: these look at the token of a program, or of its user.
  if (/^(?:CheckClientCredentials\w*|CheckCredentials|CheckToken\w*|EnsureClientIsResourceOwner)$/.test(name))
    return asks(signInBy('bearerAuth'))
  if (name === 'AuthenticateWithBasicAuth') return asks(signInBy('basicAuth'))
  if (/^(?:EnsureEmailIsVerified|RequirePassword)$/.test(name) || impliesUser.test(name)) return user()
  if (name === 'Authorize') {
    const isForGuests = permitsGuests(tracer, args[0])
    return isForGuests === false ? user() : { does: isForGuests ? 'passes' : 'unknown' }
  }
  if (name === 'ValidateSignature') return asks({ ...signInWithQuery('signature'), name: signedUrl })
  return { does: /^(?:Illuminate|Inertia)\\/.test(path) || letsAllPass.test(name) ? 'passes' : 'unknown' }
}

/** What policies permit, and whether guests are meant, too: `canSee(?User $user, Album $album)`. */
const policies = once((tracer: Tracing): Map<string, boolean | undefined> => {
  const all = new Map<string, boolean | undefined>()
  for (const path of tracer.program.paths) {
    const module = /Policy\.php$/.test(path) ? tracer.program.module(path) : undefined
    for (const { code } of module?.types.values() ?? []) {
      for (const method of code.methods) {
        const [user] = method.parameters
        const isForAll = !user?.type || user.type.is === 'nullable' || user.value !== undefined
        const found = isForAll && permits(tracer, methodOf(method, code, module!))
        // Several may decide about the same.
        const isAgreed = !all.has(method.name) || all.get(method.name) === found
        all.set(method.name, isAgreed ? found : undefined)
      }
    }
  }
  return all
})

/** What a policy says of a guest; undefined if it depends on what it is asked about. */
function permits(tracer: Tracing, policy: Located<'function'>): boolean | undefined {
  const ways = waysThrough(tracer, {
    ...chainOf(tracer, policy, laravel),
    handOver: (way) => ({
      request: objectOf({}),
      args: ({ code }) => code.parameters.map((_, at) => (at === 0 ? missing : unknown)),
      answer: (given) => new End(way.decide(given) ? 'answered' : 'refused'),
    }),
  })
  const [first, ...others] = new Set(ways.map(({ how }) => how))
  return others.length === 0 && first !== 'open' ? first === 'answered' : undefined
}

/** `Gate::define('see', fn (?User $user) => …)` */
const hasOpenGates = once(({ program }: Tracing): boolean =>
  program.paths.some(
    (path) => path.endsWith('Provider.php') && /\(\s*\?\s*\w*User\s+\$/.test(program.excerpt(path, 1, 2000)),
  ),
)

function permitsGuests(tracer: Tracing, ability: string | undefined): boolean | undefined {
  const all = policies(tracer)
  if (ability !== undefined && all.has(ability)) return all.get(ability)
  const mayPermit = ability === undefined && [...all.values()].some((one) => one !== false)
  return hasOpenGates(tracer) || mayPermit ? undefined : false
}

const laravel: Known = {
  signIn: signInAt,
  permitsGuests,
  ofPackage,
  isUnset(tracer, name) {
    const said = configured(tracer, name)
    return said.is === 'constant' && said.value === null
  },
  isNamed: () => undefined,
}

/** How users show a guard who they are: `config/auth.php` says it. */
function signInAt(tracing: Tracing, guard: string | undefined): SignIn {
  const settings = (name: string) => configured(tracing, name)
  const guards = membersOf(settings('auth.guards'))
  // A package brings its guard with it; what can't be read is mostly the usual one.
  const isKnown = !!guard && (guards.size === 0 || guards.has(guard) || guard === 'sanctum')
  const name = isKnown ? guard : (plainTextOf(settings('auth.defaults.guard')) ?? 'web')
  const driver = plainTextOf(membersOf(guards.get(name)).get('driver')) ?? addedGuards(tracing).get(name)
  const own = driver && ofOwnDriver(tracing, driver)
  if (own) return own
  if (driver ? !/session/.test(driver) : name !== 'web') return signInBy('bearerAuth')
  return signInWithCookie(sessionCookie(tracing))
}

/** `Str::slug(env('APP_NAME', 'laravel'), '_') . '_session'`, with the name that installations copy from an example */
const sessionCookie = once((tracer: Tracing): string => {
  const said = plainTextOf(configured(tracer, 'session.cookie'))
  if (said) return said
  const name = saidInExamples(tracer.program.settings, 'APP_NAME') ?? ''
  const slug = name
    .toLowerCase()
    .replace(/[^a-z\d\s_-]/g, '')
    .replace(/[\s_-]+/g, '_')
  return `${slug || 'laravel'}_session`
})

/** `$config->set('auth.guards.shop', ['driver' => 'session', …])`: packages bring theirs with them. */
const addedGuards = once(({ program }: Tracing): ReadonlyMap<string, string> => {
  const adds = /['"]auth\.guards\.(\w+)['"]\s*(?:,|=>)\s*\[[^\]]*?['"]driver['"]\s*=>\s*['"](\w+)['"]/g
  return new Map(
    program.paths.flatMap((path) =>
      path.endsWith('Provider.php')
        ? Array.from(
            program.excerpt(path, 1, 2000).matchAll(adds),
            ([, name, driver]) => [name!, driver!] as const,
          )
        : [],
    ),
  )
})

/** `Auth::extend('api-token', fn ($app) => new ApiTokenGuard($app['request']))` */
function ofOwnDriver(tracer: Tracing, driver: string): SignIn | undefined {
  const { program } = tracer
  const extended = new RegExp(
    `\\bextend\\(\\s*['"]${driver.replace(/\W/g, '\\$&')}['"][^;]{0,200}?\\bnew\\s+([\\w\\\\]+)`,
  )
  for (const path of program.paths) {
    const [, name] = path.endsWith('Provider.php')
      ? (extended.exec(program.excerpt(path, 1, 1000)) ?? [])
      : []
    const type = name && typeAt(tracer, name.slice(name.lastIndexOf('\\') + 1))
    if (!type) continue
    const source = program.excerpt(type.module.path, type.code.line, type.code.lastLine)
    // A token of its own form: `Authorization: Token id:secret`
    const isOther = /['"]Authorization['"]/i.test(source) && !/bearer/i.test(source)
    return isOther ? signInWithHeader('Authorization') : undefined
  }
  return undefined
}

/** `config/auth.php`, or `app/Config/auth.php` */
export const settingsFile = (name: string) => new RegExp(`(?:^|/)config/${name}\\.php$`, 'i')

const settingsModule = once(({ program }: Tracing) => {
  const isSettings = settingsFile('auth')
  const path = program.paths.find((one) => isSettings.test(one) && program.module(one))
  return path === undefined ? undefined : program.module(path)
})

export const configured = (tracer: Tracing, name: string): Value => {
  const module = settingsModule(tracer)
  if (!module) return outside('unknown')
  return tracer.invoke(outside('config'), {
    tracer,
    module,
    line: 1,
    self: undefined,
    args: [text(name)],
    named: new Map(),
    types: [],
  })
}

const comments = /(?:\/\/|#(?!\[)).*$/gm

const sourceOf = ({ program }: Tracing, { code, scope }: Located<'function'>): string =>
  program.excerpt(scope.module.path, code.line, code.lastLine).replace(comments, '')

/** The methods of the class that a handler belongs to, with all that it inherits. */
function methodsBeside(tracer: Tracing, { self }: Located<'function'>): Located<'function'>[] {
  const owner = classOf(tracer, self)
  return owner ? allMethods(tracer, owner) : []
}

/** `$this->middleware('auth')->except('index')` in a constructor, or `new Middleware('auth', only: ['store'])`. */
const putInside =
  /(?:->middleware|\bnew Middleware)\(\s*(\[[^\]]{0,500}\]|[^,()]{0,200})([^;]*?)(?=;|\bnew Middleware\b|$)/g

/** What `$this->authorizeResource(Order::class)` asks for each method of a resource. */
const abilities: Record<string, string> = {
  index: 'viewAny',
  show: 'view',
  ...each('create store', 'create'),
  ...each('edit update', 'update'),
  destroy: 'delete',
}

/** The middleware that a controller puts before this one of its methods. */
function ofController(tracer: Tracing, handler: Located<'function'>): string[] {
  const isAbout = ({ code }: Located<'function'>) =>
    code.name === 'constructor' || (code.name === 'middleware' && code.fixed)
  return methodsBeside(tracer, handler)
    .filter(isAbout)
    .flatMap((one) => {
      const source = sourceOf(tracer, one)
      const ability = /->authorizeResource\(/.test(source) ? abilities[handler.code.name] : undefined
      const found = [
        ...(ability ? [`can:${ability}`] : []),
        ...[...source.matchAll(putInside)].flatMap(([, names = '', limits = '']) =>
          holdsFor(limits, handler.code) ? namesIn(names) : [],
        ),
      ]
      // `return ['auth', new Middleware('log')]`
      return one.code.name === 'middleware' ? [...found, ...namesIn(source.replace(putInside, ''))] : found
    })
}

const namesIn = (source: string): string[] =>
  Array.from(source.matchAll(/['"]([^'"]+)['"]|([\w\\]+)::class/g), ([, name, type]) => name ?? type!)

/** `->only('store')`, `except: ['index']`, `['except' => ['index']]` */
function holdsFor(limits: string, { name }: FunctionCode): boolean {
  const [, how, names = ''] = /\b(only|except)\b['"]?([^;]*)/.exec(limits) ?? []
  return !how || namesIn(names).includes(name) === (how === 'only')
}
