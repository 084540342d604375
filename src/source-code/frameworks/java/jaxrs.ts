/*
 * Turns the resource classes of JAX-RS into routes with their inputs, answers and guards. While
 * modules are read one by one and their calls are followed, exception mappers and the places of
 * servers are noted; `readAll` then needs those notes complete, because it settles the prefixes
 * from them. It first gathers every root it finds, then walks each one's methods, following those
 * that lead on to another resource. A route is added with a `read` that works out its contract
 * later, through the shared `dialect`.
 */
import type { FunctionCode, Mark, Parameter, Type, TypeCode } from '../../code'
import { methodsOf, type Native, type Tracing } from '../../program/natives'
import { type Located, type Module, oneOf, plainTextOf, unknown, type Value } from '../../program/values'
import { isTestFile } from '../../test-files'
import { each, markOf } from '../../types/basics'
import type { Framework } from '../framework'
import { Marks, meantIn, methodsOfType } from '../marks'
import { braces } from '../path-styles'
import { joinPaths, type Reading, type Router, Routers } from '../routes'
import { statusOf } from '../status'
import { archivePlace } from './archives'
import { asyncAnswers } from './async-answers'
import { settingsGiven } from './beans'
import { begunWith, built, builtError, builtIn } from './built-responses'
import { type ContractWords, keepingContracts, saying, withContract } from './contracts'
import { isNothing, readMethod } from './controllers'
import { type Argument, type Dialect, nameIn } from './dialect'
import { noteHandlers } from './exception-handlers'
import { javaFilterPlaces, readWebFilters } from './filter-places'
import { beanPlace } from './jaxrs-beans'
import { usualOfJaxrs } from './jaxrs-json'
import { hasServletAt, notePlace, rootPaths } from './jaxrs-places'
import { guardOfResource } from './jaxrs-sign-in'
import { isHiddenBy, type Root } from './jersey-matching'
import { laterValues } from './later-values'
import { asksForSignIn, opensToAll } from './marks'
import { mediaTypeIn } from './media-types'
import { requestParts } from './request-parts'
import { responseBuilders } from './response-builders'
import { changeStatuses } from './response-filters'
import { readSecurityFiles } from './security-files'
import { servletAnswers } from './servlet-answers'
import { servletRequests } from './servlet-requests'
import { javaServlets } from './servlets'
import { settingNamed } from './settings'
import { statusNumbers } from './status-numbers'
import { noteSecurity } from './who-may-call'

const style = braces()
const verbs = new Set(['GET', 'POST', 'PUT', 'PATCH', 'DELETE', 'HEAD', 'OPTIONS'])

function read(tracer: Tracing, module: Module): void {
  const marks = new Marks(tracer, module)
  for (const { code } of module.types.values()) {
    // The bases are searched as text, so the name is also found inside nested type arguments.
    if (/ExceptionMapper/.test(JSON.stringify(code.bases))) noteMapper(tracer, code, module)
    if (code.methods.some((one) => markOf(one, 'ServerExceptionMapper'))) noteHandlers(tracer, code, module)
    const application = marks.find(code, 'ApplicationPath') ?? marks.find(code, 'JaxrsApplicationBase')
    // Handing over the class lets `notePlace` collect the resources and packages that it names, so
    // that several applications in one program can each have their own start. Without a value the
    // start is empty.
    if (application) notePlace(tracer, module, marks.paths(application, 'value')[0] ?? '', code)
  }
}

/** Those of Spring answer by themselves. */
const isOfSpring = /\bspringframework\.web\b|@(?:Rest)?Controller\b/

function readAll(tracer: Tracing, named: readonly Module[]): void {
  const others = [...keepingContracts(tracer)].filter(
    ({ path }) =>
      !isTestFile(path) && !isOfSpring.test(tracer.program.excerpt(path, 1, Number.POSITIVE_INFINITY)),
  )
  // A module may be both named and keep a contract; the set keeps it from being read twice, which
  // would add its routes twice.
  const modules = [...new Set([...named, ...others])]
  readWebFilters(tracer)
  readSecurityFiles(tracer)
  // `rootPaths` filters the noted places into a list of its own when it is called, so a place
  // noted after this line has no effect on the prefixes.
  const prefixOf = rootPaths(tracer, modules)
  // Routes can't be added while this is filled: whether one root hides another's path is asked
  // with all of them at hand.
  const found: { router: Router; start: string; root: Root; type: TypeCode }[] = []
  for (const module of modules) {
    const marks = new Marks(tracer, module)
    for (const { code: written } of module.types.values()) {
      // `code` may carry marks that come from a contract, while `written` is the type as the
      // program has it. The latter is kept in `found`, where it is compared with the types that
      // others lead on to.
      const promised = withContract(tracer, written, module, contractWords)
      const code = promised?.type ?? written
      const bean = beanPlace(tracer, code, module)
      const isBean = bean !== undefined && code.sort === 'class' && !saysPlace(tracer, code, module)
      const path = marks.find(code, 'Path') ?? (promised || isBean ? saying('Path', '') : undefined)
      const isPromise = code.sort === 'interface' || code.abstract === true
      if (!path || (isPromise && isMarkedBelow(tracer, code))) continue
      // What nobody does here asks another server, or tells others how to ask this one.
      const isClient = isPromise && !promised && !isDone(tracer, code.name)
      if (isClient || marks.find(code, 'RegisterRestClient')) continue
      noteHandlers(tracer, code, module)
      const router = Routers.of(tracer).make(style, true)
      // Where the document of such an interface begins is where one of several servlets stands.
      const isPlaced = promised && hasServletAt(tracer, promised.base)
      // For an interface, the prefix is that of the module whose class answers for it, since the
      // interface may lie in a library with no server settings. The bean's address goes along to
      // help choose among several servlets.
      const start = isPlaced ? promised.base : prefixOf(answering(tracer, code) ?? module, bean)
      // What the build makes of a document begins like that, unless the program says more.
      router.prefix = start || (promised?.base ?? '')
      const before = bean ?? placeInContainer(code)
      // Where the class behind a promise can be told, its methods are walked instead, so that
      // marks on the class count. Otherwise the promise stands for itself.
      const own = (isPromise ? keeping(tracer, code, marks) : undefined) ?? { code, module }
      for (const one of marks.paths(path, 'value')) {
        const start = joinPaths(before, one)
        found.push({ router, start, root: { ...own, path: joinPaths(router.prefix, start) }, type: written })
      }
    }
  }
  const roots = found.map(({ root }) => root)
  const reached = new Set<TypeCode>()
  // Abstract types come last, because `reached` is filled while the others are walked. In the
  // other order an abstract resource would get routes at its own path before anyone knew that
  // another resource leads to it.
  const [abstract, whole] = [
    found.filter(({ type }) => type.abstract),
    found.filter(({ type }) => !type.abstract),
  ]
  for (const { router, start, root, type } of [...whole, ...abstract]) {
    // Nobody makes one by itself that others lead on to.
    if (type.abstract && reached.has(type)) continue
    // Bound to one root, this is asked again for each path below it, also for those of resources
    // that it leads on to.
    const isHidden = isHiddenBy(tracer, roots, root)
    addResource(tracer, { router, isHidden, reached }, start, root.code, root.module, [])
  }
}

/** Whether a class of the program does what an interface or an abstract class promises. */
const isDone = (tracer: Tracing, name: string, depth = 0): boolean =>
  tracer.program
    .building('java', name)
    .filter(({ path }) => !isTestFile(path))
    .flatMap(({ types }) => [...types.values()])
    .some(
      ({ code }) =>
        code.bases.some((base) => base.is === 'named' && base.name === name) &&
        ((code.sort === 'class' && !code.abstract) || (depth < 5 && isDone(tracer, code.name, depth + 1))),
    )

const contractWords: ContractWords = {
  // A contract is put into the same marks that a programmer would write, so the code that reads
  // annotations needs no second way for contracts.
  verb: (method, path) => [saying(method), saying('Path', path)],
  place: {
    path: 'PathParam',
    query: 'QueryParam',
    form: 'FormParam',
    header: 'HeaderParam',
    cookie: 'CookieParam',
  },
  rest: 'Context',
}

/** `@Component(property = { "shop.service.path=/cars" })` tells a container where to put a resource. */
const placeInContainer = ({ marks }: TypeCode): string =>
  /"[\w.]*\bpath=(\/[\w/-]*)"/.exec(JSON.stringify(marks.filter(({ name }) => name === 'Component')))?.[1] ??
  ''

/** An interface may stand far from the program that answers for it, as callers need it, too. */
const answering = ({ program }: Tracing, { sort, name }: TypeCode): Module | undefined =>
  sort === 'interface'
    ? program
        .building('java', name)
        .find(({ types }) => [...types.values()].some(({ code }) => code.sort === 'class' && !code.abstract))
    : undefined

/**
 * The class that does what an interface promises, with what is said of its address there. Of several it is the only one
 * that says who may ask.
 */
function keeping(
  tracer: Tracing,
  type: TypeCode,
  marks: Marks,
): Pick<Located<'type'>, 'code' | 'module'> | undefined {
  // Classes are matched by the simple name of a direct base; one that inherits the promise through
  // another class isn't found here.
  const found = tracer.program.building('java', type.name).flatMap((module) =>
    [...module.types.values()].flatMap(({ code }) => {
      const isKept = code.bases.some((base) => base.is === 'named' && base.name === type.name)
      return isKept && code.sort === 'class' && !code.abstract && !isTestFile(module.path)
        ? [{ code, module }]
        : []
    }),
  )
  // A mark on the class or on a single method is enough to say who may ask.
  const saying = found.filter(({ code }) =>
    [code, ...code.methods].some((one) => one.marks.some((mark) => asksForSignIn(mark) || opensToAll(mark))),
  )
  // With two classes of which one has such marks, that one is taken. If both have them, or
  // neither, the result is undefined and the caller stays with the interface.
  const [own] = found.length === 1 ? found : saying.length === 1 ? saying : []
  // The marks of the interface come first, so a plain search meets its address before that of the
  // class. Type and class are copied into a new object, which leaves the shared one as it was.
  return own && { ...own, code: { ...own.code, marks: [...meantIn(type.marks, marks), ...own.code.marks] } }
}

/** Whether a class, or what it promises, says its own address. */
const saysPlace = (tracer: Tracing, code: TypeCode, module: Module): boolean =>
  code.marks.some(({ name }) => name === 'Path') ||
  code.bases.some((type) => {
    const of = tracer.meanings.of({ type, module })
    return of.is === 'defined' && of.code !== code && saysPlace(tracer, of.code, of.module)
  })

/** Where classes say themselves where they stand, what they build on says nothing new. */
const isMarkedBelow = ({ program }: Tracing, { name }: TypeCode): boolean =>
  program
    .building('java', name)
    .some(({ types }) =>
      [...types.values()].some(
        ({ code }) =>
          code.bases.some((base) => base.is === 'named' && base.name === name) &&
          code.marks.some((mark) => mark.name === 'Path'),
      ),
    )

/**
 * Adds the routes of one resource and calls itself for those below it. `start` grows with each
 * step, while router, hiding and `reached` stay the same for the whole walk.
 */
function addResource(
  tracer: Tracing,
  to: { router: Router; isHidden(path: string): boolean; reached: Set<TypeCode> },
  start: string,
  type: TypeCode,
  module: Module,
  within: readonly TypeCode[],
): void {
  // `within` holds the types on the way here, not all that were seen: `Cars` to `Parts` to `Cars`
  // ends at the second `Cars`, yet `Parts` may still stand below two different paths.
  if (within.includes(type)) return
  for (const method of methodsOfType(tracer, type, module)) {
    const { code } = method
    // An inherited method may come from another module, and its constants have to be looked up
    // there, not in the module of `type`.
    const marks = new Marks(tracer, method.scope.module, type)
    const path = joinPaths(start, marks.paths(marks.find(code, 'Path'), 'value')[0] ?? '')
    const verb = code.marks.find(({ name }) => verbs.has(name))
    if (verb) {
      // Hiding is judged by whole addresses, so the prefix is added for the question, though the
      // route itself is stored without it.
      if (to.isHidden(joinPaths(to.router.prefix, path))) continue
      to.router.add({
        is: 'route',
        route: {
          method: verb.name,
          path,
          module: method.scope.module,
          line: code.line,
          handlers: [method],
          // Runs when the route is read, not while routes are gathered. `type` is the resource
          // that was walked, so an inherited method still gets the fields and marks of the class
          // that it answers for.
          read: (reading) => {
            readFields(reading, type, module)
            readMethod(reading, type, method, dialect)
            changeStatuses(reading)
            noteSecurity(reading, guardOfResource(reading, type, method))
          },
        },
      })
    } else if (marks.find(code, 'Path') && code.returns) {
      // A path without a verb leads on to another resource.
      const next = nextOf(tracer, method, code.returns, to.reached)
      if (next) addResource(tracer, to, path, next.code, next.module, [...within, type])
    }
  }
}

/** `Class<Cars> cars()` leads there, too, and `Object cars()` to what it makes. */
function nextOf(
  tracer: Tracing,
  method: Located<'function'>,
  returns: Type,
  reached: Set<TypeCode>,
): { code: TypeCode; module: Module } | undefined {
  const { module } = method.scope
  // `Class<Cars>` counts as `Cars`; a bare `Class` leaves no type, so the method's result has to
  // tell.
  const type = returns.is === 'named' && returns.name === 'Class' ? returns.of[0] : returns
  const next = type && tracer.meanings.of({ type, module })
  const isResource = ({ marks }: FunctionCode) => marks.some(({ name }) => name === 'Path' || verbs.has(name))
  if (next?.is === 'defined') {
    const methods = [...methodsOfType(tracer, next.code, next.module)]
    if (methods.some((one) => isResource(one.code))) {
      // The declared type is noted even if the next line picks a subclass: it is the declared one
      // that `readAll` must not add again by itself.
      reached.add(next.code)
      // An abstract type may lack what its subclass adds, so the class that the method makes is
      // preferred. If that can't be found, the declared type still serves.
      return (next.code.abstract ? madeBy(tracer, method) : undefined) ?? next
    }
  }
  return madeBy(tracer, method)
}

/** The class of what a method gives. */
function madeBy(
  tracer: Tracing,
  method: Located<'function'>,
): { code: TypeCode; module: Module } | undefined {
  // The method is followed without arguments, so a choice that depends on one may leave no class
  // to find.
  const made = oneOf(tracer.call(method, [], method.scope.module))
  const typed = made.is === 'object' ? made.type : made.is === 'instance' ? made.typed : undefined
  const meaning = typed && tracer.meanings.of(typed)
  return meaning?.is === 'defined' ? meaning : undefined
}

const pathOfServer = (address: string): string | undefined =>
  /^https?:\/\/[^/]*(\/.*?)\/?$/.exec(address)?.[1]

/** `GrizzlyHttpServerFactory.createHttpServer(URI.create("http://localhost:8080/shop/"), config)` */
const serve: Native = ({ tracer, module, args }) => {
  const start = pathOfServer(addressIn(args[0]) ?? '')
  if (start) notePlace(tracer, module, start)
  return unknown
}

/** `UriBuilder.fromUri("http://localhost/shop").port(8080).build()` */
function addressIn(value: Value | undefined, depth = 0): string | undefined {
  const one = oneOf(value)
  const said = plainTextOf(one)
  // Text ends the search at once. Beyond that, just calls to outside code are opened, and the
  // depth keeps a long chain of them from going on without end.
  if (said !== undefined || one.is !== 'outside' || depth > 5) return said
  // In the example, `build()` has no arguments, so its `self` is searched: `port(8080)` gives a
  // part without `://`, which is passed over, and its own `self` leads to `fromUri` and the
  // address.
  return [...(one.args ?? []), one.self]
    .map((part) => addressIn(part, depth + 1))
    .find((part) => part?.includes('://'))
}

/** `class NotFoundMapper implements ExceptionMapper<NotFound>` */
function noteMapper(tracer: Tracing, type: TypeCode, module: Module): void {
  // `toResponse` is given the mark of a handler on a copy of the type, so that `noteHandlers` can
  // treat a mapper like any other class with handlers.
  const methods = type.methods.map((code) =>
    code.name === 'toResponse'
      ? { ...code, marks: [{ name: 'ExceptionHandler', args: [], line: code.line }] }
      : code,
  )
  noteHandlers(tracer, { ...type, methods }, module)
}

/**
 * Used for parameters and fields alike, though `readFields` takes up four of these places and
 * leaves `form` and `file` aside.
 */
const places: Record<string, Argument['from']> = {
  PathParam: 'path',
  QueryParam: 'query',
  HeaderParam: 'header',
  CookieParam: 'cookie',
  FormParam: 'form',
  FormDataParam: 'file',
  RestPath: 'path',
  RestQuery: 'query',
  RestHeader: 'header',
  RestCookie: 'cookie',
  RestForm: 'form',
}

/**
 * `Object.hasOwn` matters as the names come from the program: an annotation called `constructor`
 * would otherwise match what each object inherits.
 */
const placeOf = (parameter: Parameter) => parameter.marks.find(({ name }) => Object.hasOwn(places, name))

/** `@Status(202)` of the program's own, where a filter sets that status for all methods with it */
const markSending = (
  { program, names }: Tracing,
  { marks }: FunctionCode,
  { module }: Marks,
): Mark | undefined =>
  marks.find(({ name }) => {
    const own = names.find(module, name, 'type')
    return (
      own?.is === 'type' &&
      own.code.marks.some((one) => one.name === 'NameBinding') &&
      program
        .building('java', 'ContainerResponseFilter')
        .map(({ path }) => program.excerpt(path, 1, Number.POSITIVE_INFINITY))
        .some((source) => source.includes('.setStatus(') && new RegExp(`\\b${name}\\b`).test(source))
    )
  })

/** `@FormDataParam("file") FormDataContentDisposition detail` has the name of the file that is sent. */
const isAboutFile = ({ type }: Parameter) => type?.is === 'named' && /ContentDisposition$/.test(type.name)

const dialect: Dialect = {
  usualJson: usualOfJaxrs,
  argument(parameter, marks, reading) {
    // The details of a file share the annotation of the file itself. Without this they would count
    // as a second file; so they end up as `nothing` further down.
    const mark = isAboutFile(parameter) ? undefined : placeOf(parameter)
    // Of values that may come several times there is always a list, if an empty one.
    const isList = parameter.type?.is === 'named' && /^(?:List|Set|SortedSet)$/.test(parameter.type.name)
    const needs = isList ? /^NotEmpty$/ : /^Not(?:Null|Blank|Empty)$/
    const isOptional = parameter.marks.every(({ name }) => !needs.test(name))
    if (mark) return { from: places[mark.name]!, ...nameIn(marks, mark, 'value'), isOptional }
    if (parameter.marks.some(({ name }) => name === 'BeanParam')) {
      // The fields of the bean go into the contract right here, so the parameter itself has
      // nothing left to add.
      readBean(parameter, reading)
      return { from: 'nothing' }
    }
    // Quarkus takes a parameter that is called like a part of the address for that part.
    if (new RegExp(`\\{\\s*${parameter.name}\\s*[:}]`).test(reading.route.path)) return { from: 'path' }
    const type = parameter.type?.is === 'named' ? parameter.type.name : ''
    if (type === 'HttpHeaders') return { from: 'header' }
    const isGiven =
      parameter.marks.some(({ name }) => /^(?:Auth|Context|Suspended|Inject)$/.test(name)) ||
      isAboutFile(parameter)
    return { from: isGiven ? 'nothing' : 'body' }
  },
  status: ({ tracer }, code, marks) => {
    const said = statusOf(
      marks.value(marks.find(code, 'ResponseStatus') ?? markSending(tracer, code, marks), 'value'),
    )
    // A status that the code names wins, whatever the method returns. Failing that, a method that
    // gives nothing answers 204, others 200.
    return said ?? (isNothing(code.returns) ? '204' : '200')
  },
  consumes: (code, type, marks) => mediaOf(code, type, marks, 'Consumes'),
  produces: (code, type, marks) => mediaOf(code, type, marks, 'Produces'),
}

function readBean({ type }: Parameter, reading: Reading): void {
  // The type is looked up from the module of the route, where the parameter is written.
  const meaning = type && reading.tracer.meanings.of({ type, module: reading.route.module })
  if (meaning?.is === 'defined') readFields(reading, meaning.code, meaning.module)
}

/**
 * `@HeaderParam("X-Shop") String shop`: fields of a bean or a resource, and of what it builds on, say where they come
 * from, and so does what it is made with.
 */
function readFields(reading: Reading, type: TypeCode, module: Module, depth = 0): void {
  const { tracer, contract } = reading
  const marks = new Marks(tracer, module, type)
  // Values handed to a constructor bear the same annotations as fields and are read in the same
  // way.
  const given = type.methods.flatMap(({ name, parameters }) => (name === 'constructor' ? parameters : []))
  for (const field of [...type.fields, ...given]) {
    const mark = field.marks.find(({ name }) => Object.hasOwn(places, name))
    const place = mark && places[mark.name]
    // Besides leaving out fields without a place, this narrows `place` to the keys by which
    // `contract` is read below.
    if (place !== 'path' && place !== 'query' && place !== 'header' && place !== 'cookie') continue
    const input = contract[place].get(marks.text(mark, 'value') ?? field.name)
    // The schema is cleared even if the field has no type; `typed` then stays as it was.
    input.schema = undefined
    if (field.type) input.typed = { type: field.type, module }
  }
  // The type itself has depth 0, so up to five levels of bases are read above it. The bound also
  // ends a circle of types.
  for (const base of depth < deepest ? type.bases : []) {
    const of = tracer.meanings.of({ type: base, module })
    if (of.is === 'defined' && of.code !== type) readFields(reading, of.code, of.module, depth + 1)
  }
}
const deepest = 5

function mediaOf(code: FunctionCode, type: TypeCode, marks: Marks, name: string): string | undefined {
  // What the method says replaces what its class says; the two aren't joined.
  return mediaTypeIn(marks.value(marks.find(code, name) ?? marks.find(type, name), 'value'))
}

/**
 * The first argument is what is sent for 200 and 202 alone. `created`, `seeOther` and
 * `temporaryRedirect` take a location there, which must not pass for a body.
 */
const begin =
  (status: string): Native =>
  ({ args }) =>
    built({ status, ...(/^20[02]$/.test(status) && args[0] && { value: args[0] }) })

/** Errors that have a status of their own, and those that are given one. */
const errors: Record<string, string | undefined> = {
  BadRequestException: '400',
  NotAuthorizedException: '401',
  ForbiddenException: '403',
  NotFoundException: '404',
  NotAllowedException: '405',
  NotAcceptableException: '406',
  NotSupportedException: '415',
  InternalServerErrorException: '500',
  ServiceUnavailableException: '503',
  ...each('WebApplicationException ClientErrorException ServerErrorException', undefined),
}

/** `new NotFoundException(Response.status(404).entity(why).build())` */
const failing =
  (name: string, usual: string | undefined): Native =>
  ({ args }) => {
    // A status fixed by the class goes first, then that of a response among the arguments, then
    // the first argument that reads as a status, as in `new WebApplicationException(why, 410)`.
    // The response is handed on in each case, so its content isn't lost.
    const response = args.map(builtIn).find(Boolean)
    return builtError(name, usual ?? response?.status ?? args.map(statusOf).find(Boolean), response)
  }

/**
 * In `calls` a later entry replaces an earlier one of the same key, so the order of the spreads
 * matters.
 */
export const jaxrs: Framework = {
  style,
  uses: /\b(?:javax|jakarta)\.ws\.rs\b|\bJaxrsApplicationBase\b|\borg\.(?:glassfish\.jersey|apache\.cxf\.jaxrs)\b|\borg\.jboss\.resteasy\.plugins\.server\b|\bServletModule\b|\bServerExceptionMapper\b|\.jersey\(\)/,
  read,
  readAll,
  standsAt: archivePlace,
  given: settingsGiven,
  requests: servletRequests ?? {},
  calls: {
    ...javaServlets,
    ...statusNumbers.calls,
    ...servletAnswers,
    ...javaFilterPlaces,
    ...laterValues,
    ...asyncAnswers,
    ...requestParts,
    ...responseBuilders,
    // `environment.jersey().setUrlPattern("/api/*")`
    ...each('any.setUrlPattern any.setJerseyRootPath', (({ tracer, args, self, module }) => {
      const path = plainTextOf(args[0])
      if (path) notePlace(tracer, module, path)
      return self
    }) as Native),
    ...each(
      'GrizzlyHttpServerFactory.createHttpServer JdkHttpServerFactory.createHttpServer JettyHttpContainerFactory.createServer SimpleContainerFactory.create NettyHttpContainerProvider.createHttp2Server NettyHttpContainerProvider.createServer',
      serve,
    ),
    // Where a server of CXF has its resources, below its servlet.
    'JAXRSServerFactoryBean.setAddress': ({ tracer, args, module, self }) => {
      const path = plainTextOf(args[0])
      // One with a server in it stands for itself.
      const isWhole = path?.includes('://')
      const servlet = isWhole ? '' : (settingNamed(tracer.program, 'cxf.path', module.path) ?? '')
      const start = isWhole ? pathOfServer(path!) : path
      if (start) notePlace(tracer, module, joinPaths(servlet, start))
      return self
    },
    // `RestResponse` is the same with a type.
    ...methodsOf(['Response', 'RestResponse'], {
      ok: begin('200'),
      created: begin('201'),
      accepted: begin('202'),
      noContent: begin('204'),
      seeOther: begin('303'),
      notModified: begin('304'),
      temporaryRedirect: begin('307'),
      notFound: begin('404'),
      serverError: begin('500'),
      // The general entry for both classes; the one for `RestResponse.status` has to follow it, or
      // its second argument would be ignored.
      status: ({ args }) => begunWith(args[0]),
    }),
    // That of the other has a phrase beside its status, and not what is sent.
    'RestResponse.status': ({ args }) => begunWith(args[0], args[1]),
    // The wrapper is dropped, so an answer shows what is in it.
    GenericEntity: ({ args }) => args[0] ?? unknown,
    ...Object.fromEntries(Object.entries(errors).map(([name, status]) => [name, failing(name, status)])),
  },
}
