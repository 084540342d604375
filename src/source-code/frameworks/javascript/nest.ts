/*
 * Reads a Nest program into routes and fills their contracts. read notes the providers, parts and
 * middleware of module classes, while readAll finds the apps and turns controller classes into
 * routers. A route only holds a callback, so a handler isn't traced until its route is read;
 * readMethod then gathers guards, documented answers and the handler's own replies, and corrects
 * those replies step by step. The exported framework object joins these functions with the natives
 * that stand for calls into Nest and related packages.
 */
import type { FunctionCode, Mark, Parameter, TypeCode } from '../../code'
import { takePassword } from '../../libraries/script-sessions'
import { isText } from '../../program/contract'
import { methodsOf, type Native, type Tracing } from '../../program/natives'
import { once } from '../../program/once'
import {
  allOf,
  constant,
  itemsOf,
  type Located,
  list,
  type Module,
  membersOf,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  shaped,
  type Value,
} from '../../program/values'
import { each } from '../../types/basics'
import { schemasOf } from '../../types/schemas'
import type { Framework } from '../framework'
import { sourceOf } from '../handler-code'
import { type Marked, Marks, methodOf } from '../marks'
import { colons } from '../path-styles'
import { joinPaths, type Reading, type Route, Routers } from '../routes'
import { statusOf } from '../status'
import { argumentFor, executionContext, followMethod, joinFiles, takesFiles } from './controllers'
import { express } from './express'
import {
  type App,
  appCalls,
  findApps,
  injected,
  lostControllers,
  noteModule,
  noteProviders,
  partsOf,
  placeOf,
} from './nest-apps'
import { madeBy } from './nest-crud'
import {
  believed,
  documentedAnswers,
  documentingCalls,
  noteHeaders,
  noteOthers,
  withStatus,
} from './nest-documented'
import { noteAnswer, noteGuards } from './nest-guards'
import { interceptorCalls, writeAnew } from './nest-interceptors'
import { metadataCalls } from './nest-metadata'
import { middlewareCalls, readMiddleware } from './nest-middleware'
import { fieldsOfPassword, passportCalls } from './nest-passport'
import { noteHeaders as noteTypeSent } from './response-headers'
import { contractCalls, endpointsOf, routeOf } from './ts-rest'

const style = colons()
/**
 * Lookups go through `Object.hasOwn`, so a mark called `constructor` doesn't match a property
 * inherited from Object.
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

function read(tracer: Tracing, module: Module): void {
  const marks = new Marks(tracer, module)
  for (const { code } of module.types.values()) {
    const holder = marks.find(code, 'Module')
    const about = holder ? marks.value(holder) : ownModule(tracer, marks, code)
    if (!about) continue
    // `@Module(isLarge ? largeModule() : smallModule())`
    for (const said of allOf(about).map(membersOf)) {
      // Each alternative is noted, since it isn't known which branch the program takes.
      noteProviders(tracer, code, said)
      noteModule(tracer, code, said, module)
    }
    // Only classes that proved to be modules get here, so a method called `configure` in some
    // other class isn't taken for middleware setup.
    readMiddleware(tracer, code, module)
  }
}

/** `const AppModule = (more) => Module({ …more, … })`: a mark of the program's own makes a module, too. */
function ownModule(tracer: Tracing, { scope }: Marks, type: TypeCode): Value | undefined {
  for (const { name, args } of type.marks) {
    const maker = oneOf(tracer.names.find(scope.module, name, 'value'))
    // The maker's source is searched for `Module(` before it is called, which spares tracing
    // decorators that don't mention it.
    if (maker.is !== 'function' || !/\bModule\(/.test(sourceOf(tracer, maker))) continue
    const given = args.map(({ value }) => tracer.evaluate(value, scope))
    const made = allOf(tracer.call(maker, given, scope.module)).find(
      (one) => one.is === 'outside' && one.path === 'nest.Module',
    )
    if (made?.is === 'outside') return made.args?.[0]
  }
  return undefined
}

function readAll(tracer: Tracing, modules: readonly Module[]): void {
  // What a function makes is a controller only if a module names it.
  const all = modules.flatMap((module) =>
    module.code.body.flatMap((one) => (one.is === 'type' ? [[one.code, module] as const] : [])),
  )
  const appOf = findApps(tracer)
  // The map is keyed by class, so one that is both declared at the top of a module and listed in
  // `made` is read once, with the module given in `made`.
  for (const [code, module] of new Map([...all, ...partsOf(tracer).made])) {
    const marks = new Marks(tracer, module)
    const controller = marks.whole(code).find(({ name }) => name === 'Controller')
    if (controller) readController(tracer, module, marks, code, controller, appOf(code, module))
    else if (code.marks.some(({ name }) => /Controller$/.test(name)) && code.methods.some(answers))
      lostControllers(tracer).set(module.path, code.line)
  }
}

/**
 * readAll uses this to record a class as lost if it has a mark ending in `Controller` that didn't
 * lead to Nest's own. Without an operation among its methods, such a class is passed over.
 */
const answers = ({ marks }: FunctionCode) => marks.some(({ name }) => Object.hasOwn(methods, name))

function readController(
  tracer: Tracing,
  module: Module,
  marks: Marks,
  type: TypeCode,
  controller: Mark,
  app: App,
): void {
  const said = marks.value(controller)
  const paths = said?.is === 'object' ? allPaths(said.members.get('path')) : allPaths(said)
  const version = said?.is === 'object' ? said.members.get('version') : undefined
  const router = Routers.of(tracer).make(style, app.hosts.size === 0)
  for (const host of app.hosts) host.add({ is: 'router', path: '', router })
  const place = placeOf(tracer, type)
  // The version is fixed first, as it may differ by method. Each path is then put behind the place
  // of the controller's module and each of the controller's own paths, before wholePaths adds
  // prefix and version.
  const wholeFor = (ownVersion: Value | undefined) => (path: string, method: string) =>
    paths.flatMap((start) => wholePaths(app, ownVersion, joinPaths(joinPaths(place, start), path), method))
  /** What says all of itself but who may ask. */
  const addDescribed = (route: Route, paths: readonly string[], marked: Marked) => {
    // Guards come before the route's own reading and the answer is noted last, the same order that
    // readMethod keeps.
    const read = (reading: Reading) => {
      noteGuards(reading, marks, type, marked)
      route.read(reading)
      noteAnswer(reading)
    }
    for (const path of paths) router.add({ is: 'route', route: { ...route, path, read } })
  }
  const crud = marks.find(type, 'Crud')
  // These operations have no method in the source, so they are added with an empty list of marks
  // and only what stands above the class can guard them.
  for (const route of crud ? madeBy(marks.value(crud), { module, line: crud.line }) : [])
    addDescribed(route, wholeFor(version)(route.path, route.method), { marks: [] })
  for (const code of methodsWithin(tracer, type, module)) {
    const whole = wholeFor(marks.value(marks.find(code.code, 'Version')) ?? version)
    const { line } = code.code
    const isUnnamed = !partsOf(tracer).holders.has(type)
    const at = { module: code.scope.module, line, handlers: [code], isUnnamed }
    for (const mark of marks.whole(code.code)) {
      if (/^TsRest(?:Handler)?$/.test(mark.name)) {
        for (const one of endpointsOf(marks.value(mark), code)) {
          const route = routeOf(one, at, () => [])
          addDescribed(route, whole(route.path, route.method), code.code)
        }
      }
      if (!Object.hasOwn(methods, mark.name)) continue
      const read = (reading: Reading) => {
        readMethod(reading, marks, type, code, mark)
      }
      const method = methods[mark.name]!
      for (const path of allPaths(marks.value(mark)).flatMap((one) => whole(one, method))) {
        router.add({ is: 'route', route: { ...at, method, path, read } })
      }
    }
  }
}

/** One for each version that answers there. */
function wholePaths(settings: App, version: Value | undefined, path: string, method: string): string[] {
  const { prefix, isVersioned, versionPrefix } = settings
  const own = path.replace(/^\/+/, '')
  // An entry without a method frees the path for every method. Being free drops only the prefix; a
  // version part still applies.
  const isFree = settings.free.some((one) => (one.method ?? method) === method && fits(one.path, own))
  const usual = settings.versions.length > 0 ? settings.versions : [undefined]
  // A version that is given replaces the app's defaults. One that is missing or can't be read
  // falls back to them, and since there may be several, a single entry can give more than one
  // path.
  const versions = (version?.is === 'list' ? version.items : [version]).flatMap((one) =>
    // `VERSION_NEUTRAL` stands for no version at all.
    one?.is === 'outside' ? [undefined] : (plainTextOf(oneOf(one)) ?? usual),
  )
  return versions.map((said) => {
    const part = isVersioned && said ? `${versionPrefix}${said}` : ''
    // With prefix `api`, version prefix `v` and version `1`, `users` becomes `/api/v1/users`, or
    // `/v1/users` where it is free of the prefix.
    return joinPaths(joinPaths(isFree ? '/' : `/${prefix.replace(/^\//, '')}`, part), own)
  })
}

/** `auth/*path` and `cats/(.*)` mean all below, `cats/:id` any of them. */
const fits = (pattern: string, path: string): boolean => {
  const parts = path.split('/')
  // `cats{/*path}` is written so, too.
  const all = pattern
    .replace(/^\/+/, '')
    .replace(/\{\/(\*\w*)\}$/, '/$1')
    .split('/')
  const rest = all.findIndex((one) => /(?<!\\)\*/.test(one))
  const said = rest < 0 ? all : all.slice(0, rest)
  return (
    (rest < 0 ? parts.length === said.length : parts.length >= said.length) &&
    said.every((one, index) => one.replaceAll('\\', '') === parts[index] || one.startsWith(':'))
  )
}

const allPaths = (value: Value | undefined): string[] => {
  const all = allOf(value).flatMap((one) => (one.is === 'list' ? one.items : [one]))
  // The result is never empty. One empty path stands for the root of the controller or method;
  // with an empty list, the flatMap over paths would make no route at all.
  return all.length > 0 ? all.map(pathIn) : ['']
}

/** A controller may inherit operations from a class of the project. */
function methodsWithin(tracer: Tracing, type: TypeCode, module: Module): Located<'function'>[] {
  const own = type.methods.map((code) => methodOf(code, type, module))
  const names = new Set(own.map(({ code }) => code.name))
  const inherited = type.bases.flatMap((base) => {
    // `extends CrudController(User)`: a function makes the class.
    const made = base.is === 'of-value' ? oneOf(tracer.evaluate(base.value, module.scope)) : undefined
    if (made?.is === 'type') return methodsWithin(tracer, made.code, made.module)
    const of = tracer.meanings.of({ type: base, module })
    // Comparing with `type` keeps a base that resolves to the class itself from recursing without
    // end.
    return of.is === 'defined' && of.code !== type ? methodsWithin(tracer, of.code, of.module) : []
  })
  // Inherited methods get this `self` as well, so that `this` in them means the controller and not
  // the base class. A class without methods of its own still needs one, and methodOf is given an
  // empty object just to make it.
  const self = own[0]?.self ?? methodOf(type.methods[0] ?? ({} as FunctionCode), type, module).self!
  return [...own, ...inherited.filter(({ code }) => !names.has(code.name)).map((one) => ({ ...one, self }))]
}

/**
 * Fills the contract of one operation while its route is read. The order of steps matters:
 * decorators set status and headers before the handler is traced, and everything after
 * followMethod looks at or rewrites the replies that it left.
 */
function readMethod(
  reading: Reading,
  marks: Marks,
  type: TypeCode,
  method: Located<'function'>,
  mark: Mark,
): void {
  const { contract } = reading
  const { code } = method
  // The method's tags stand before the class's, so the cut to one prefers a tag of the method.
  contract.tags = [
    ...new Set(
      [marks.find(code, 'ApiTags'), marks.find(type, 'ApiTags')].flatMap((one) => marks.text(one) ?? []),
    ),
  ].slice(0, 1)
  const about = membersOf(marks.value(marks.find(code, 'ApiOperation')))
  contract.summary = plainTextOf(about.get('summary'))
  contract.description = plainTextOf(about.get('description'))
  contract.operationId = plainTextOf(about.get('operationId'))
  const signsIn = noteGuards(reading, marks, type, code, method)

  const usual = contract.method === 'POST' ? '201' : '200'
  const status = statusOf(marks.value(marks.find(code, 'HttpCode'))) ?? usual
  noteHeaders(reading, marks, code, type)
  for (const header of marks.all(code, 'Header'))
    noteTypeSent(
      contract,
      header.args.map(({ value }) => reading.tracer.evaluate(value, marks.scope)),
    )
  // Kept before the handler is traced, because tracing may set a media type, too. If decorators
  // have already said one, sendTexts is skipped below and that type stays.
  const typeSaid = contract.mediaType
  // `@Res() response`, or a decorator of the program's own that sets one of several
  const mayBeOther =
    code.parameters.some((one) => marks.find(one, 'Res', 'Response')) ||
    (!marks.find(code, 'HttpCode') && marks.whole(code).some(({ name }) => name === 'HttpCode'))
  const described = documentedAnswers(reading, marks, code, type)
  const documented = mayBeOther ? described : withStatus(described, status)
  const args = code.parameters.map((parameter) => argumentFor(reading, marks, parameter, method))
  followMethod(reading, method, args, {
    status,
    isStream: mark.name === 'Sse',
    givesBoth: code.parameters.some(isPassedThrough),
  })
  // It is set before the handler: `@Post() order(@Res() response) { response.json(order) }`
  for (const reply of contract.replies) if (reply.isUsual && reply.status === '200') reply.status = status
  joinFiles(reading)
  const holding = believed(reading, documented)
  // One documented answer of 2xx or 3xx with a schema is enough. It then has to be noted before
  // writeAnew, so that interceptors work on the documented shape.
  const saysAll = holding.some(({ status, schema }) => schema && /^[23]/.test(status))
  // What interceptors write anew is what the handler gives, as documented.
  if (saysAll) noteOthers(reading, holding)
  notePage(reading, marks, code, status)
  // `@Get('github') @UseGuards(AuthGuard('github')) signIn() {}`: the guard sends people there.
  const isIdle = code.body.every((one) => one.is === 'return' && !one.value)
  // An empty body counts as idle, and so does one with nothing but a bare `return`. Only the reply
  // with the usual status turns into a redirect; refusals by the guard keep theirs.
  if (signsIn && isIdle && contract.method === 'GET')
    for (const reply of contract.replies) if (reply.status === status) reply.status = '302'
  // A guard for passwords takes them from the body before the handler.
  if (signsIn) takePassword(contract, fieldsOfPassword(reading.tracer) ?? [])
  writeAnew(reading, marks, type, code)
  if (typeSaid === undefined) sendTexts(reading)
  // Without a documented success the remaining answers are noted only now, after interceptors have
  // rewritten what the handler itself gives.
  if (!saysAll) noteOthers(reading, holding)
  noteAnswer(reading)
}

/** Texts are no JSON: Express sends them as pages, and Fastify as what they are. */
function sendTexts({ tracer, contract }: Reading): void {
  for (const reply of contract.replies) {
    // The type's schema is used only if the reply has none of its own. A missing media type
    // becomes an empty text, which the test below doesn't match, so such a reply is left alone.
    const { mediaType = '', value, typed, schema = typed && schemasOf(tracer).ofType(typed) } = reply
    const isOfText = isText(oneOf(value)) || (schema?.type === 'string' && !schema.format)
    // Only JSON and plain text are replaced, so a type such as `text/csv` stays. A string schema
    // with a format, such as `date-time`, doesn't count as text unless the value itself is one.
    if (isOfText && /^(?:application\/json|text\/plain)$/.test(mediaType)) reply.mediaType = textType(tracer)
  }
}
const textType = once(({ program }: Tracing) =>
  [...program.settings.values()].some((about) => about.includes('"@nestjs/platform-fastify"'))
    ? 'text/plain'
    : 'text/html',
)

/** `@Redirect('/home', 301)` and `@Render('home')` say what becomes of the answer. */
function notePage({ tracer, contract }: Reading, marks: Marks, code: FunctionCode, usual: string): void {
  const leads = marks.find(code, 'Redirect')
  const isShown = marks.find(code, 'Render') !== undefined
  if (!leads && !isShown) return
  const status = leads?.args[1] && statusOf(tracer.evaluate(leads.args[1].value, marks.scope))
  // The filter runs before splice empties the array, so refusals and other statuses are put back
  // into the same array, and only the usual reply gives way to the one added next.
  contract.replies.splice(0, Infinity, ...contract.replies.filter((one) => one.status !== usual))
  contract.reply(
    leads
      ? { status: status ?? '302' }
      : { status: usual, schema: { type: 'string' }, mediaType: 'text/html' },
  )
}

/** `@Res({ passthrough: true }) response`: some ways write an answer, and others give one back. */
const isPassedThrough = ({ marks }: Parameter): boolean =>
  marks.some(({ name, args }) => /^Res(?:ponse)?$/.test(name) && /"passthrough"/.test(JSON.stringify(args)))

/** `PartialType(NewUser)` and its like make a class of another. */
const mapped =
  (change: 'Partial' | 'Omit' | 'Pick' | 'Both'): Native =>
  ({ tracer, args }) => {
    const schemas = schemasOf(tracer)
    const [first, second] = args.map((one) => schemas.resolved(schemas.ofValue(one)))
    const { properties, required, ...rest } = first ?? {}
    // `required` is left out here, which makes every property optional.
    if (change === 'Partial') return shaped({ ...rest, properties })
    if (change === 'Both') {
      // Where both classes have a property of the same name, the second one's schema wins.
      // `Object(undefined)` is an empty object, so a missing side adds nothing.
      return shaped({
        type: 'object',
        properties: { ...Object(properties), ...Object(second?.properties) },
        required: [...Object(required ?? []), ...Object(second?.required ?? [])],
      })
    }
    const names = new Set(itemsOf(args[1]).map(plainTextOf))
    // With `id` and `name` as properties and `['id']` as the list, Pick keeps `id` and Omit keeps
    // `name`. `required` goes through the same test, so it can't name a property that was dropped.
    const isKept = (name: string) => names.has(name) === (change === 'Pick')
    const kept = Object.entries(Object(properties)).filter(([name]) => isKept(name))
    return shaped({
      ...rest,
      properties: Object.fromEntries(kept),
      required: ((required as string[]) ?? []).filter(isKept),
    })
  }

const packages = ['@nestjs/swagger', '@nestjs/mapped-types', '@nestjs/graphql']
/**
 * Registers one native under the same name in each package, so `PartialType` works alike wherever
 * it is imported from.
 */
const fromPackages = (name: string, native: Native) =>
  Object.fromEntries(packages.map((one) => [`${one}.${name}`, native]))

/**
 * From Express only the entries for requests and responses are taken over, as handlers use those
 * objects in Nest, too. In `calls` a later entry replaces an earlier one with the same key, so the
 * order of the spreads matters when a path is in two tables.
 */
export const nest: Framework = {
  style,
  uses: /['"]@nestjs\/(?:common|core|swagger)['"]/,
  isMarked: true,
  read,
  readAll,
  given: { Inject: injected },
  members: Object.fromEntries(
    Object.entries(express.members ?? {}).filter(([name]) => /^express\.Re(?:quest|sponse)\./.test(name)),
  ),
  calls: {
    ...contractCalls('nest', style, () => []),
    ...Object.fromEntries(
      Object.entries(express.calls ?? {}).filter(([name]) => /^express\.Re(?:quest|sponse)\./.test(name)),
    ),
    ...appCalls,
    ...middlewareCalls,
    ...interceptorCalls,
    ...metadataCalls,
    ...documentingCalls,
    ...passportCalls,
    // Who asks too often gets an error of its own.
    '@nestjs/throttler.ThrottlerGuard.canActivate': ({ tracer }) => {
      // The error is noted and the guard still says yes, so the refusal is recorded while tracing
      // goes on to the handler.
      tracer.thrown.push(outside('@nestjs/throttler.TooManyRequests()'))
      return constant(true)
    },
    // `return of(order)`, `firstValueFrom(answer)`
    ...each('rxjs.of rxjs.from rxjs.firstValueFrom rxjs.lastValueFrom', (({ args }) => args[0]) as Native),
    '@nestjs/common.Module': ({ args }) => outside('nest.Module', { args }),
    '@nestjs/common.applyDecorators': ({ args }) => list(args),
    '@nestjs/common.mixin': ({ args }) => args[0],
    // `new StreamableFile(rows, { type: 'text/csv' })`
    '@nestjs/common.StreamableFile': ({ tracer: { contract }, args: [, options] }) => {
      // A media type that is already set stays. Without a readable `type` option it becomes
      // `application/octet-stream`.
      contract.mediaType ??= plainTextOf(membersOf(options).get('type')) ?? 'application/octet-stream'
      return undefined
    },
    '@nestjs/platform-express.FileInterceptor': takesFiles(false),
    '@nestjs/platform-express.AnyFilesInterceptor': () =>
      outside('nest.files', { data: { names: [], isList: false } }),
    ...methodsOf([executionContext], {
      switchToHttp: ({ self }) => self,
      getRequest: () => outside('express.Request'),
      getResponse: () => outside('express.Response'),
    }),
    ...each(
      '@nestjs/platform-express.FilesInterceptor @nestjs/platform-express.FileFieldsInterceptor',
      takesFiles(true),
    ),
    ...each('@nestjs/jwt.JwtService.sign @nestjs/jwt.JwtService.signAsync', () => shaped({ type: 'string' })),
    ...fromPackages('PartialType', mapped('Partial')),
    ...fromPackages('OmitType', mapped('Omit')),
    ...fromPackages('PickType', mapped('Pick')),
    ...fromPackages('IntersectionType', mapped('Both')),
  },
}
