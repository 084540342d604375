/*
 * Turns classes whose methods carry verb decorators into routes, and describes each route's
 * answers, arguments and sign-in once it is read. Calls that start an app leave prefixes, classes
 * and the app in the shared Places. readDecorated then adds mounts and nesting for the modules it
 * was given, and only afterwards builds routes, because readClass needs those places to be
 * complete. Each route holds a callback to readMethod, which translates the parameters, judges
 * middleware and security, follows the body and then corrects the replies. statusSet carries a
 * status from a setStatus call inside the body back to readMethod.
 */
import type { FunctionCode, Mark, Parameter, TypeCode } from '../../code'
import { boundTo } from '../../libraries/script-containers'
import { type Call, type Knowledge, methodsOf, type Native, type Tracing } from '../../program/natives'
import { Noted, once } from '../../program/once'
import {
  itemsOf,
  type Located,
  type Module,
  membersOf,
  object,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  unknown,
  type Value,
} from '../../program/values'
import { judgeHandler } from '../../sign-in/anonymous/judge'
import { waysThrough } from '../../sign-in/anonymous/ways'
import { each } from '../../types/basics'
import { handlersIn } from '../handler-code'
import { classOf, Marks, methodsOfType } from '../marks'
import { followMiddleware } from '../middleware'
import type { PathStyle } from '../path-styles'
import { joinPaths, type Reading, type Router, Routers } from '../routes'
import { statusOf } from '../status'
import { signInAs } from '../ways-to-sign-in'
import { nestRequest } from './anonymous/nest-request'
import { scripts } from './anonymous/scripts'
import { argumentFor, followMethod } from './controllers'
import { noteHeaders } from './response-headers'
import { askedBySecurity, tsoaSettings } from './tsoa-security'

// Many packages let classes answer requests by decorators, and some programs have such decorators of their own. All
// say the same in nearly the same words: a path above the class, a method and a path above each function.

const verb = /^(?:http)?(get|post|put|patch|delete|head|options|all)(?:mapping|route)?$/i
/**
 * Matched against the end of the name for `controller`, so `JsonController` and `RestController`
 * count, but against the whole name for the other words. The decorator found this way gives the
 * path of the class.
 */
const holder = /controller$|^(?:route|path|prefix|resource|api)$/i
/** These need nothing above the class. */
const bare = /^(?:@loopback\/rest|@foal\/core)$/

/** The paths at which a program mounts its controllers when it starts. */
interface Places {
  /** For all of which nothing else is said. */
  prefix: string
  /**
   * Looked up before `prefix`. A class listed here with an empty text stays at the root, since
   * readClass falls back only where there is no entry.
   */
  of: Map<TypeCode, string>
  /** What the class above says that it stands in: `@ChildControllers([new UserController()])` */
  above: Map<TypeCode, { type: TypeCode; path: string }>
  /** They are added to an app that is there already. */
  to?: Router
}

/**
 * notePlace, starts, noteChildren and mounted change this object in place, and readClass reads it.
 * They work together only because the same tracer gets the same object back.
 */
const placesOf = once((): Places => ({ prefix: '', of: new Map(), above: new Map() }))

/** `[UserController, …]`, or the names of files. */
function notePlace(tracer: Tracing, prefix: string, controllers: Value | undefined): void {
  // Classes in the list get the prefix for themselves. If the list is empty or holds anything but
  // classes, such as file names, the prefix also becomes the general one. The first general prefix
  // that isn't empty stays, so a later call can't replace it.
  const places = placesOf(tracer)
  const types = itemsOf(controllers).map(oneOf)
  for (const one of types) if (one.is === 'type') places.of.set(one.code, prefix)
  if (types.length === 0 || types.some(({ is }) => is !== 'type')) places.prefix ||= prefix
}

/**
 * One argument means that the call makes the app: `createExpressServer(options)`. With more, the
 * first is an app that exists already, so the routes go behind it and the call gives that app
 * back. The options are the last argument in both cases.
 */
const starts =
  (style: PathStyle): Native =>
  ({ tracer, args }: Call) => {
    const said = membersOf(args.at(-1))
    notePlace(tracer, pathIn(said.get('routePrefix')), said.get('controllers'))
    // Only the first app is kept: readClass puts the routes of all classes it reads into one
    // place, whichever call named them.
    if (args.length > 1) placesOf(tracer).to ??= Routers.of(tracer).behind(args[0], style)
    return args.length > 1 ? args[0] : outside('decorated.App')
  }

/** `this.setStatus(201)`, whatever happens then: what is given back is sent with it. */
const statusSet = new Noted<string>()

/** `return this.json(order, 201)`, `return this.notFound()` */
const results: Record<string, string> = {
  json: '200',
  ok: '200',
  created: '201',
  redirect: '302',
  badRequest: '400',
  notFound: '404',
  conflict: '409',
  internalServerError: '500',
  statusCode: '200',
}

/**
 * What these calls do when a followed body reaches them. The tsoa ones leave notes for readMethod,
 * while those of BaseHttpController write a reply into the contract at once.
 */
export const decoratedCalls = (style: PathStyle): Knowledge['calls'] => ({
  ...each(
    'routing-controllers.createExpressServer routing-controllers.createKoaServer routing-controllers.useExpressServer routing-controllers.useKoaServer',
    starts(style),
  ),
  // `this.setStatus(404)`
  'tsoa.Controller.setStatus': ({ tracer, args: [status = unknown] }) => {
    const said = statusOf(status)
    // A 2xx status replaces the usual one of the method, but only where the call surely runs.
    // Everything else counts as a thrown error: `setStatus(404)` adds `{ status: 404 }`, and so
    // does a 2xx status within an uncertain branch, as an outcome of its own beside the usual
    // reply.
    if (said && /^2/.test(said) && tracer.isCertain) statusSet.set(tracer, said)
    else if (said) tracer.thrown.push(object([['status', status]]))
    return unknown
  },
  'tsoa.Controller.setHeader': ({ tracer, args }) => {
    noteHeaders(tracer.contract, args)
    return unknown
  },
  ...methodsOf(
    ['inversify-express-utils.BaseHttpController'],
    Object.fromEntries(
      Object.entries(results).map(([name, usual]): [string, Native] => [
        name,
        ({ tracer, args }) => {
          // The body is the first argument, except that `created(location, order)` has it second
          // and `redirect` and `statusCode` have none. `json(order, 201)` replies with 201 and
          // `json(order)` with 200. A `statusCode` that can't be read becomes `default`.
          const [first, second] = args
          const isStatus = name === 'statusCode'
          const value = name === 'created' ? second : isStatus || name === 'redirect' ? undefined : first
          const status = isStatus ? statusOf(first) : name === 'json' ? (statusOf(second) ?? usual) : usual
          tracer.contract.reply({ status: status ?? 'default', ...(value && { value }) })
          return unknown
        },
      ]),
    ),
  ),
  // `new InversifyExpressServer(container, null, { rootPath: '/api' })`
  'inversify-express-utils.InversifyExpressServer': ({ tracer, args }) => {
    // Without a list of controllers notePlace takes `rootPath` as the general prefix, so it holds
    // for each class that has no place of its own.
    notePlace(tracer, pathIn(membersOf(args[2]).get('rootPath')), undefined)
    return outside('decorated.App')
  },
})

const ofKoa = /^(?:egg$|@eggjs\/|@midwayjs\/)/

/** Finds the classes; those of a framework with a reader of its own are not meant. */
export const readDecorated =
  (style: PathStyle, isKoa = false) =>
  (tracer: Tracing, modules: readonly Module[]): void => {
    const marked = modules.flatMap((module) =>
      [...module.types.values()].map(({ code }) => ({ code, module, marks: new Marks(tracer, module) })),
    )
    // Mounts and children are noted in loops of their own before any class is read, since a class
    // may be mounted or nested by one that comes later in the list.
    for (const { code, marks } of marked) {
      // `@Configuration({ mount: { '/rest': [UserController] } })`
      for (const [path, all] of membersOf(
        membersOf(marks.value(marks.find(code, 'Configuration'))).get('mount'),
      ))
        notePlace(tracer, path, all)
    }
    for (const { code, marks } of marked) noteChildren(tracer, code, marks)
    for (const { code, module, marks } of marked) {
      // One koa decorator on the class is enough. A reader made with `isKoa` and one made without
      // it share the classes between them, so that none is read twice.
      const isOfKoa = code.marks.some(({ name }) => ofKoa.test(packageOf(module, name)))
      if (isOfKoa === isKoa) readClass(tracer, style, module, code, marks)
    }
  }

/** Classes that stand in others are named above those, mostly as things that are made there. */
function noteChildren(tracer: Tracing, type: TypeCode, marks: Marks): void {
  // Notes the path of the outer class for each child, without what stands above that class in
  // turn; startAbove adds this later. If two classes name the same child, the last one read wins.
  const { above } = placesOf(tracer)
  const controller = type.marks.find(({ name }) => holder.test(name))
  const said = controller && marks.value(controller)
  const named = marks.value(marks.find(type, 'ChildControllers')) ?? membersOf(said).get('children')
  for (const one of named?.is === 'list' ? named.items : [named]) {
    const child = classOf(tracer, one)?.code
    if (child) above.set(child, { type, path: pathSaid(said) })
  }
}

/**
 * Climbs from a class to the outermost one and joins their paths from the outside in: a child of
 * `/users` within `/admin` starts with both. The depth ends the climb after ten steps, as classes
 * that name each other would otherwise recurse without end.
 */
function startAbove({ above }: Pick<Places, 'above'>, type: TypeCode, depth = 0): string {
  const one = above.get(type)
  return one && depth < 10 ? joinPaths(startAbove({ above }, one.type, depth + 1), one.path) : ''
}

function readClass(tracer: Tracing, style: PathStyle, module: Module, type: TypeCode, marks: Marks): void {
  const above = type.marks.find(({ name }) => holder.test(name))
  const isAnswering = ({ name }: Mark) => verb.test(name) || /^HTTPMethod$/i.test(name)
  const methods = [...methodsOfType(tracer, type, module)].filter(({ code }) => code.marks.some(isAnswering))
  const [first] = methods.flatMap(({ code }) => code.marks.filter(isAnswering))
  if (!first || type.abstract || (!above && !bare.test(packageOf(module, first.name)))) return
  const names = [above, first].flatMap((one) => (one ? [one.name] : []))
  if (names.some((name) => isForeign(tracer, module, name))) return
  const said = above && marks.value(above)
  const places = placesOf(tracer)
  const start = joinPaths(startAbove(places, type), pathSaid(said))
  // True if the class or verb decorator is imported from a module of the program itself. Only then
  // does the search for an open place in mounted make sense.
  const isOwn = names.some((name) => tracer.names.moduleAt(packageOf(module, name), module))
  // The nearest source wins: the place noted for this class, the general prefix, the tsoa
  // settings, and last the place where a program mounts its own routers.
  const place =
    places.of.get(type) ??
    (places.prefix || settled(tracer, module) || (isOwn ? mounted(tracer, places) : ''))
  const router = places.to ?? Routers.of(tracer).make(style, true)
  for (const method of methods) {
    for (const mark of method.code.marks.filter(isAnswering)) {
      const about = membersOf(marks.value(mark))
      // From the outside in: the place `/api`, the class path `/users` and the verb's `/:id` make
      // `/api/users/:id`.
      const path = joinPaths(joinPaths(joinPaths('/', place), start), pathSaid(marks.value(mark)))
      // The verb comes from the decorator's name, so `GetMapping` gives `GET`. `HTTPMethod` has
      // none in its name, and there the `method` setting is asked.
      const name = verb.exec(mark.name)?.[1] ?? lastWord(about.get('method'))
      // `@GET() @route('/list')`
      const own = method.code.marks.filter((one) => /^(?:route|path)$/i.test(one.name))
      // Each separate path decorator makes a route of its own. Without one, the single empty text
      // keeps the loop running once, and the path stays as it is.
      for (const rest of own.length > 0 ? own.map((one) => pathSaid(marks.value(one))) : [''])
        router.add({
          is: 'route',
          route: {
            method: /^all$/i.test(name) ? '*' : name.toUpperCase(),
            path: joinPaths(path, rest),
            module: method.scope.module,
            line: method.code.line,
            handlers: [method],
            // The body isn't followed while routes are collected; that waits until somebody reads
            // the route.
            read: (reading) => {
              readMethod(reading, marks, type, method)
            },
          },
        })
    }
  }
}

/** `'/users'`, or `{ path: '/users' }` under one of its names. */
function pathSaid(value: Value | undefined): string {
  // A plain text has no members and is read as the path itself. Among members the first name found
  // in the order of the list counts, so `path` goes before `prefix`.
  const said = membersOf(value)
  return said.size > 0
    ? pathIn(['path', 'basePath', 'prefix', 'route', 'url'].map((name) => said.get(name)).find(Boolean))
    : pathIn(value)
}

/** `HTTPMethodEnum.GET`, or the word itself. */
const lastWord = (value: Value | undefined): string => {
  const one = oneOf(value)
  return plainTextOf(one) ?? (one.is === 'outside' ? one.path.split('.').at(-1)! : 'get')
}

/**
 * Compares both names of an import, so a renamed decorator is found too. One declared in the same
 * module gives an empty text, which none of the package patterns match.
 */
const packageOf = ({ code }: Module, name: string): string =>
  code.imports.find(({ local, imported }) => local === name || imported === name)?.from ?? ''

/** A decorator of another framework, or made of one of it. */
function isForeign(tracer: Tracing, module: Module, name: string): boolean {
  // Looks one step further than the import: if the decorator comes from a module of the program,
  // the imports of that module count as well.
  const from = packageOf(module, name)
  const other = tracer.names.moduleAt(from, module)
  const all = [from, ...(other?.code.imports.map((one) => one.from) ?? [])]
  return all.some((one) => one.startsWith('@nestjs/'))
}

/** Some say it in the settings of the tool that makes their routes. */
function settled(tracer: Tracing, module: Module): string {
  const { routes, spec } = tsoaSettings(tracer, module) ?? {}
  const said = routes?.basePath ?? spec?.basePath
  return typeof said === 'string' ? said : ''
}

/**
 * A program with decorators of its own puts the router of each class somewhere in a loop: what stands before the path of
 * the class is the same for all.
 */
function mounted(tracer: Tracing, places: Places): string {
  // Two or more open places would leave it unclear which one holds the classes, so only a single
  // one is taken. Keeping it in `places.prefix` lets the following classes find it without asking
  // again.
  const found = Routers.of(tracer).openPlaces()
  places.prefix = found.length === 1 ? found[0]! : ''
  return places.prefix
}

/**
 * The first match decides, whatever the case of the letters: `QueryParams` becomes `Query` and
 * `RequestBody` becomes `Body`.
 */
const kinds: [RegExp, string][] = [
  [/^(?:http|request|path)?params?$|^path$/i, 'Param'],
  [/^(?:http|request)?quer(?:y|ies)(?:params?)?$/i, 'Query'],
  [/^(?:http|request)?body(?:params?)?$/i, 'Body'],
  [/^(?:http|request)?headers?(?:params?)?$/i, 'Headers'],
  [/^(?:req|request|httprequest)$/i, 'Req'],
  [/^(?:res|response|httpresponse)$/i, 'Res'],
]

/** In the words of those that the shared reader knows. */
function usual(parameter: Parameter, index: number): Parameter {
  // Parameters without decorators go by their position: the first is the request, the second the
  // response. From index 2 on they stay as they are, which readMethod uses to switch this off.
  const byPlace = ['Req', 'Res'][index]
  if (parameter.marks.length === 0)
    return byPlace ? { ...parameter, marks: [{ name: byPlace, args: [], line: 0 }] } : parameter
  const marks = parameter.marks.flatMap((mark): Mark[] => {
    const name = kinds.find(([words]) => words.test(mark.name))?.[1]
    if (!name) return []
    const isOne = mark.args.length === 0 && /^(?:Param|Query|Headers)$/.test(name) && !/s$/i.test(mark.name)
    const own = [{ value: { is: 'text' as const, value: parameter.name } }]
    return [{ ...mark, name, args: isOne ? own : mark.args }]
  })
  return { ...parameter, marks }
}

function readMethod(reading: Reading, marks: Marks, type: TypeCode, method: Located<'function'>): void {
  const { contract } = reading
  const { code } = method
  // As soon as one parameter is decorated, position says nothing about the others. The index 2
  // then keeps `usual` from taking an undecorated one for the request or response.
  const isMarked = code.parameters.some((one) => one.marks.length > 0)
  const parameters = code.parameters.map((one, index) => usual(one, isMarked ? 2 : index))
  const args = parameters.map((one) => argumentFor(reading, marks, one, method))
  const before = middlewareOf(reading, marks, type, code)
  const isTsoa = isOfTsoa(reading, type)
  const secured = securityOf(marks, type, code)
  // Security of tsoa becomes a guard. Otherwise the words of the decorators decide, but not if
  // there is middleware and no security: then judgeMethod finds out from the code itself.
  if (isTsoa && secured.length > 0) contract.guards.push(askedBySecurity(reading, secured))
  // `@Middlewares(log) @Security('jwt')`
  else if (before.length === 0 || secured.length > 0) noteSignIn(reading, type, code)
  if (before.length > 0) judgeMethod(reading, before, { ...method, code: { ...code, parameters } })
  const said = marks.value(marks.find(code, 'HttpCode', 'SuccessResponse', 'Status'))
  const isNothing = isTsoa && /"void"/.test(JSON.stringify(code.returns ?? ''))
  const status = statusOf(said) ?? (isNothing ? '204' : '200')
  // Must be emptied before the body is followed, or a status set by a method read earlier would be
  // taken for this one.
  statusSet.set(reading.tracer, undefined)
  followMethod(reading, method, args, { status })
  const set = statusSet.in(reading.tracer)
  // Only replies with the usual status change: with 200 as usual and `setStatus(201)`, the 200
  // becomes 201 and a 404 stays. Middleware is followed after this, so its replies keep their
  // status.
  if (set) for (const reply of contract.replies) if (reply.status === status) reply.status = set
  if (isTsoa) noteRefusals(reading, marks, type, code)
  const given = ['express.Request', 'express.Response', 'express.NextFunction']
  for (const one of before)
    followMiddleware(reading, one, undefined, () => given.map((name) => outside(name)))
  if (contract.security.size > 0) contract.gaps.delete('auth-unknown')
}

const isOfTsoa = ({ route }: Reading, { marks }: TypeCode): boolean =>
  marks.some(({ name }) => /^@?tsoa\b/.test(packageOf(route.module, name)))

/** What a method says of that takes the place of what its class says. */
function securityOf(marks: Marks, type: TypeCode, code: FunctionCode): (Value | undefined)[] {
  const teller = marks.find(code, 'Security', 'NoSecurity') ? code : type
  return marks.all(teller, 'Security').map((one) => marks.value(one))
}

/** `@Security('jwt')` refuses all others, and `@Response(409, 'Taken')` tells of more errors. */
function noteRefusals({ contract }: Reading, marks: Marks, type: TypeCode, code: FunctionCode): void {
  // Runs after the body was followed, so a reply already found there, perhaps with a value, isn't
  // doubled by a bare status.
  const told = [type, code].flatMap((one) => marks.all(one, 'Response').map((mark) => marks.value(mark)))
  for (const status of [...told.map(statusOf), securityOf(marks, type, code).length > 0 ? '401' : undefined])
    if (status && !contract.replies.some((reply) => reply.status === status))
      contract.replies.push({ status })
}

const standsBefore = /^(?:class)?middlewares?$|^use(?:before|middlewares?)?$/i

/** What stands in a mark beside an address. */
const besidePath = ({ name, args }: Mark) =>
  standsBefore.test(name) ? args : holder.test(name) || verb.test(name) ? args.slice(1) : []

/** `@Middleware([isSignedIn])`, `@httpGet('/', isSignedIn)`, `@UseBefore(SignedIn)`: functions, or classes that have one. */
function middlewareOf({ tracer }: Reading, marks: Marks, type: TypeCode, code: FunctionCode): Value[] {
  // Class decorators come before those of the method, and this order is kept when the functions
  // are judged and followed. Plain objects are dropped, since they are settings and can't answer a
  // request.
  return [...type.marks, ...code.marks]
    .flatMap((mark) => besidePath(mark))
    .flatMap(({ value }) => handlersIn([tracer.evaluate(value, marks.scope)]))
    .filter(({ is }) => is !== 'object')
    .map((one) => {
      // `@httpGet('/', TYPES.SignedIn)` names what a container has there.
      const found = classOf(tracer, one) ?? boundTo(tracer, one)
      if (!found) return one
      // A class has to be made first to reach its function. `use` is taken if it is a function,
      // otherwise whatever `handler` gives.
      const self = tracer.call(found, [], found.module)
      return ['use', 'handler']
        .map((name) => tracer.member(self, name, found.module))
        .reduce((first, other) => (first.is === 'function' ? first : other))
    })
}

/** What middleware and the method do with an anonymous request. */
function judgeMethod(
  { tracer, contract, path }: Reading,
  before: Value[],
  method: Located<'function'>,
): void {
  // The request needs a concrete path, so `/users/:id` is asked as `/users/1`. The method stands
  // last, behind everything that could refuse the request before it.
  const ways = waysThrough(tracer, {
    language: scripts,
    handOver: nestRequest(() => unknown, new Set()),
    asked: { method: contract.method, path: path.replace(/\{[^}]*\}|:\w+/g, '1') },
    functions: [...before, method],
    hasHandler: true,
  })
  contract.guards.push(judgeHandler(tracer, scripts, ways))
}

/**
 * A guess from words, for want of code to follow. Path and verb decorators are left out, as an
 * address like `/auth/login` would otherwise look like a demand to sign in.
 */
function noteSignIn({ contract }: Reading, type: TypeCode, code: FunctionCode): void {
  const isPath = ({ name }: Mark) => holder.test(name) || verb.test(name)
  const said = [...type.marks, ...code.marks].filter((one) => !isPath(one))
  const words = JSON.stringify(said.map(({ name, args }) => [name, args]))
  if (/auth|jwt|secur|permission|guard|roles?\b|scope/i.test(words)) signInAs(contract, words)
}
