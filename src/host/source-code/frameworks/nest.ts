/*
 * Turns the decorators of NestJS classes into routes and fills the contract of each with inputs,
 * sign-in and answers. Reading the modules notes which module holds a controller and which guard
 * stands before everything, while calls made on the app set prefix and versions. All of this meets
 * in one settings object kept in the tracer. Paths are put together from it when controllers are
 * read, so it has to be filled by then. The methods themselves are followed later, when the reader
 * of a route is called.
 */
import type { FunctionCode, Mark, Parameter, TypeCode } from '../code'
import type { Call, Native, Tracing } from '../program/natives'
import { isVague } from '../program/vague'
import {
  allOf,
  constant,
  itemsOf,
  type Located,
  type Module,
  membersOf,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  shaped,
  unknown,
  type Value,
} from '../program/values'
import { binary, each } from '../types/basics'
import type { Schemas } from '../types/schemas'
import { answerWith } from './answered-value'
import { express } from './express'
import type { Framework } from './framework'
import { Marks, methodOf } from './marks'
import { colons } from './path-styles'
import { joinPaths, type Reading, Routers } from './routes'
import { replyToErrors } from './script-handlers'
import { statusOf } from './status'

const style = colons()
/**
 * Decorators that make a route, by name. A mark missing here adds no route, so helpers such as
 * `HttpCode` on the same method are passed over. An event stream is fetched like any page, hence
 * GET for `Sse`.
 */
const methods: Record<string, string> = {
  Get: 'GET',
  Post: 'POST',
  Put: 'PUT',
  Patch: 'PATCH',
  Delete: 'DELETE',
  Head: 'HEAD',
  Options: 'OPTIONS',
  All: '*',
  Sse: 'GET',
}

/** What the start of the program sets for all controllers. */
interface Settings {
  /**
   * Stands before the version and before the controller's own path, with or without a leading
   * slash.
   */
  prefix: string
  isVersioned: boolean
  versionPrefix: string
  /**
   * Used where neither the method nor its controller names a version.
   */
  version?: string | undefined
  /**
   * The last class found under `APP_GUARD`; its name and source help to tell how one signs in.
   */
  guard?: Located<'type'>
  /** What the prefix does not stand before. */
  free: string[]
  /** The module of each controller, and what stands before all of a module. */
  holders: Map<TypeCode, TypeCode>
  /**
   * Filled with the whole path down to a module, parents included, so a reader needs no walk
   * upwards.
   */
  places: Map<TypeCode, string>
}

/**
 * Made on first use and then handed out again as the same object, so that what one reader or call
 * writes is seen by the others. Change it in place; a copy would be lost.
 */
function settingsOf({ found }: Tracing): Settings {
  const known = found.get('nest') as Settings | undefined
  if (known) return known
  const made: Settings = {
    prefix: '',
    isVersioned: false,
    versionPrefix: 'v',
    free: [],
    holders: new Map(),
    places: new Map(),
  }
  found.set('nest', made)
  return made
}

/**
 * Only notes, makes no routes: a controller often stands in another file than the module that
 * names it. Where two modules name the same controller, the one read later holds it.
 */
function read(tracer: Tracing, module: Module): void {
  const marks = new Marks(tracer, module)
  for (const { code } of module.types.values()) {
    const holder = marks.find(code, 'Module')
    if (!holder) continue
    noteGuard(tracer, marks, holder)
    for (const one of itemsOf(membersOf(marks.value(holder)).get('controllers'))) {
      if (one.is === 'type') settingsOf(tracer).holders.set(one.code, code)
    }
  }
}

/**
 * Needs the holders, places and app settings of the whole program, because each path is fixed here
 * and not worked out again.
 */
function readAll(tracer: Tracing, modules: readonly Module[]): void {
  for (const module of modules) {
    const marks = new Marks(tracer, module)
    for (const { code } of module.types.values()) {
      const controller = marks.find(code, 'Controller')
      if (controller) readController(tracer, module, marks, code, controller)
    }
  }
}

/** `RouterModule.register([{ path: 'admin', module: AdminModule, children: […] }])` */
function notePlaces(tracer: Tracing, value: Value | undefined, before: string): void {
  for (const one of itemsOf(value)) {
    // A bare class among `children` has no path of its own and takes that of its parent.
    if (one.is === 'type') settingsOf(tracer).places.set(one.code, before)
    const said = membersOf(one)
    const path = joinPaths(before, pathIn(said.get('path')))
    const module = oneOf(said.get('module'))
    if (module.is === 'type') settingsOf(tracer).places.set(module.code, path)
    // The path so far goes down with each level: under `admin`, a child with the path `users` is
    // placed at `admin` joined with `users`. The walk ends where there are no children to list.
    notePlaces(tracer, said.get('children'), path)
  }
}

/** `{ provide: APP_GUARD, useClass: JwtAuthGuard }` guards all that is not marked as public. */
function noteGuard(tracer: Tracing, marks: Marks, holder: Mark): void {
  for (const one of itemsOf(membersOf(marks.value(holder)).get('providers'))) {
    const provide = membersOf(one).get('provide')
    const guard = oneOf(membersOf(one).get('useClass'))
    // The token is known by the end of its path, whatever stands before it. Only a class of the
    // project counts, as its source is read later.
    if (provide?.is === 'outside' && provide.path.endsWith('APP_GUARD') && guard.is === 'type') {
      settingsOf(tracer).guard = guard
    }
  }
}

function readController(
  tracer: Tracing,
  module: Module,
  marks: Marks,
  type: TypeCode,
  controller: Mark,
): void {
  const said = marks.value(controller)
  const paths = said?.is === 'object' ? allPaths(said.members.get('path')) : allPaths(said)
  const version = said?.is === 'object' ? said.members.get('version') : undefined
  const router = Routers.of(tracer).make(style, true)
  const { holders, places } = settingsOf(tracer)
  // A controller that no module is known to hold is looked up by itself, and without a place
  // nothing is put before its path.
  const place = places.get(holders.get(type) ?? type) ?? ''
  for (const code of methodsWithin(tracer, type, module)) {
    for (const mark of code.code.marks) {
      // An own key is asked for, since a decorator named like something every object inherits,
      // such as `toString`, would otherwise pass for a route.
      if (!Object.hasOwn(methods, mark.name)) continue
      const ownVersion = marks.value(marks.find(code.code, 'Version')) ?? version
      for (const start of paths) {
        for (const path of allPaths(marks.value(mark))) {
          router.add({
            is: 'route',
            route: {
              method: methods[mark.name]!,
              path: wholePath(settingsOf(tracer), ownVersion, joinPaths(joinPaths(place, start), path)),
              module: code.scope.module,
              line: code.code.line,
              handlers: [code],
              // Runs later and once for each route, so nothing about inputs or answers is known
              // while routes are being added.
              read: (reading) => {
                readMethod(reading, marks, type, code, mark)
              },
            },
          })
        }
      }
    }
  }
}

/**
 * Order matters: prefix, version, then own path. With the prefix `api`, the version `1` and
 * `cats/:id` this gives `/api/v1/cats/:id`. A path that is free of the prefix still keeps its
 * version.
 */
function wholePath(settings: Settings, version: Value | undefined, path: string): string {
  const { prefix, isVersioned, versionPrefix } = settings
  const own = path.replace(/^\/+/, '')
  // `VERSION_NEUTRAL` stands for no version at all.
  const said = version?.is === 'outside' ? undefined : (plainTextOf(oneOf(version)) ?? settings.version)
  const part = isVersioned && said ? `${versionPrefix}${said}` : ''
  const isFree = settings.free.some((one) => fits(one, own))
  return joinPaths(joinPaths(isFree ? '/' : `/${prefix.replace(/^\//, '')}`, part), own)
}

/** `auth/*path` and `cats/(.*)` mean all below. */
const fits = (pattern: string, path: string) => {
  const [start = ''] = pattern.replace(/^\/+/, '').split(/\/?[({*:]/)
  return start.length < pattern.replace(/^\/+/, '').length ? path.startsWith(start) : path === start
}

const allPaths = (value: Value | undefined): string[] => {
  const all = value?.is === 'list' ? value.items : allOf(value)
  return all.length > 0 ? all.map(pathIn) : ['']
}

/** A controller may inherit operations from a class of the project. */
function methodsWithin(tracer: Tracing, type: TypeCode, module: Module): Located<'function'>[] {
  const own = type.methods.map((code) => methodOf(code, type, module))
  const names = new Set(own.map(({ code }) => code.name))
  // Goes up through all bases the project defines. A method declared again below replaces the
  // inherited one of that name, and a class that resolves to itself as its base is not entered
  // again.
  const inherited = type.bases.flatMap((base) => {
    const of = tracer.meanings.of({ type: base, module })
    return of.is === 'defined' && of.code !== type ? methodsWithin(tracer, of.code, of.module) : []
  })
  // Inherited methods run on the inheriting class, so `this` must mean that one and not the base.
  // A class without methods still needs such a self, which is why one is made from an empty
  // method.
  const self = own[0]?.self ?? methodOf(type.methods[0] ?? ({} as FunctionCode), type, module).self!
  return [...own, ...inherited.filter(({ code }) => !names.has(code.name)).map((one) => ({ ...one, self }))]
}

function readMethod(
  reading: Reading,
  marks: Marks,
  type: TypeCode,
  method: Located<'function'>,
  mark: Mark,
): void {
  const { tracer, contract } = reading
  const { code } = method
  // The method's own tag comes before that of its class, and only the first is kept.
  contract.tags = [
    ...new Set(
      [marks.find(code, 'ApiTags'), marks.find(type, 'ApiTags')].flatMap((one) => marks.text(one) ?? []),
    ),
  ].slice(0, 1)
  const about = membersOf(marks.value(marks.find(code, 'ApiOperation')))
  contract.summary = plainTextOf(about.get('summary'))
  contract.description = plainTextOf(about.get('description'))
  contract.operationId = plainTextOf(about.get('operationId'))
  noteSignIn(reading, marks, type, code)

  const module = method.scope.module
  // Each parameter also writes its input into the contract, so this is needed even for parameters
  // the body never uses.
  const args = code.parameters.map((parameter) => argumentFor(reading, marks, parameter, method))
  const usual = contract.method === 'POST' ? '201' : '200'
  const status = statusOf(marks.value(marks.find(code, 'HttpCode'))) ?? usual
  const said = notePromised(reading, marks, code, type)
  // Emptied first, so that errors left from another route are not taken for answers of this one.
  tracer.thrown = []
  const value = tracer.call(method, args, module)
  contract.isFollowed = true
  contract.endStatus()
  const returns = code.returns && { type: code.returns, module }
  const isSaid = returns && !isVague(unwrap(returns.type))
  // Answers are inferred only while none is noted. A declared type goes before what the body gives
  // back, as long as it says something; `Promise<void>` gives a status without a body.
  if (![...said].some((one) => one.startsWith('2')) && contract.replies.length === 0) {
    if (mark.name === 'Sse') contract.reply({ status, value, mediaType: 'text/event-stream' })
    else if (isSaid) contract.reply({ status, typed: returns })
    else if (returns && /"void"/.test(JSON.stringify(returns.type))) contract.reply({ status })
    else for (const one of allOf(value)) answerWith(contract, status)(one)
    // Something came back but no answer could be made of it, so at least the status is told.
    if (contract.replies.length === 0 && value.is !== 'unknown') contract.reply({ status })
  }
  replyToErrors(reading)
}

const unwrap = (type: NonNullable<FunctionCode['returns']>): NonNullable<FunctionCode['returns']> =>
  type.is === 'named' && /^(?:Promise|Observable)$/.test(type.name) && type.of[0] ? type.of[0] : type

/** `@ApiResponse({ status: 404 })`, `@ApiCreatedResponse({ type: User })` */
function notePromised(
  { contract, tracer }: Reading,
  marks: Marks,
  code: FunctionCode,
  type: TypeCode,
): Set<string> {
  const statuses = new Set<string>()
  const schemas = tracer.found.get('schemas') as Schemas
  // The method's marks come first, so for a status named on both the method and the class, the
  // method's words stay.
  for (const mark of [...code.marks, ...type.marks]) {
    const name = /^Api(\w*)Response$/.exec(mark.name)?.[1]
    if (name === undefined) continue
    const said = membersOf(marks.value(mark))
    // `ApiResponse` leaves an empty name and says its status as a member; `ApiCreatedResponse`
    // leaves `Created`, from which the status is found.
    const status = name ? statusOf(outside(name === 'Ok' ? 'OK' : name)) : statusOf(said.get('status'))
    if (!status || statuses.has(status)) continue
    statuses.add(status)
    const of = said.get('type')
    const one = of?.is === 'list' ? of.items[0] : of
    const schema = one && schemas.ofValue(one)
    const isMany = of?.is === 'list' || oneOf(said.get('isArray')).is === 'constant'
    const description = plainTextOf(said.get('description'))
    contract.replies.push({
      status,
      ...(description && { description }),
      ...(schema && {
        mediaType: 'application/json',
        schema: isMany ? { type: 'array', items: schema } : schema,
      }),
    })
  }
  return statuses
}

/** `const Auth = () => applyDecorators(UseGuards(JwtGuard), …)`: what the program's own decorators are made of. */
function composed(tracer: Tracing, { scope }: Marks, type: TypeCode, code: FunctionCode): string {
  const sources = [...type.marks, ...code.marks].flatMap(({ name }) => {
    const one = oneOf(tracer.names.find(scope.module, name, 'value'))
    return one.is === 'function'
      ? tracer.program.excerpt(one.scope.module.path, one.code.line, one.code.lastLine)
      : []
  })
  // Other decorators are dropped because the text is searched for words like `jwt` or `auth`,
  // which they might hold by chance.
  return sources.filter((source) => /UseGuards|SetMetadata/.test(source)).join('')
}

function noteSignIn({ contract, tracer }: Reading, marks: Marks, type: TypeCode, code: FunctionCode): void {
  if (
    marks.find(code, 'Public', 'SkipAuth', 'AllowAnonymous', 'IsPublic') ??
    marks.find(type, 'Public', 'SkipAuth')
  ) {
    // Leaves before any guard is looked at, so the global one does not count here either.
    contract.isOpen = true
    return
  }
  const guards = [...marks.all(type, 'UseGuards', 'Auth'), ...marks.all(code, 'UseGuards', 'Auth')]
  const { guard } = settingsOf(tracer)
  const names =
    JSON.stringify(guards.map(({ args }) => args)) +
    (guard?.code.name ?? '') +
    composed(tracer, marks, type, code)
  const sources = [...guards.map((mark) => oneOf(marks.value(mark))), guard].map((one) =>
    one?.is === 'type' ? tracer.program.excerpt(one.module.path, one.code.line, one.code.lastLine) : '',
  )
  // From the surest sign to the weakest: a decorator that names the scheme, then words in guards
  // and their source. `AuthGuard('jwt')` gives a bearer's token; a guard that tells nothing leaves
  // a gap.
  if (marks.find(code, 'ApiBearerAuth') ?? marks.find(type, 'ApiBearerAuth')) contract.signedIn('bearerAuth')
  else if (marks.find(code, 'ApiBasicAuth') ?? marks.find(type, 'ApiBasicAuth'))
    contract.signedIn('basicAuth')
  else if (/jwt|bearer/i.test(names + sources.join())) contract.signedIn('bearerAuth')
  else if (/basic/i.test(names)) contract.signedIn('basicAuth')
  else if (guards.length > 0 || /auth|guard/i.test(names)) contract.gaps.add('auth-unknown')
}

function argumentFor(
  { contract }: Reading,
  marks: Marks,
  parameter: Parameter,
  { code, scope: { module } }: Located<'function'>,
): Value {
  const [mark] = parameter.marks.filter(({ name }) =>
    /^(?:Param|Query|Body|Headers|Req|Request|Res|Response|Upload\w+|Ip|Session|HostParam|\w+)$/.test(name),
  )
  const typed = parameter.type && { type: parameter.type, module }
  const name = marks.text(mark)
  const pipes = JSON.stringify(mark?.args ?? [])
  const part = (input: Call['tracer']['contract']['query']): Value => {
    const one = name === undefined ? input : input.get(name)
    if (name !== undefined) {
      // A default or an optional pipe lets the request leave the value out, even if the parameter
      // itself is not optional.
      one.required = !parameter.optional && !/DefaultValuePipe|"optional"/.test(pipes)
      if (/ParseIntPipe/.test(pipes)) one.becomes({ type: 'integer' })
      else if (/ParseUUIDPipe/.test(pipes)) one.schema = { type: 'string', format: 'uuid' }
      else if (/ParseBoolPipe/.test(pipes)) one.becomes({ type: 'boolean' })
      else if (/ParseFloatPipe/.test(pipes)) one.becomes({ type: 'number' })
      else if (/ParseArrayPipe/.test(pipes))
        one.schema = { type: 'array', items: { type: /"Number"/.test(pipes) ? 'number' : 'string' } }
      else if (typed && !(typed.type.is === 'named' && typed.type.name === 'string')) {
        if (!isVague(typed.type)) one.typed ??= typed
      }
    } else if (typed && !isVague(typed.type)) one.typed ??= typed
    return { is: 'input', input: one }
  }
  switch (mark?.name) {
    case 'Param':
      return part(contract.path)
    case 'Query':
      return part(contract.query)
    case 'Headers':
      return part(contract.header)
    case 'Body':
      return part(contract.bodyAs('application/json'))
    case 'UploadedFile':
    case 'UploadedFiles': {
      // Who takes them from the request says their names.
      const takers = marks.all(code, 'UseInterceptors').flatMap((one) => allOf(marks.value(one)))
      const said = takers.flatMap((one) => (one.is === 'outside' ? [one.data as Files | undefined] : []))
      const { names, isList } = said.find(Boolean) ?? { names: ['file'], isList: false }
      // Files come as a form, which takes the place of a JSON body that an earlier parameter may
      // have asked for.
      contract.bodyTypes.delete('application/json')
      const body = contract.bodyAs('multipart/form-data')
      const schema = isList ? { type: 'array', items: binary } : binary
      for (const one of names) body.get(one).schema = schema
      return shaped(schema)
    }
    case 'Req':
    case 'Request':
      // Named as in Express, so that the knowledge borrowed from there applies to it.
      return outside('express.Request')
    case 'Res':
    case 'Response':
      return outside('express.Response')
    default:
      return unknown
  }
}

interface Files {
  names: string[]
  isList: boolean
}

/** `FileInterceptor('avatar')` and its like. */
const takesFiles =
  (isList: boolean): Native =>
  ({ args }) => {
    const [first] = args
    const names = first?.is === 'list' ? first.items.map((one) => membersOf(one).get('name')) : [first]
    const known = names.flatMap((one) => plainTextOf(one) ?? [])
    return outside('nest.files', { data: { names: known, isList } satisfies Files })
  }

/** `PartialType(NewUser)` and its like make a class of another. */
const mapped =
  (change: 'Partial' | 'Omit' | 'Pick' | 'Both'): Native =>
  ({ tracer, args }) => {
    const schemas = tracer.found.get('schemas') as Schemas
    const [first, second] = args.map((one) => schemas.resolved(schemas.ofValue(one)))
    const { properties, required, ...rest } = first ?? {}
    if (change === 'Partial') return shaped({ ...rest, properties })
    if (change === 'Both') {
      return shaped({
        type: 'object',
        properties: { ...Object(properties), ...Object(second?.properties) },
        required: [...Object(required ?? []), ...Object(second?.required ?? [])],
      })
    }
    const names = new Set(itemsOf(args[1]).map(plainTextOf))
    // Picking keeps the named properties and omitting keeps the rest: for `OmitType(User,
    // ['password'])`, `password` is named and dropped, while `id` is not named and stays.
    const isKept = (name: string) => names.has(name) === (change === 'Pick')
    const kept = Object.entries(Object(properties)).filter(([name]) => isKept(name))
    return shaped({
      ...rest,
      properties: Object.fromEntries(kept),
      required: ((required as string[]) ?? []).filter(isKept),
    })
  }

const packages = ['@nestjs/swagger', '@nestjs/mapped-types', '@nestjs/graphql']
const fromPackages = (name: string, native: Native) =>
  Object.fromEntries(packages.map((one) => [`${one}.${name}`, native]))

export const nest: Framework = {
  style,
  uses: /['"]@nestjs\/(?:common|core|swagger)['"]/,
  read,
  readAll,
  members: Object.fromEntries(
    Object.entries(express.members ?? {}).filter(([name]) => /^express\.Re(?:quest|sponse)\./.test(name)),
  ),
  calls: {
    ...Object.fromEntries(
      Object.entries(express.calls ?? {}).filter(([name]) => /^express\.Re(?:quest|sponse)\./.test(name)),
    ),
    '@nestjs/core.NestFactory.create': () => outside('nest.App', { data: true }),
    'nest.App.setGlobalPrefix': ({ tracer, args }) => {
      const settings = settingsOf(tracer)
      settings.prefix = pathIn(args[0])
      settings.free = itemsOf(membersOf(args[1]).get('exclude')).map((one) =>
        pathIn(one.is === 'object' ? one.members.get('path') : one),
      )
      return constant(null)
    },
    'nest.App.enableVersioning': ({ tracer, args, self }) => {
      const said = membersOf(args[0])
      const type = said.get('type')
      const settings = settingsOf(tracer)
      // Only versions in the address change paths, and that is also the way where no type is
      // given.
      settings.isVersioned = !type || (type.is === 'outside' && type.path.endsWith('URI'))
      settings.version = plainTextOf(said.get('defaultVersion'))
      settings.versionPrefix = plainTextOf(said.get('prefix')) ?? 'v'
      return self
    },
    '@nestjs/core.RouterModule.register': ({ tracer, args }) => {
      notePlaces(tracer, args[0], '')
      return unknown
    },
    '@nestjs/platform-express.FileInterceptor': takesFiles(false),
    ...each(
      '@nestjs/platform-express.FilesInterceptor @nestjs/platform-express.FileFieldsInterceptor',
      takesFiles(true),
    ),
    ...each('@nestjs/jwt.JwtService.sign @nestjs/jwt.JwtService.signAsync', () => shaped({ type: 'string' })),
    ...fromPackages('PartialType', mapped('Partial')),
    ...fromPackages('OmitType', mapped('Omit')),
    ...fromPackages('PickType', mapped('Pick')),
    ...fromPackages('IntersectionType', mapped('Both')),
    ...each('nest.App.get nest.App.use nest.App.useGlobalPipes', () => unknown),
  },
}
