/*
 * Turns classes marked with JAX-RS annotations into routes. `read` looks at one module and notes
 * its exception mappers and application path; `readAll` works out one prefix for the program and
 * walks down from the classes with a `Path`, through methods that lead on to further resources.
 * The table of calls follows how a `Response` is put together, and may note a path too. That path
 * is shared under `jaxrs path` in `tracer.found`, and must be there before `readAll` asks for the
 * prefix.
 */
import type { FunctionCode, Parameter, TypeCode } from '../code'
import { type Call, methodsOf, type Native, type Tracing } from '../program/natives'
import { hole, type Module, oneOf, plainTextOf, unknown } from '../program/values'
import { each } from '../types/basics'
import type { Framework } from './framework'
import { type Argument, built, builtIn, type Dialect, noteHandlers, readMethod } from './java-controllers'
import { settingNamed, withSettings } from './java-settings'
import { Marks, methodsOfType } from './marks'
import { braces } from './path-styles'
import { joinPaths, type Router, Routers } from './routes'
import { mediaTypes } from './spring'
import { statusOf } from './status'

const style = braces()
const verbs = new Set(['GET', 'POST', 'PUT', 'PATCH', 'DELETE', 'HEAD', 'OPTIONS'])

function read(tracer: Tracing, module: Module): void {
  const marks = new Marks(tracer, module)
  for (const { code } of module.types.values()) {
    // The bases are searched as text, so the name is found however deep it stands in the type.
    if (/ExceptionMapper/.test(JSON.stringify(code.bases))) noteMapper(tracer, code, module)
    const application = marks.find(code, 'ApplicationPath') ?? marks.find(code, 'JaxrsApplicationBase')
    // One key serves the whole program: a later application class, or a call such as
    // `setUrlPattern`, replaces what was said before. If no path can be read, undefined is stored
    // and `rootPath` goes on to the settings.
    if (application) tracer.found.set('jaxrs path', marks.paths(application, 'value')[0])
  }
}

function readAll(tracer: Tracing, modules: readonly Module[]): void {
  const prefix = rootPath(tracer, modules)
  for (const module of modules) {
    const marks = new Marks(tracer, module)
    for (const { code } of module.types.values()) {
      const path = marks.find(code, 'Path')
      if (!path || (code.sort === 'interface' && isMarkedBelow(tracer, code))) continue
      // It asks another server.
      if (marks.find(code, 'RegisterRestClient')) continue
      noteHandlers(tracer, code, module)
      const router = Routers.of(tracer).make(style, true)
      router.prefix = prefix
      for (const start of marks.paths(path, 'value')) addResource(tracer, router, start, code, module, [])
    }
  }
}

/** Where classes say themselves where they stand, an interface above them says nothing new. */
const isMarkedBelow = ({ program }: Tracing, { name }: TypeCode): boolean =>
  program
    .building('java', name)
    .some(({ types }) =>
      [...types.values()].some(({ code }) => code.marks.some((mark) => mark.name === 'Path')),
    )

/** What answers requests may stand below a path: `<url-pattern>/api/*</url-pattern>`, or `new ServletContainer(…), "/api/*"`. */
function servletPath({ program }: Tracing, modules: readonly Module[]): string | undefined {
  for (const [path, text] of program.settings) {
    if (!path.endsWith('web.xml')) continue
    for (const [servlet] of text.matchAll(/<servlet>[\s\S]*?<\/servlet>/g)) {
      const [, name] = /<servlet-name>\s*([\w.-]+)/.exec(servlet) ?? []
      if (!name || !/ServletContainer|HttpServletDispatcher|jaxrs/i.test(servlet)) continue
      const mapped = text
        .split('<servlet-mapping>')
        .slice(1)
        .find((one) => one.includes(`<servlet-name>${name}<`))
      const [, start] = /<url-pattern>\s*([\w/-]*)\/\*/.exec(mapped ?? '') ?? []
      if (start !== undefined) return start
    }
  }
  for (const { path } of modules) {
    const source = program.excerpt(path, 1, Number.POSITIVE_INFINITY)
    const at = source.indexOf('new ServletContainer(')
    // The address has to stand within 300 characters of the constructor, which keeps the pattern
    // of another servlet much further down from being taken for it.
    const [, start] = at < 0 ? [] : (/"(\/[\w/-]*)\/\*"/.exec(source.slice(at, at + 300)) ?? [])
    if (start !== undefined) return start
  }
  return undefined
}

/** A server that the program puts together itself, and whose place it hands around. */
const placesServer = ({ program }: Tracing, modules: readonly Module[]): boolean =>
  modules.some(({ path }) => {
    const source = program.excerpt(path, 1, Number.POSITIVE_INFINITY)
    // Both signs must stand in the same file. `setContextPath(base)` counts, because the place is
    // known only when the program runs; `setContextPath("/shop")` does not.
    return (
      /\b(?:HttpServlet30?Dispatcher|ResteasyDeployment|ServletContainer)\b/.test(source) &&
      /\.setContextPath\(\s*(?!")/.test(source)
    )
  })

/** A class of the program that puts its resources together anew decides where they stand. */
const movesResources = ({ program }: Tracing): boolean =>
  program
    .building('java', 'ModelProcessor')
    .some(({ path }) => /\bResource\.builder\(/.test(program.excerpt(path, 1, Number.POSITIVE_INFINITY)))

function rootPath(tracer: Tracing, modules: readonly Module[]): string {
  const { found, program } = tracer
  if (movesResources(tracer)) return `/${hole('basePath')}`
  const setting = (...names: string[]) =>
    names.map((name) => settingNamed(program, name)).find((one) => one !== undefined)
  // The first source that says something wins: annotations and calls in the code, then settings,
  // then the servlet, then Dropwizard. An empty text counts as said, because `??` passes over
  // nothing but null and undefined.
  const said =
    (found.get('jaxrs path') as string | undefined) ??
    setting(
      'quarkus.rest.path',
      'quarkus.resteasy-reactive.path',
      'quarkus.resteasy.path',
      'spring.jersey.application-path',
    ) ??
    servletPath(tracer, modules) ??
    dropwizardPath(program)
  const context = setting('quarkus.http.root-path', 'server.servlet.context-path')
  // The hole is a last resort: a path or a context that was found is worth more than the guess
  // that the place is handed around.
  if (said === undefined && !context && placesServer(tracer, modules)) return `/${hole('basePath')}`
  return joinPaths(withSettings(program, context ?? ''), withSettings(program, said ?? ''))
}

/** `server: { applicationContextPath: /shop, rootPath: /api/* }` in the settings of Dropwizard. */
function dropwizardPath({ settings }: Tracing['program']): string | undefined {
  for (const [path, text] of settings) {
    if (!/config\.ya?ml$/.test(path)) continue
    const [context, root] = ['applicationContextPath', 'rootPath'].map(
      (name) => new RegExp(`^\\s+${name}:\\s*['"]?([\\w/-]+)`, 'm').exec(text)?.[1],
    )
    if (context || root) return joinPaths(context ?? '', root ?? '').replace(/\/$/, '')
  }
  return undefined
}

function addResource(
  tracer: Tracing,
  router: Router,
  start: string,
  type: TypeCode,
  module: Module,
  within: readonly TypeCode[],
): void {
  // Resources can lead back to each other, and without this the walk would not end. `within` holds
  // just the types on the way down to here, so one type may still be reached by two different
  // paths.
  if (within.includes(type)) return
  for (const method of methodsOfType(tracer, type, module)) {
    const { code } = method
    const marks = new Marks(tracer, method.scope.module, type)
    const path = joinPaths(start, marks.paths(marks.find(code, 'Path'), 'value')[0] ?? '')
    const verb = code.marks.find(({ name }) => verbs.has(name))
    if (verb) {
      router.add({
        is: 'route',
        route: {
          method: verb.name,
          path,
          module: method.scope.module,
          line: code.line,
          handlers: [method],
          read: (reading) => readMethod(reading, type, method, dialect),
        },
      })
    } else if (marks.find(code, 'Path') && code.returns) {
      // A path without a verb leads on to another resource.
      const next = tracer.meanings.of({ type: code.returns, module: method.scope.module })
      // A return type that does not resolve to a class of the program cannot be followed, and adds
      // no routes.
      if (next.is === 'defined') addResource(tracer, router, path, next.code, next.module, [...within, type])
    }
  }
}

/** `class NotFoundMapper implements ExceptionMapper<NotFound>` */
function noteMapper(tracer: Tracing, type: TypeCode, module: Module): void {
  // The copy carries the mark `ExceptionHandler` in place of its own marks, so that `noteHandlers`
  // can take `toResponse` for a marked handler. The type that was read stays unchanged.
  const methods = type.methods.map((code) =>
    code.name === 'toResponse'
      ? { ...code, marks: [{ name: 'ExceptionHandler', args: [], line: code.line }] }
      : code,
  )
  noteHandlers(tracer, { ...type, methods }, module)
}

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
 * Own keys are asked for, because a mark with a name like `constructor` would otherwise be found
 * on the prototype of the table.
 */
const placeOf = (parameter: Parameter) => parameter.marks.find(({ name }) => Object.hasOwn(places, name))

const dialect: Dialect = {
  argument(parameter, marks, reading) {
    const mark = placeOf(parameter)
    const isOptional = parameter.marks.every(({ name }) => !/^Not(?:Null|Blank|Empty)$/.test(name))
    if (mark) return { from: places[mark.name]!, name: marks.text(mark, 'value'), isOptional }
    if (parameter.marks.some(({ name }) => name === 'BeanParam')) {
      // The fields are written straight into the contract, so the parameter itself must count as
      // nothing; otherwise it would fall through to the end and be taken for the body.
      readBean(parameter, marks, reading)
      return { from: 'nothing' }
    }
    const isGiven = parameter.marks.some(({ name }) => /^(?:Context|Suspended|Inject)$/.test(name))
    // A parameter without any mark of a place is the body of the request, unless the server fills
    // it in.
    return { from: isGiven ? 'nothing' : 'body' }
  },
  status: (_, code, marks) => {
    const said = statusOf(marks.value(marks.find(code, 'ResponseStatus'), 'value'))
    const isNothing = code.returns?.is === 'named' && code.returns.name === 'void'
    return said ?? (isNothing ? '204' : '200')
  },
  consumes: (code, type, marks) => mediaOf(code, type, marks, 'Consumes'),
  produces: (code, type, marks) => mediaOf(code, type, marks, 'Produces'),
}

/** The fields of a bean say where they come from. */
function readBean(
  parameter: Parameter,
  _: Marks,
  { tracer, contract, route }: Parameters<Dialect['argument']>[2],
): void {
  const meaning = parameter.type && tracer.meanings.of({ type: parameter.type, module: route.module })
  if (meaning?.is !== 'defined') return
  const marks = new Marks(tracer, meaning.module)
  for (const field of meaning.code.fields) {
    const mark = field.marks.find(({ name }) => Object.hasOwn(places, name))
    const place = mark && places[mark.name]
    // Fields from a form or a file are passed over here, as are fields without a mark of a place.
    if (place !== 'path' && place !== 'query' && place !== 'header' && place !== 'cookie') continue
    const input = contract[place].get(marks.text(mark, 'value') ?? field.name)
    input.schema = undefined
    if (field.type) input.typed = { type: field.type, module: meaning.module }
  }
}

function mediaOf(code: FunctionCode, type: TypeCode, marks: Marks, name: string): string | undefined {
  // A mark on the method goes before one on its class, and of a list such as `{"application/json",
  // "text/xml"}` the first entry is used.
  const said = marks.value(marks.find(code, name) ?? marks.find(type, name), 'value')
  const one = oneOf(said?.is === 'list' ? said.items[0] : said)
  // A constant such as `MediaType.APPLICATION_JSON` is no text but a path to something outside the
  // program, so its last part is looked up in the table.
  return plainTextOf(one) ?? (one.is === 'outside' ? mediaTypes[one.path.split('.').at(-1)!] : undefined)
}

const begin =
  (status: string): Native =>
  ({ args }) =>
    built({ status, ...(status === '200' && args[0] && { value: args[0] }) })

export const jaxrs: Framework = {
  style,
  uses: /\b(?:javax|jakarta)\.ws\.rs\b|\bJaxrsApplicationBase\b|\borg\.glassfish\.jersey\.servlet\b/,
  read,
  readAll,
  calls: {
    // `environment.jersey().setUrlPattern("/api/*")`
    ...each('any.setUrlPattern any.setJerseyRootPath', (({ tracer, args, self }) => {
      const path = plainTextOf(args[0])
      if (path) tracer.found.set('jaxrs path', path.replace(/\/?\*$/, ''))
      return self
    }) as Native),
    'Response.ok': begin('200'),
    'Response.created': begin('201'),
    'Response.accepted': begin('202'),
    'Response.noContent': begin('204'),
    'Response.seeOther': begin('303'),
    'Response.notModified': begin('304'),
    'Response.serverError': begin('500'),
    'Response.status': ({ args }) => built({ status: statusOf(args[0]) ?? '200' }),
    ...methodsOf(['response'], {
      // A new value is built from the old one, so the status of `Response.status(404)` survives a
      // following `.entity(error)`.
      entity: ({ self, args }) => built({ ...builtIn(self), value: args[0] ?? unknown }),
      status: ({ self, args }) => built({ ...builtIn(self), status: statusOf(args[0]) ?? '200' }),
      ...each('build type header location cookie tag lastModified cacheControl', ({ self }: Call) => self),
    }),
    WebApplicationException: ({ args }) => {
      // The constructors take a message, a cause, a status or a whole response in different
      // places, so all arguments are searched. A response goes first, then a status, and 500 is
      // what remains.
      const status = builtIn(args.find((one) => builtIn(one)))?.status ?? args.map(statusOf).find(Boolean)
      return built({ status: status ?? '500' })
    },
  },
}
