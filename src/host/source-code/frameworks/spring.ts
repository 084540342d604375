/*
 * Reads Spring controllers from their annotations and describes routes, parameters, statuses and
 * media types. `read` first gathers what holds across the program: security, path prefixes and the
 * handlers of controller advice. `readAll` then registers the routes, because the prefix of a
 * controller may be configured in another module. What a method takes and replies is worked out
 * when its route is read, with `dialect` explaining the annotations. The traced `ResponseEntity`
 * calls build the responses that such methods return.
 */
import type { FunctionCode, Mark, TypeCode } from '../code'
import { type Call, methodsOf, type Native, type Tracing } from '../program/natives'
import { allOf, eitherOf, type Module, oneOf, plainTextOf, unknown, type Value } from '../program/values'
import { each } from '../types/basics'
import type { Framework } from './framework'
import { type Built, built, builtIn, type Dialect, noteHandlers, readMethod } from './java-controllers'
import { withMeanings, withMeaningsOf } from './java-marks'
import { settingNamed, withSettings } from './java-settings'
import { Marks, methodsOfType } from './marks'
import { joinPaths, Routers } from './routes'
import { prefixFor, readPrefixes, springPrefixes } from './spring-prefixes'
import { serveBeans, springRoutes, style } from './spring-routes'
import { noteSecurity, readSecurity, springSecurity } from './spring-security'
import { statusOf } from './status'

/**
 * `RequestMapping` is listed without a verb on purpose: it counts as a mapping in the
 * `Object.hasOwn` tests, while `verbsOf` looks for its verbs in the annotation.
 */
const mappings: Record<string, string | undefined> = {
  GetMapping: 'GET',
  PostMapping: 'POST',
  PutMapping: 'PUT',
  PatchMapping: 'PATCH',
  DeleteMapping: 'DELETE',
  RequestMapping: undefined,
}

/** The settings may put all paths below one. */
function contextPath({ program }: Tracing, { path }: Module): string {
  // A missing setting becomes an empty text, so that `||` moves on to the next name.
  const said = (name: string) => withSettings(program, settingNamed(program, name, path) ?? '')
  const context = said('server.servlet.context-path') || said('server.context-path')
  const servlet = joinPaths(context, said('spring.mvc.servlet.path') || said('server.servlet-path'))
  // The base path of WebFlux counts where neither a context path nor a servlet path is set.
  return servlet || said('spring.webflux.base-path')
}

function read(tracer: Tracing, module: Module): void {
  const marks = new Marks(tracer, module)
  for (const { code } of module.types.values()) {
    readSecurity(tracer, code, module)
    readPrefixes(tracer, code, module)
    if (marks.find(code, 'ControllerAdvice', 'RestControllerAdvice')) noteHandlers(tracer, code, module)
  }
}

/** Controllers, when all that the program says of them is known. */
function readAll(tracer: Tracing, modules: readonly Module[]): void {
  for (const module of modules) {
    const marks = new Marks(tracer, module)
    for (const { code } of module.types.values()) {
      serveBeans(tracer, code, module)
      // A copy, so the marks that `withMeanings` adds are visible to the searches below without
      // changing the code of the module.
      const type = { ...code, marks: [...withMeanings(tracer, module, code.marks)] }
      const isApi = marks.find(type, 'RestController') !== undefined
      if (isApi || marks.find(type, 'Controller')) readController(tracer, module, marks, type, isApi)
    }
  }
}

function readController(tracer: Tracing, module: Module, marks: Marks, type: TypeCode, isApi: boolean): void {
  noteHandlers(tracer, type, module)
  const router = Routers.of(tracer).make(style, true)
  router.prefix = joinPaths(contextPath(tracer, module), prefixFor(tracer, type, module))
  // The marks of the class come before the inherited ones and `find` takes the first, so its own
  // `RequestMapping` beats that of a base class.
  const around = type.marks
    .concat(inheritedMarks(tracer, type, module))
    .find(({ name }) => name === 'RequestMapping')
  for (const one of methodsOfType(tracer, type, module)) {
    const method = withMeaningsOf(tracer, one)
    const { code } = method
    // An inherited method may come from another module, so its marks are read with that module's
    // names.
    const own = new Marks(tracer, method.scope.module, type)
    // Other controllers give the name of a page.
    if (
      !isApi &&
      !own.find(code, 'ResponseBody') &&
      !own.find(type, 'ResponseBody') &&
      !/ResponseEntity/.test(JSON.stringify(code.returns ?? '')) &&
      !writesItself(code)
    )
      continue
    for (const mark of code.marks) {
      if (!Object.hasOwn(mappings, mark.name)) continue
      for (const verb of verbsOf(own, mark)) {
        // Verbs, class paths and method paths are combined: two paths on the class, one verb and
        // two paths on the method give four routes.
        for (const start of marks.paths(around, 'value', 'path')) {
          for (const path of own.paths(mark, 'value', 'path')) {
            router.add({
              is: 'route',
              route: {
                method: verb,
                path: withSettings(tracer.program, joinPaths(start, path)),
                module: method.scope.module,
                line: code.line,
                handlers: [method],
                // Runs when the route is read. It is handed `type`, the class being served, which
                // for an inherited method is not the one that declares it.
                read: (reading) => {
                  readMethod(reading, type, method, dialect)
                  noteSecurity(reading)
                },
              },
            })
          }
        }
      }
    }
  }
}

/** `void download(HttpServletResponse response)` */
const writesItself = ({ returns, parameters }: FunctionCode): boolean =>
  returns?.is === 'named' &&
  returns.name === 'void' &&
  parameters.some(
    ({ type }) => type?.is === 'named' && /^(?:HttpServlet|ServerHttp)Response$/.test(type.name),
  )

function inheritedMarks(tracer: Tracing, type: TypeCode, module: Module): Mark[] {
  // The marks of a base come before those of its own bases, so the nearest class is found first. A
  // base that is the class itself is not followed.
  return type.bases.flatMap((base) => {
    const of = tracer.meanings.of({ type: base, module })
    return of.is === 'defined' && of.code !== type
      ? [...of.code.marks, ...inheritedMarks(tracer, of.code, of.module)]
      : []
  })
}

function verbsOf(marks: Marks, mark: Mark): string[] {
  const known = mappings[mark.name]
  if (known) return [known]
  const said = marks.named(mark, 'method')
  // `method` may hold one value or a list. Of `RequestMethod.GET` the last part, `GET`, is the
  // verb.
  const names = (said?.is === 'list' ? said.items : allOf(said)).flatMap((one) =>
    one.is === 'outside' ? [one.path.split('.').at(-1)!] : [],
  )
  // A `RequestMapping` that names no verb answers to all of them.
  return names.length > 0 ? names : ['*']
}

/** What Spring fills in itself. */
const provided =
  /^(?:HttpServletRequest|HttpServletResponse|ServerHttpRequest|ServerHttpResponse|ServerWebExchange|WebRequest|NativeWebRequest|HttpSession|Principal|Authentication|Model|ModelMap|BindingResult|Errors|Locale|UriComponentsBuilder|Jwt|UserDetails|HttpMethod|RedirectAttributes|HttpHeaders|SseEmitter)$/

const dialect: Dialect = {
  // Decides where a parameter gets its value. An annotation is considered first, then the type,
  // and last the schema.
  argument(parameter, marks, reading, schema) {
    const mark = parameter.marks.find(({ name }) =>
      /^(?:PathVariable|RequestParam|RequestHeader|CookieValue|RequestBody|RequestPart|ModelAttribute|AuthenticationPrincipal|MatrixVariable|RequestAttribute|SessionAttribute)$/.test(
        name,
      ),
    )
    const type = parameter.type?.is === 'named' ? parameter.type.name : ''
    const required = oneOf(marks.named(mark, 'required'))
    // One of three signs is enough: `required = false`, a default value, or the type `Optional`.
    const isOptional =
      (required.is === 'constant' && required.value === false) ||
      marks.named(mark, 'defaultValue') !== undefined ||
      type === 'Optional'
    const said = { name: marks.text(mark, 'value', 'name'), isOptional }
    // Searching the written-out schema also finds a file nested deeper, such as in a list of
    // files.
    const isFile = JSON.stringify(schema).includes('"format":"binary"')
    switch (mark?.name) {
      case 'PathVariable':
        return { from: 'path', ...said }
      case 'RequestParam':
        return { from: isFile ? 'file' : 'query', ...said }
      case 'RequestHeader':
        return { from: type === 'HttpHeaders' ? 'nothing' : 'header', ...said }
      case 'CookieValue':
        return { from: 'cookie', ...said }
      case 'RequestBody':
        // The name is left out, because the body as a whole is the value.
        return { from: 'body', isOptional: said.isOptional }
      case 'RequestPart':
        return { from: 'file', ...said }
      case 'ModelAttribute':
        return { from: 'fields' }
      case undefined:
        break
      // The remaining annotations of the pattern, such as `AuthenticationPrincipal`, name values
      // that are not described as inputs.
      default:
        return { from: 'nothing' }
    }
    // Spring fills a `Pageable` from three query parameters, so they are noted here and the
    // parameter itself gives nothing more.
    if (type === 'Pageable') {
      for (const name of ['page', 'size']) reading.contract.query.get(name).schema = { type: 'integer' }
      reading.contract.query.get('sort').schema = { type: 'array', items: { type: 'string' } }
      return { from: 'nothing' }
    }
    if (provided.test(type)) return { from: 'nothing' }
    if (isFile) return { from: 'file' }
    // Without an annotation, a type described by reference is spread into its fields, and a simple
    // one becomes an optional query parameter.
    return { from: schema.$ref ? 'fields' : 'query', isOptional: true }
  },
  status: (_, code, marks) =>
    statusOf(marks.value(marks.find(code, 'ResponseStatus'), 'value', 'code')) ?? '200',
  consumes: (code, type, marks) => mediaOf(code, type, marks, 'consumes'),
  produces: (code, type, marks) => mediaOf(code, type, marks, 'produces'),
}

function mediaOf(code: FunctionCode, type: TypeCode, marks: Marks, name: string): string | undefined {
  // The marks of the method come first, so its media type overrides that of the class.
  for (const mark of [...code.marks, ...type.marks]) {
    if (!Object.hasOwn(mappings, mark.name)) continue
    const said = marks.named(mark, name)
    // Of a list of media types the first alone is used.
    const one = oneOf(said?.is === 'list' ? said.items[0] : said)
    // Either a text such as `"text/csv"` or a constant: `MediaType.TEXT_PLAIN_VALUE` is looked up
    // by its last part and gives `text/plain`.
    const found =
      plainTextOf(one) ?? (one.is === 'outside' ? mediaTypes[one.path.split('.').at(-1)!] : undefined)
    if (found) return found
  }
  return undefined
}

/** The constants of `MediaType`. */
export const mediaTypes: Record<string, string> = Object.fromEntries(
  Object.entries({
    APPLICATION_JSON: 'application/json',
    APPLICATION_XML: 'application/xml',
    TEXT_PLAIN: 'text/plain',
    TEXT_HTML: 'text/html',
    TEXT_EVENT_STREAM: 'text/event-stream',
    SERVER_SENT_EVENTS: 'text/event-stream',
    APPLICATION_OCTET_STREAM: 'application/octet-stream',
    APPLICATION_PDF: 'application/pdf',
    MULTIPART_FORM_DATA: 'multipart/form-data',
    APPLICATION_FORM_URLENCODED: 'application/x-www-form-urlencoded',
    IMAGE_PNG: 'image/png',
    IMAGE_JPEG: 'image/jpeg',
  }).flatMap(([name, type]) => [
    [name, type],
    [`${name}_VALUE`, type],
  ]),
)

const begin =
  (status: string): Native =>
  ({ args }) =>
    built({ status, ...(status !== '201' && args[0] && { value: args[0] }) })

/**
 * Keeps the status built so far, so `status(…).body(x)` replies with both.
 */
const withBody: Native = ({ self, args }) => built({ ...builtIn(self), value: args[0] ?? unknown })
/**
 * These calls set headers, which are not described, and must return the response so that the chain
 * goes on.
 */
const unchanged: Native = ({ self }: Call) => self

export const spring: Framework = {
  style,
  uses: /@(?:Rest)?Controller(?:Advice)?\b|org\.springframework\.web|\bRouterFunction\b|\b(?:Server)?HttpSecurity\b|\bShiroFilter/,
  read,
  readAll,
  calls: {
    ...springPrefixes,
    ...springSecurity,
    ...springRoutes,
    'ResponseEntity.ok': begin('200'),
    'ResponseEntity.created': begin('201'),
    'ResponseEntity.accepted': begin('202'),
    'ResponseEntity.noContent': begin('204'),
    'ResponseEntity.badRequest': begin('400'),
    'ResponseEntity.notFound': begin('404'),
    'ResponseEntity.unprocessableEntity': begin('422'),
    'ResponseEntity.internalServerError': begin('500'),
    'ResponseEntity.status': ({ args }) =>
      eitherOf(allOf(args[0] ?? unknown).map((one) => built({ status: statusOf(one) ?? '200' }))),
    // A value, or 404 without one.
    'ResponseEntity.of': ({ args }) => ({
      is: 'either',
      of: [built({ status: '200', value: args[0] ?? unknown }), built({ status: '404' })],
    }),
    ResponseEntity: ({ args }) => {
      // The status may be the first or a later argument, so the first one that reads as a status
      // is taken.
      const status = args.map(statusOf).find(Boolean)
      // With `(user, HttpStatus.CREATED)` the first argument is the body. With
      // `(HttpStatus.NOT_FOUND)` alone it is the status, and there is no body.
      const value: Value | undefined = args.length > 1 || !status ? args[0] : undefined
      return built({ ...(status && { status }), ...(value && { value }) } satisfies Built)
    },
    ...methodsOf(['response'], {
      body: withBody,
      ...each('build header headers contentType location cacheControl eTag allow contentLength', unchanged),
    }),
    ...each('ResponseStatusException ErrorResponseException', (({ args }: Call) =>
      built({ status: statusOf(args[0]) ?? '500' })) as Native),
  },
}
