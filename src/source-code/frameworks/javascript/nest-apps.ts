import { named, type TypeCode } from '../../code'
import { startSessions } from '../../libraries/script-sessions'
import { settingsOf } from '../../libraries/script-settings'
import { foldersAbove, within } from '../../program/links/paths'
import {
  type Call,
  type Given,
  type Knowledge,
  methodsOf,
  type Native,
  type Tracing,
} from '../../program/natives'
import { once } from '../../program/once'
import {
  constant,
  hole,
  itemsOf,
  type Located,
  type Module,
  membersOf,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  unknown,
  type Value,
} from '../../program/values'
import { each } from '../../types/basics'
import { classOf } from '../marks'
import { joinPaths, type Router, routerIn } from '../routes'
import { noteStrategy } from './nest-passport'

// A repository may hold several programs, each with a beginning of its own and some modules that others have, too.

/** What the start of a program sets for all its controllers. */
export interface App {
  prefix: string
  isVersioned: boolean
  versionPrefix: string
  /** The versions of controllers that declare none. */
  versions: string[]
  /** What the prefix does not stand before. */
  free: { path: string; method?: string | undefined }[]
  /** The module that leads to all others, and the file that starts it. */
  root?: TypeCode | undefined
  file: string
  isServed: boolean
  /** Apps of another framework that it answers in, wherever those stand. */
  hosts: Set<Router>
  /** What stands before all that it answers, and what may write it anew. */
  guards: Value[]
  pipes: Value[]
  interceptors: Located<'type'>[]
}

interface Parts {
  apps: Map<string, App>
  /** Those that each module puts before all of its program. */
  guards: Map<TypeCode, Value[]>
  pipes: Map<TypeCode, Value[]>
  interceptors: Map<TypeCode, Located<'type'>[]>
  /** The program that each controller answers in. */
  around: Map<TypeCode, App>
  /** The modules of each controller, what each module takes in, and what stands before all of one. */
  holders: Map<TypeCode, Set<TypeCode>>
  inner: Map<TypeCode, TypeCode[]>
  places: Map<TypeCode, string>
  /** What `@Inject('token')` asks for. */
  provided: Map<string, ReadonlyMap<string, Value>>
  /** The controllers that modules name, and their files: functions may have made them. */
  made: Map<TypeCode, Module>
}

const usualApp = (file = ''): App => ({
  prefix: '',
  isVersioned: false,
  versionPrefix: 'v',
  versions: [],
  free: [],
  file,
  isServed: false,
  hosts: new Set(),
  guards: [],
  pipes: [],
  interceptors: [],
})

export const partsOf = once((): Parts => {
  const made: Parts = {
    apps: new Map(),
    guards: new Map(),
    pipes: new Map(),
    interceptors: new Map(),
    around: new Map(),
    holders: new Map(),
    inner: new Map(),
    places: new Map(),
    provided: new Map(),
    made: new Map(),
  }
  return made
})

/** `@Module({ imports, controllers })`, or the same as an object that a module gives of itself. */
export function noteModule(
  tracer: Tracing,
  code: TypeCode,
  said: ReadonlyMap<string, Value>,
  module: Module,
): void {
  const { holders, inner, made } = partsOf(tracer)
  for (const one of itemsOf(said.get('controllers')).map(oneOf)) {
    if (one.is !== 'type') continue
    holders.set(one.code, (holders.get(one.code) ?? new Set()).add(code))
    made.set(one.code, one.module)
  }
  for (const one of itemsOf(said.get('imports'))) {
    const other = moduleIn(tracer, one, module)
    if (other) inner.set(code, [...(inner.get(code) ?? []), other])
  }
}

function moduleIn(tracer: Tracing, value: Value | undefined, module: Module): TypeCode | undefined {
  const one = oneOf(value)
  if (one.is === 'type') return one.code
  // `forwardRef(() => UsersModule)`
  if (one.is === 'function') return moduleIn(tracer, tracer.call(one, [], module), module)
  const own = oneOf(membersOf(one).get('module'))
  if (own.is !== 'type') return undefined
  noteModule(tracer, own.code, membersOf(one), module)
  noteProviders(tracer, own.code, membersOf(one))
  return own.code
}

/** `RouterModule.register([{ path: 'admin', module: AdminModule, children: […] }])` */
function notePlaces(tracer: Tracing, value: Value | undefined, before: string): void {
  const { places } = partsOf(tracer)
  for (const one of itemsOf(value)) {
    if (one.is === 'type') places.set(one.code, before)
    const said = membersOf(one)
    const path = joinPaths(before, pathIn(said.get('path')))
    const module = oneOf(said.get('module'))
    if (module.is === 'type') places.set(module.code, path)
    notePlaces(tracer, said.get('children'), path)
  }
}

/** `{ provide: APP_GUARD, useClass: JwtAuthGuard }` stands before all that a program answers. */
export function noteProviders(tracer: Tracing, type: TypeCode, said: ReadonlyMap<string, Value>): void {
  const providers = itemsOf(said.get('providers')).map(oneOf)
  for (const one of providers) {
    if (one.is !== 'type') continue
    noteStrategy(tracer, one)
    startSessions(tracer, one)
  }
  const { provided: known } = partsOf(tracer)
  for (const one of providers) {
    const token = plainTextOf(membersOf(one).get('provide'))
    if (token !== undefined) known.set(token, membersOf(one))
  }
  const provided = (token: string) =>
    providers.flatMap((one) => {
      const of = membersOf(one)
      const provide = of.get('provide')
      const given = of.get('useClass') ?? of.get('useExisting') ?? of.get('useValue')
      return provide?.is === 'outside' && provide.path.endsWith(token) && given ? [oneOf(given)] : []
    })
  const { guards, pipes, interceptors } = partsOf(tracer)
  for (const [token, all] of [
    ['APP_GUARD', guards],
    ['APP_PIPE', pipes],
  ] as const) {
    const found = provided(token)
    if (found.length > 0) all.set(type, found)
  }
  const others = provided('APP_INTERCEPTOR').flatMap((one) => (one.is === 'type' ? [one] : []))
  if (others.length > 0) interceptors.set(type, others)
}

/** `@Inject('STORE') store`, where a module says `{ provide: 'STORE', useClass: Store }` */
export const injected: Given = ({ args: [token] }, tracer, module) => {
  const name = token && plainTextOf(tracer.evaluate(token.value, module.scope))
  const said = name === undefined ? undefined : partsOf(tracer).provided.get(name)
  const of = oneOf(said?.get('useClass') ?? said?.get('useExisting'))
  if (of.is === 'type') return tracer.instance({ type: named(of.code.name), module: of.module })
  const makes = said?.get('useFactory')
  return makes ? tracer.call(makes, [], module) : said?.get('useValue')
}

/** The files of controllers that only a decorator out of sight could place, and where. */
export const lostControllers = once((): Map<string, number> => new Map())

/** What stands before a controller, wherever its module is put. */
export function placeOf(tracer: Tracing, controller: TypeCode): string {
  const { holders, places } = partsOf(tracer)
  const all = [...(holders.get(controller) ?? [controller])]
  return all.map((one) => places.get(one)).find((one) => one !== undefined) ?? ''
}

/** All that a module brings with it. */
function broughtBy(root: TypeCode, inner: Parts['inner']): ReadonlySet<TypeCode> {
  const all = new Set([root])
  for (const one of all) for (const other of inner.get(one) ?? []) all.add(other)
  return all
}

/** Finds the program that a controller answers in: of several, the one that has the most to answer. */
export function findApps(tracer: Tracing): (controller: TypeCode, module: Module) => App {
  const { apps, around, guards, pipes, interceptors, holders, inner } = partsOf(tracer)
  const all = [...apps.values()]
  const served = all.filter(({ isServed }) => isServed)
  const possible = (served.length > 0 ? served : all)
    .map((app) => {
      const modules = app.root ? broughtBy(app.root, inner) : new Set<TypeCode>()
      const own = [...holders].filter(([, from]) => [...from].some((one) => modules.has(one)))
      return { app, modules, own: new Set(own.map(([controller]) => controller)) }
    })
    .sort((one, other) => other.own.size - one.own.size || saysOf(other.app) - saysOf(one.app))
  const share = <Thing>(all: Map<TypeCode, Thing[]>, to: (app: App) => Thing[]) => {
    for (const [module, own] of all) {
      // A module whose import wasn't found may be a part of each program.
      const isLost = !possible.some(({ modules }) => modules.has(module))
      for (const { app, modules } of possible) if (isLost || modules.has(module)) to(app).push(...own)
    }
  }
  share(guards, (app) => app.guards)
  share(pipes, (app) => app.pipes)
  share(interceptors, (app) => app.interceptors)
  return (controller, { path }) => {
    const near = ({ app }: { app: App }) => {
      const parts = path.split('/')
      const other = app.file.split('/')
      const end = parts.findIndex((part, index) => part !== other[index])
      return end < 0 ? parts.length : end
    }
    const found =
      possible.find(({ own }) => own.has(controller)) ??
      possible.toSorted((one, other) => near(other) - near(one))[0]
    const app = found?.app ?? {
      ...usualApp(),
      guards: [...guards.values()].flat(),
      pipes: [...pipes.values()].flat(),
      interceptors: [...interceptors.values()].flat(),
    }
    around.set(controller, app)
    return app
  }
}

/** How much an app sets for its addresses: one that is started only for inspection sets less. */
const saysOf = ({ prefix, isVersioned, hosts }: App) => +(prefix !== '') + +isVersioned + +(hosts.size > 0)

const app = 'nest.App'

/** The one that a call is made on; it may come from where we can't follow. */
function appOf({ tracer, self, module }: Call): App {
  const { apps } = partsOf(tracer)
  const all = [...apps.values()]
  const one = oneOf(self)
  const known = one.is === 'outside' ? all.find((each) => each === one.data) : undefined
  const near = known ?? all.find(({ file }) => file === module.path)
  if (near ?? all.length > 0) return near ?? (all.length === 1 ? all[0]! : usualApp())
  const made = usualApp(module.path)
  apps.set(module.path, made)
  return made
}

/** Types of an app that a function takes. That may be followed on its own: a prefix that is already set stays. */
const types = [
  app,
  '@nestjs/common.INestApplication',
  '@nestjs/platform-express.NestExpressApplication',
  '@nestjs/platform-fastify.NestFastifyApplication',
]

/** `setGlobalPrefix(settings.apiRoot)`: where that can't be followed, its name may stand elsewhere, too. */
function nameAsked({ tracer, module, line }: Call): string {
  const source = tracer.program.excerpt(module.path, line, line + 2)
  return /setGlobalPrefix\(\s*(?:[\w$]+\??\.)*(\w+)\s*[,)]/.exec(source)?.[1] ?? 'path'
}

/** Before version 11, a star alone is no more than a star: `(.*)` meant anything. */
function starsIn({ tracer: { program }, module }: Call, path: string): string {
  const version = [...foldersAbove(module.path)]
    .map((folder) => program.settings.get(within(folder, 'package.json')) ?? '')
    .map((about) => /"@nestjs\/(?:core|common)"\s*:\s*"\D*(\d+)/.exec(about)?.[1])
    .find(Boolean)
  return Number(version ?? 11) < 11 ? path.replace(/(?<=^|\/)\*(?=\/|$)/g, '\\*') : path
}

const setPrefix: Native = (call) => {
  const settings = appOf(call)
  const one = oneOf(call.self)
  if (settings.prefix && !(one.is === 'outside' && one.data === settings)) return unknown
  const said = pathIn(call.args[0])
  settings.prefix = said === hole('path') ? hole(nameAsked(call)) : said
  settings.free = itemsOf(membersOf(call.args[1]).get('exclude')).map((one) => {
    const [path, method] =
      one.is === 'object' ? ['path', 'method'].map((name) => one.members.get(name)) : [one]
    const said =
      method?.is === 'outside' ? /RequestMethod\.(?!ALL$)([A-Z]+)$/.exec(method.path)?.[1] : undefined
    return { path: starsIn(call, pathIn(path)), method: said }
  })
  return constant(null)
}

const setVersions: Native = (call) => {
  const said = membersOf(call.args[0])
  const type = said.get('type')
  const settings = appOf(call)
  settings.isVersioned = !type || (type.is === 'outside' && type.path.endsWith('URI'))
  // `['1', VERSION_NEUTRAL]`: what answers without one as well is the same.
  const usual = said.get('defaultVersion')
  settings.versions = (usual?.is === 'list' ? usual.items : [usual]).flatMap((one) =>
    one?.is === 'outside' && one.path.endsWith('VERSION_NEUTRAL') ? [] : one ? pathIn(one) : [],
  )
  settings.versionPrefix = plainTextOf(said.get('prefix')) ?? 'v'
  return call.self
}

export const appCalls: Knowledge['calls'] = {
  ...methodsOf(types, {
    setGlobalPrefix: setPrefix,
    enableVersioning: setVersions,
    useGlobalPipes: (call) => {
      appOf(call).pipes.push(...call.args.map(oneOf))
      return call.self
    },
  }),
  '@nestjs/core.NestFactory.create': ({ tracer, args, module, line }) => {
    const { apps } = partsOf(tracer)
    const place = `${module.path}:${line}`
    const known = apps.get(place) ?? usualApp(module.path)
    known.root ??= moduleIn(tracer, args[0], module)
    const host = routerIn(args[1])
    if (host) known.hosts.add(host)
    apps.set(place, known)
    return outside(app, { data: known })
  },
  '@nestjs/platform-express.ExpressAdapter': ({ args }) => args[0],
  ...each(`${app}.listen ${app}.init`, (call: Call) => {
    appOf(call).isServed = true
    return unknown
  }),
  // `app.useGlobalGuards(new AuthGuard(reflector))`, unless settings decide whether it stands there.
  [`${app}.useGlobalGuards`]: (call) => {
    if (call.tracer.isCertain) appOf(call).guards.push(...call.args.map(oneOf))
    return call.self
  },
  [`${app}.useGlobalInterceptors`]: (call) => {
    const given = call.args.flatMap((one) => classOf(call.tracer, one) ?? [])
    if (call.tracer.isCertain) appOf(call).interceptors.push(...given)
    return call.self
  },
  // Before Nest had one of its own, a package brought it.
  ...each('@nestjs/core.RouterModule.register nest-router.RouterModule.forRoutes', (({ tracer, args }) => {
    notePlaces(tracer, args[0], '')
    return unknown
  }) as Native),
  // `app.get(ConfigService)`
  ...each(`${app}.get ${app}.resolve`, (call: Call) => {
    const one = oneOf(call.args[0])
    if (one.is === 'type') return call.tracer.instance({ type: named(one.code.name), module: one.module })
    return settingsOf(call, one) ?? (one.is === 'outside' ? one : unknown)
  }),
  [`${app}.use`]: () => unknown,
  // `app.register(session, { cookieName })`: a plugin of Fastify
  ...methodsOf(types, {
    register: ({ tracer, self, args: [plugin = unknown, options = unknown], module }) =>
      oneOf(plugin).is === 'outside' ? tracer.call(plugin, [self ?? unknown, options], module) : unknown,
  }),
}
