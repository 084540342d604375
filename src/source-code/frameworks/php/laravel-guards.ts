import type { FunctionCode } from '../../code'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { type Located, membersOf, oneOf, outside, plainTextOf, text, type Value } from '../../program/values'
import { refusal } from '../../sign-in/refusing'
import { signInBy, signInIn, signInWithCookie } from '../../sign-in/sign-ins'
import { allMethods } from '../marks'
import type { Reading } from '../routes'

// Who stands before a route, by names: the framework's own, those that the program's kernel gives, or classes.

const comments = /(?:\/\/|#(?!\[)).*$/gm

/** A name may stand for several guards: the program's kernel says `'api' => […]`, or since version 11 `->group('api', […])`. */
function guardsBehind(tracing: Tracing, name: string): string {
  const text = kernelOf(tracing)
  const at = text.search(new RegExp(`['"]${name.replace(/\W/g, '\\$&')}['"]\\s*(?:=>|,)\\s*\\[`))
  return at < 0 ? '' : text.slice(at, text.indexOf(']', at))
}

const namesGuards = /\b(?:aliasMiddleware|middlewareGroup)\(/

/** Where a program names its guards: its kernel, and the providers of its parts. */
const kernelOf = once(({ program }: Tracing): string => {
  const texts = program.paths.flatMap((path) => {
    const isKernel = /\bHttp\/Kernel\.php$|(?:^|\/)bootstrap\/app\.php$/.test(path)
    if (!isKernel && !path.endsWith('Provider.php')) return []
    const text = program.excerpt(path, 1, 1000).replace(comments, '')
    return isKernel || namesGuards.test(text) ? [text] : []
  })
  const text = texts.join('\n')
  return text
})

/** The code of a guard of the program's own, by its class or its name in the kernel. */
function sourcesOf(tracing: Tracing, name: string): string[] {
  const [, alias] =
    new RegExp(
      `['"]${name.replace(/:.*$/s, '').replace(/\W/g, '\\$&')}['"]\\s*(?:=>|,)\\s*[\\w\\\\]*?(\\w+)::class`,
    ).exec(kernelOf(tracing)) ?? []
  // `use Depot\Http\Gate as DepotGate`
  const [, renamed] =
    alias === undefined
      ? []
      : (new RegExp(`\\buse\\s[\\w\\\\]*?(\\w+)\\s+as\\s+${alias};`).exec(kernelOf(tracing)) ?? [])
  const short = renamed ?? alias ?? name
  return tracing.program.defining('php', short).flatMap(({ path, types, code: { space } }) => {
    const code = types.get(short)?.code
    // Some programs keep parts of the framework beside their own.
    return code && !space.startsWith('Illuminate\\')
      ? tracing.program.excerpt(path, code.line, code.lastLine)
      : []
  })
}

/** What the framework and well-known packages put before routes, and lets everybody pass. */
const letsAllPass =
  /^(?:web|api|guest|throttle|cache|cors|bindings|locale|localize\w*|set[-_.]?\w+|lang\w*|substitute\w*|start\w*|encrypt\w*|share\w*|(?:verify|validate)_?csrf\w*|csrf|trim\w*|convert\w*|handle\w*|trust\w*|json\w*|accept\w*|force\w*|log\w*|redirect\w*|doNotCacheResponse|honeypot|ProtectAgainstSpam)(?![a-z])/i

const asks = /\bauth\b|^can:|^role:|(?<!If)Authenticate|permission|admin|token|^signed$/i
const asksForToken = /\bauth:(?:sanctum|api|jwt|passport)|jwt/i
/** The framework's own guard, which refuses anonymous requests. */
const isFrameworks = /^(?:auth(?::([\w-]+)[\w,-]*)?|Authenticate)$/
/** Guards of well-known packages: a role implies a signed-in user. */
const impliesUser = /^(?:role|permission|role_or_permission|ability):/
/** It answers 401 to whoever shows nothing. */
const requiresUser = /\b401\b|unauthori[sz]ed|unauthenticated/i

/** `if (!Auth::check() || …) return redirect('/')` */
const stopsAnonymous =
  /\bif\s*\(\s*(?:!\s*\\?(?:Auth::|\w*auth\(\)->|\$this->auth->)(?:guard\([^()]*\)->)?(?:check|user)\(\)|\\?(?:Auth::|\w*auth\(\)->|\$this->auth->)(?:guard\([^()]*\)->)?(?:guest\(\)|check\(\)\s*={2,3}\s*false))\s*(?:\|\|[^{;]{0,300})?\)\s*\{?\s*(?:if\s*\([^{;]{0,200}\)\s*\{\s*)?(?:return\s+(?:redirect|response|to_route|abort)|abort|throw)\b/

/** `$user = Auth::guard('sanctum')->user(); if (!$user || …) abort(403)` */
const asksForUser =
  /\$(\w+)\s*=\s*(?:\\?Auth::|\w*auth\(\)->|\$request->)(?:guard\([^()]*\)->)?user\([^()]*\);\s*if\s*\(\s*(?:!\s*\$\1|\$\1\s*={2,3}\s*null|is_null\(\$\1\))\s*(?:\|\|[^{;]{0,300})?\)\s*\{?\s*(?:return\s+(?:redirect|response|to_route|abort)|abort|throw)\b/

/** Said of a route that is free from what stands before its neighbours. */
export const without = (name: string) => `without ${name}`

/** @param own the names of those that stand before this route alone */
export function noteGuards(reading: Reading, own: readonly string[]): void {
  const { contract, tracer, route, guards } = reading
  const handler = oneOf(route.handlers[0])
  const all = [
    ...own,
    ...guards.flatMap((one) => (one.is === 'outside' && typeof one.data === 'string' ? [one.data] : [])),
    ...(handler.is === 'function' ? ofController(tracer, handler) : []),
  ]
  const standing = all.filter((name) => !all.includes(without(name)) && !name.startsWith(without('')))
  const names = standing.flatMap((name) => {
    const behind = guardsBehind(tracer, name)
    return [name, ...namesIn(behind.slice(behind.indexOf('[')))]
  })
  if (names.some((name) => asksForToken.test(name))) contract.signedIn('bearerAuth')
  else if (names.some((name) => /^auth\.basic\b/.test(name))) contract.signedIn('basicAuth')
  else if (names.some((name) => signsInBy(reading, name))) return
  else if (names.some((name) => impliesUser.test(name) && sourcesOf(tracer, name).length === 0))
    contract.signedInBy(schemeOf(tracer, undefined))
  else if (names.some((name) => mayRefuse(tracer, name))) contract.gaps.add('auth-unknown')
  // A guard that can't be read may refuse requests to sign in, too.
  else if (standing.some((name) => !letsAllPass.test(name.split('\\').at(-1)!) && !isRead(tracer, name)))
    contract.gaps.add('auth-unknown')
  if (handler.is === 'function' && asksInside(tracer, handler)) contract.gaps.add('auth-unknown')
}

const mayRefuse = (tracing: Tracing, name: string): boolean =>
  asks.test(name) || sourcesOf(tracing, name).some((source) => refusal.test(source))

const isRead = (tracing: Tracing, name: string): boolean =>
  guardsBehind(tracing, name) !== '' || sourcesOf(tracing, name).length > 0

/** Notes how this guard wants people to sign in, if it surely does. */
function signsInBy({ contract, tracer }: Reading, name: string): boolean {
  const sources = sourcesOf(tracer, name)
  const [, guard] = isFrameworks.exec(name) ?? []
  // A program may put something of its own in the place of the framework's.
  const isOwn = sources.length > 0 && !sources.some((one) => /\bclass\s+\w+\s+extends\b/.test(one))
  if (isFrameworks.test(name) && !isOwn) {
    contract.signedInBy(schemeOf(tracer, guard))
    return true
  }
  const asking = sources.find((one) => stopsAnonymous.test(one) || asksForUser.test(one))
  if (asking !== undefined) {
    contract.signedInBy(schemeOf(tracer, /\bguard\(\s*['"]([\w-]+)/.exec(asking)?.[1]))
    return true
  }
  const said = sources.filter((one) => requiresUser.test(one)).map(signInIn)
  if (said[0]) contract.signedInBy(said[0])
  return said[0] !== undefined
}

/** How people show a guard who they are: `config/auth.php` says it. */
function schemeOf(tracing: Tracing, guard: string | undefined) {
  const settings = (name: string) => configured(tracing, name)
  const name = guard ?? plainTextOf(settings('auth.defaults.guard')) ?? 'web'
  const driver = plainTextOf(membersOf(membersOf(settings('auth.guards')).get(name)).get('driver'))
  if (driver ? driver !== 'session' : name === 'sanctum') return signInBy('bearerAuth')
  return signInWithCookie(plainTextOf(settings('session.cookie')) ?? 'laravel_session')
}

const configured = (tracer: Tracing, name: string): Value => {
  const [module] = tracer.program.paths.flatMap((one) =>
    one.endsWith('config/auth.php') ? (tracer.program.module(one) ?? []) : [],
  )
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

const sourceOf = ({ program }: Tracing, { code, scope }: Located<'function'>): string =>
  program.excerpt(scope.module.path, code.line, code.lastLine).replace(comments, '')

/** The methods of the class that a handler belongs to, with all that it inherits. */
function methodsBeside(tracer: Tracing, { self }: Located<'function'>): Located<'function'>[] {
  const typed = self?.is === 'object' ? self.type : self?.is === 'instance' ? self.typed : undefined
  const owner = typed && tracer.meanings.of(typed)
  return owner?.is === 'defined' ? allMethods(tracer, owner) : []
}

/** `$this->middleware('auth')->except('index')` in a constructor, or `new Middleware('auth', only: ['store'])`. */
const putInside =
  /(?:->middleware|\bnew Middleware)\(\s*(\[[^\]]{0,500}\]|[^,()]{0,200})([^;]*?)(?=;|\bnew Middleware\b|$)/g

/** The guards that a controller puts before this one of its methods. */
function ofController(tracer: Tracing, handler: Located<'function'>): string[] {
  const isAbout = ({ code }: Located<'function'>) =>
    code.name === 'constructor' || (code.name === 'middleware' && code.fixed)
  return methodsBeside(tracer, handler)
    .filter(isAbout)
    .flatMap((one) => {
      const source = sourceOf(tracer, one)
      const found = [...source.matchAll(putInside)].flatMap(([, names = '', limits = '']) =>
        holdsFor(limits, handler.code) ? namesIn(names) : [],
      )
      // `return ['auth', new Middleware('log')]`
      return one.code.name === 'middleware' ? [...found, ...namesIn(source.replace(putInside, ''))] : found
    })
}

const namesIn = (source: string): string[] =>
  Array.from(source.matchAll(/['"]([^'"]+)['"]|(\w+)::class/g), ([, name, type]) => name ?? type!)

/** `->only('store')`, `except: ['index']`, `['except' => ['index']]` */
function holdsFor(limits: string, { name }: FunctionCode): boolean {
  const [, how, names = ''] = /\b(only|except)\b['"]?([^;]*)/.exec(limits) ?? []
  return !how || namesIn(names).includes(name) === (how === 'only')
}

/** `$this->authorize('update')` in a method. */
const asksInside = (tracer: Tracing, handler: Located<'function'>): boolean =>
  /\$this->authorize(?:ForUser|Resource)?\(|\bGate::(?:authorize|allows|denies)\(/.test(
    sourceOf(tracer, handler),
  )
