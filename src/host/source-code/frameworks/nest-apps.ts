import { named, type TypeCode } from '../code'
import { type Call, type Knowledge, methodsOf, type Native, type Tracing } from '../program/natives'
import {
  constant,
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
} from '../program/values'
import { each } from '../types/basics'
import { joinPaths } from './routes'

// A repository may hold several programs, each with a beginning of its own and some modules that others have, too.

/** What the start of a program sets for all its controllers. */
export interface App {
  prefix: string
  isVersioned: boolean
  versionPrefix: string
  /** Those of whoever says none. */
  versions: string[]
  /** What the prefix does not stand before. */
  free: string[]
  /** The module that leads to all others, and the file that starts it. */
  root?: TypeCode | undefined
  file: string
  isServed: boolean
}

interface Parts {
  apps: Map<string, App>
  guard?: Located<'type'>
  /** The module of each controller, what each module takes in, and what stands before all of one. */
  holders: Map<TypeCode, TypeCode>
  inner: Map<TypeCode, TypeCode[]>
  places: Map<TypeCode, string>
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
})

export function partsOf({ found }: Tracing): Parts {
  const known = found.get('nest') as Parts | undefined
  if (known) return known
  const made: Parts = {
    apps: new Map(),
    holders: new Map(),
    inner: new Map(),
    places: new Map(),
    made: new Map(),
  }
  found.set('nest', made)
  return made
}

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
    if (!holders.has(one.code)) holders.set(one.code, code)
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

/** The programs that a controller answers in. */
export function appsWith(tracer: Tracing, controller: TypeCode, { path }: Module): App[] {
  const { apps, holders, inner } = partsOf(tracer)
  const all = [...apps.values()]
  const served = all.filter(({ isServed }) => isServed)
  const possible = served.length > 0 ? served : all
  if (possible.length < 2) return [possible[0] ?? usualApp()]
  const holder = holders.get(controller)
  const leadsTo = (from: TypeCode, seen = new Set<TypeCode>()): boolean =>
    from === holder ||
    (!seen.has(from) && (inner.get(from) ?? []).some((one) => leadsTo(one, seen.add(from))))
  const found = possible.filter(({ root }) => root && leadsTo(root))
  if (found.length > 0) return withoutSame(found)
  const near = ({ file }: App) => {
    const parts = path.split('/')
    const other = file.split('/')
    const end = parts.findIndex((part, index) => part !== other[index])
    return end < 0 ? parts.length : end
  }
  return possible.toSorted((one, other) => near(other) - near(one)).slice(0, 1)
}

const withoutSame = (apps: readonly App[]): App[] => [
  ...new Map(apps.map((one) => [`${one.prefix} ${one.isVersioned} ${one.versions.join()}`, one])).values(),
]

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

/** Whoever is handed an app may be followed without one: it tells nothing new where its starter has spoken. */
const types = [
  app,
  '@nestjs/common.INestApplication',
  '@nestjs/platform-express.NestExpressApplication',
  '@nestjs/platform-fastify.NestFastifyApplication',
]

const setPrefix: Native = (call) => {
  const settings = appOf(call)
  const one = oneOf(call.self)
  if (settings.prefix && !(one.is === 'outside' && one.data === settings)) return unknown
  settings.prefix = pathIn(call.args[0])
  settings.free = itemsOf(membersOf(call.args[1]).get('exclude')).map((one) =>
    pathIn(one.is === 'object' ? one.members.get('path') : one),
  )
  return constant(null)
}

const setVersions: Native = (call) => {
  const said = membersOf(call.args[0])
  const type = said.get('type')
  const settings = appOf(call)
  settings.isVersioned = !type || (type.is === 'outside' && type.path.endsWith('URI'))
  // `['1', VERSION_NEUTRAL]`: what answers without one as well is the same.
  const usual = said.get('defaultVersion')
  settings.versions = (usual?.is === 'list' ? usual.items : [usual]).flatMap((one) => plainTextOf(one) ?? [])
  settings.versionPrefix = plainTextOf(said.get('prefix')) ?? 'v'
  return call.self
}

export const appCalls: Knowledge['calls'] = {
  ...methodsOf(types, { setGlobalPrefix: setPrefix, enableVersioning: setVersions }),
  '@nestjs/core.NestFactory.create': ({ tracer, args, module, line }) => {
    const { apps } = partsOf(tracer)
    const place = `${module.path}:${line}`
    const known = apps.get(place) ?? usualApp(module.path)
    known.root ??= moduleIn(tracer, args[0], module)
    apps.set(place, known)
    return outside(app, { data: known })
  },
  ...each(`${app}.listen ${app}.init`, (call: Call) => {
    appOf(call).isServed = true
    return unknown
  }),
  '@nestjs/core.RouterModule.register': ({ tracer, args }) => {
    notePlaces(tracer, args[0], '')
    return unknown
  },
  // `app.get(ConfigService)`
  ...each(`${app}.get ${app}.resolve`, ({ tracer, args: [of] }: Call) => {
    const one = oneOf(of)
    if (one.is === 'type') return tracer.instance({ type: named(one.code.name), module: one.module })
    return one.is === 'outside' ? one : unknown
  }),
  ...each(`${app}.use ${app}.useGlobalPipes`, () => unknown),
}
