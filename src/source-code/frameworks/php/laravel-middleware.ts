import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import { once } from '../../program/once'
import {
  holes,
  type Located,
  membersOf,
  outside,
  plainTextOf,
  type Typed,
  textOf,
  type Value,
} from '../../program/values'
import { each } from '../../types/basics'

// Which middleware the names before a route mean: the program's kernel, its start and its providers name classes, and
// groups of them.

interface Names {
  classes: Map<string, string>
  groups: Map<string, string[]>
}

const usual = {
  auth: 'Auth\\Middleware\\Authenticate',
  'auth.basic': 'Auth\\Middleware\\AuthenticateWithBasicAuth',
  'auth.session': 'Session\\Middleware\\AuthenticateSession',
  'cache.headers': 'Http\\Middleware\\SetCacheHeaders',
  can: 'Auth\\Middleware\\Authorize',
  guest: 'Auth\\Middleware\\RedirectIfAuthenticated',
  'password.confirm': 'Auth\\Middleware\\RequirePassword',
  signed: 'Routing\\Middleware\\ValidateSignature',
  throttle: 'Routing\\Middleware\\ThrottleRequests',
  verified: 'Auth\\Middleware\\EnsureEmailIsVerified',
}

const named = once(
  (): Names => ({
    classes: new Map(Object.entries(usual).map(([name, path]) => [name, `Illuminate\\${path}`])),
    groups: new Map(),
  }),
)

/** With those that kernels name: `protected $middlewareAliases = ['admin' => IsAdmin::class]`. */
const namesOf = once((tracer: Tracing): Names => {
  const names = named(tracer)
  for (const path of tracer.program.paths) {
    const module = /(?:^|\/)Kernel\.php$/.test(path) ? tracer.program.module(path) : undefined
    for (const { code } of module?.types.values() ?? []) {
      for (const { name, value } of code.fields) {
        const said = value && /^(?:routeMiddleware|middleware(?:Aliases|Groups))$/.test(name)
        for (const [key, one] of said ? membersOf(tracer.evaluate(value, module!.scope)) : [])
          note(names, key, one, name === 'middlewareGroups')
      }
    }
  }
  return names
})

function note({ classes, groups }: Names, name: string, said: Value | undefined, isGroup: boolean): void {
  const found = said ? middlewareIn([said]) : []
  if (isGroup) groups.set(name, [...(groups.get(name) ?? []), ...found])
  else if (found[0]) classes.set(name, found[0])
}

export const unknownGuard = '?'

/** `['auth:' . Guard::API->value, Banned::class]`: of a name that is only partly known, its beginning. */
export const middlewareIn = (args: readonly Value[]): string[] =>
  args.flatMap((one) => {
    if (one.is === 'list') return middlewareIn(one.items)
    if (one.is === 'type') return pathOf(one)
    // `config('mail.verify') ? ['auth', 'verified'] : ['auth']`
    if (one.is === 'either') {
      const [first = [], ...others] = one.of.map((part) => middlewareIn([part]))
      const shared = first.filter((name) => others.every((names) => names.includes(name)))
      return shared.length > 0 ? shared : unknownGuard
    }
    const typed = one.is === 'outside' ? one.types?.[0] : undefined
    if (typed) return classNamed(typed)
    if (one.is === 'outside' && !one.path.endsWith('()')) return one.path
    return textOf(one)?.replace(holes, '').replace(/^\\/, '') || unknownGuard
  })

const pathOf = ({ code, module }: Pick<Located<'type'>, 'code' | 'module'>): string =>
  [module.code.space, code.name].filter(Boolean).join('\\')

/** `Middleware\Locale`, as the file means it that names it. */
function classNamed({ type, module }: Typed): string {
  const [first = '', ...rest] = type.is === 'named' ? type.name.split('\\') : []
  const brought = module.code.imports.find(({ local }) => local === first)
  const start = brought ? [brought.from, brought.imported] : first ? [module.code.space, first] : []
  return [...start, ...rest].filter(Boolean).join('\\') || unknownGuard
}

/** A class, or a name that a package gives to one of its own, and what is said to it: `auth:api`. */
export interface Standing {
  path: string
  args: string[]
}

/** All that stands there, in its order, but for what a route is spared. */
export function standingFor(
  tracer: Tracing,
  names: readonly string[],
  spared: readonly string[],
): Standing[] {
  const { classes, groups } = namesOf(tracer)
  const opened = (name: string, within: readonly string[]): Standing[] => {
    const [, first = '', said] = /^([^:]*):?(.*)$/s.exec(name)!
    const group = within.includes(first) ? undefined : groups.get(first)
    if (group) return group.flatMap((one) => opened(one, [...within, first]))
    return [{ path: classes.get(first) ?? first, args: said ? said.split(',') : [] }]
  }
  const left = new Set(spared.flatMap((name) => opened(name, []).map(({ path }) => path)))
  return names.flatMap((name) => opened(name, [])).filter(({ path }) => !left.has(path))
}

export function typeAt({ program }: Tracing, path: string): Located<'type'> | undefined {
  const short = path.slice(path.lastIndexOf('\\') + 1)
  const homes = program.defining('php', short).flatMap(({ types }) => types.get(short) ?? [])
  // The file of a controller may name it by its last part alone.
  return homes.find((one) => pathOf(one) === path || short === path)
}

/** The class of a package that one of the program builds on: `class Authenticate extends Middleware`. */
export function foreignBase(
  tracer: Tracing,
  { code, module }: Pick<Located<'type'>, 'code' | 'module'>,
): string {
  for (const type of code.bases) {
    const meaning = tracer.meanings.of({ type, module })
    if (meaning.is === 'defined' && meaning.code !== code) return foreignBase(tracer, meaning)
    const name = type.is === 'named' ? type.name : ''
    const brought = module.code.imports.find(({ local }) => local === name)
    return brought ? `${brought.from}\\${brought.imported}` : name.replace(/^\\/, '')
  }
  return ''
}

const naming =
  (isGroup: boolean): Native =>
  ({ tracer, args: [name, said], self }) => {
    if (name?.is === 'object') for (const [key, one] of name.members) note(named(tracer), key, one, isGroup)
    else note(named(tracer), plainTextOf(name) ?? '', said, isGroup)
    return self
  }

/** `$middleware->web(append: [Locale::class])` */
const addingTo =
  (group: string): Native =>
  ({ tracer, args, named: said, self }) => {
    for (const one of [said.get('prepend') ?? args[1], said.get('append') ?? args[0]])
      if (one) note(named(tracer), group, one, true)
    return self
  }

export const middlewareCalls: Record<string, Native> = {
  // `->withMiddleware(function (Middleware $middleware) { $middleware->alias(['admin' => IsAdmin::class]); })`
  'any.withMiddleware': ({ tracer, args: [fill], module, self }) => {
    if (fill) tracer.call(fill, [outside('laravel.Middleware')], module)
    return self
  },
  ...methodsOf(['laravel.Middleware'], {
    alias: naming(false),
    ...each('group appendToGroup prependToGroup', naming(true)),
    web: addingTo('web'),
    api: addingTo('api'),
    '*': ({ self }: Call) => self,
  }),
  // `$app->routeMiddleware(['member' => Member::class])` of Lumen
  'any.routeMiddleware': naming(false),
  ...methodsOf(['Route', 'router', 'Router'], {
    aliasMiddleware: naming(false),
    ...each('middlewareGroup pushMiddlewareToGroup prependMiddlewareToGroup', naming(true)),
  }),
}
