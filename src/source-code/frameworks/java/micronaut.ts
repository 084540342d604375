/*
 * Reads the controllers of Micronaut into routes, and supplies what is needed to understand their
 * parameters, statuses and responses. `read` goes through the types of a module, noting filters
 * and error handlers on the way, and adds a route for each path of a verb annotation. What a route
 * takes and gives back is worked out later, when its own `read` callback runs: that hands the
 * method to `readMethod` together with `dialect`, and then notes who may call it. The calls at the
 * end turn response builders into statuses and values.
 */
import type { FunctionCode, Mark, TypeCode } from '../../code'
import type { Native, Tracing } from '../../program/natives'
import { type Module, oneOf, type Value } from '../../program/values'
import { respelled } from '../../types/basics'
import type { Framework } from '../framework'
import { Marks, methodsOfType } from '../marks'
import { braces, type PathStyle } from '../path-styles'
import { joinPaths, Routers } from '../routes'
import { statusOf } from '../status'
import { settingsGiven } from './beans'
import { begunWith, built, builtError } from './built-responses'
import { saying } from './contracts'
import { readMethod } from './controllers'
import { type Argument, type Dialect, nameIn } from './dialect'
import { noteHandlers } from './exception-handlers'
import { mediaTypeIn } from './media-types'
import { guardOfMicronaut, readFilter } from './micronaut-security'
import { requestParts } from './request-parts'
import { responseBuilders } from './response-builders'
import { settingNamed, withSettings } from './settings'
import { noteSecurity } from './who-may-call'

const simple = braces()
/** `/users{?page,size}` names what may stand in the query. */
const style: PathStyle = {
  forms: (path) => {
    // The query part is dropped and a placeholder with an operator becomes a segment of its own:
    // `/cars{/id}{?page}` turns into `/cars/{id}`.
    const plain = path.replace(/\{\?[^}]*\}/g, '').replace(/\{[+/#.](\w+)\}/g, '/{$1}')
    // The lookbehind wants a character before the slashes, so `/cars/` becomes `/cars` while a
    // lone `/` stays.
    return simple.forms(plain.replace(/(?<=.)\/+$/, ''))
  },
}
/**
 * `/cars{?page,size*}` gives `page` and `size`; the star is taken off so that names compare equal
 * to those of parameters.
 */
const queryNames = (path: string) =>
  [...path.matchAll(/\{\?([^}]*)\}/g)].flatMap(([, names]) => names!.replace(/\*/g, '').split(','))

const verbs: Record<string, string> = {
  Get: 'GET',
  Post: 'POST',
  Put: 'PUT',
  Patch: 'PATCH',
  Delete: 'DELETE',
  Head: 'HEAD',
  Options: 'OPTIONS',
}

function read(tracer: Tracing, module: Module): void {
  const marks = new Marks(tracer, module)
  for (const { code } of module.types.values()) {
    // Filters and exception handlers need not be controllers, so both are read before the check
    // below skips all other types.
    readFilter(tracer, code, module)
    if (handledBy(code)) noteHandlers(tracer, withHandler(code), module)
    const controller = marks.find(code, 'Controller')
    if (!controller) continue
    noteHandlers(tracer, withHandlers(code), module)
    const router = Routers.of(tracer).make(style, true)
    const said = settingNamed(tracer.program, 'micronaut.server.context-path', module.path) ?? ''
    router.prefix = withSettings(tracer.program, said, module.path)
    const start = marks.paths(controller, 'value')[0] ?? ''
    for (const method of methodsOfType(tracer, code, module)) {
      // A method may be declared in another module than its controller, so its annotations are
      // resolved from where it stands, while settings go by the file of the controller.
      const own = new Marks(tracer, method.scope.module, code)
      for (const mark of method.code.marks) {
        if (!Object.hasOwn(verbs, mark.name)) continue
        for (const path of own.paths(mark, 'value', 'uri', 'uris')) {
          router.add({
            is: 'route',
            route: {
              method: verbs[mark.name]!,
              path: withSettings(tracer.program, joinPaths(start, path), module.path),
              module: method.scope.module,
              line: method.code.line,
              handlers: [method],
              read: (reading) => {
                readMethod(reading, code, method, dialect)
                noteSecurity(reading, guardOfMicronaut(reading))
                // Nothing to give back means that there is no such thing.
                const { returns } = method.code
                if (returns?.is === 'named' && /^(?:Optional|Maybe|Mono)$/.test(returns.name)) {
                  reading.contract.replies.push({ status: '404' })
                }
              },
            },
          })
        }
      }
    }
  }
}

/** `@Error(exception = NotFound.class)` */
const withHandlers = (type: TypeCode): TypeCode => ({
  ...type,
  methods: type.methods.map((code) => ({
    ...code,
    marks: code.marks.map(
      (mark): Mark => (mark.name === 'Error' ? { ...mark, name: 'ExceptionHandler' } : mark),
    ),
  })),
})

/** `class NotFoundHandler implements ExceptionHandler<NotFound, HttpResponse<?>>` */
const handledBy = ({ bases }: TypeCode): boolean =>
  bases.some((base) => base.is === 'named' && base.name === 'ExceptionHandler')

/** Its method takes the request first, and then the error. */
const withHandler = (type: TypeCode): TypeCode => ({
  ...type,
  methods: type.methods.map((code) => {
    // The two parameters trade places and the marks are replaced as a whole. A `handle` with fewer
    // than two parameters is left as it is.
    const [request, error] = code.parameters
    return code.name === 'handle' && request && error
      ? { ...code, parameters: [error, request], marks: [saying('ExceptionHandler')] }
      : code
  }),
})

const places: Record<string, Argument['from']> = {
  PathVariable: 'path',
  QueryValue: 'query',
  Header: 'header',
  CookieValue: 'cookie',
  Body: 'body',
  Part: 'file',
}

const dialect: Dialect = {
  usualJson: () => ({ omits: 'empty' }),
  // The first rule that fits decides, so the order matters: an annotation, then the type, the
  // placeholders of the path, the schema and at last the HTTP method.
  argument(parameter, marks, reading, schema) {
    const type = parameter.type?.is === 'named' ? parameter.type.name : ''
    const isOptional =
      type === 'Optional' ||
      parameter.marks.some(({ name }) => name === 'Nullable') ||
      parameter.marks.some(({ args }) => args.some(({ name }) => name === 'defaultValue'))
    const mark = parameter.marks.find(({ name }) => Object.hasOwn(places, name))
    const said = nameIn(marks, mark, 'value', 'name')
    // `@Header String ifMatch` is `if-match`.
    const name = said.name ?? (mark?.name === 'Header' ? respelled(parameter.name, 'kebab-case') : undefined)
    // `name` and `isOptional` come after the spread so that they replace whatever `said` holds
    // under these keys.
    if (mark) return { from: places[mark.name]!, ...said, name, isOptional }
    // Nothing is asked of the caller under the name of such a parameter, so it must be caught
    // before the rules below take it for a query or form field.
    if (/^(?:HttpRequest|HttpHeaders|Authentication|Principal|Cookies|Session)$/.test(type))
      return { from: 'nothing' }
    const { path } = reading.route
    // `{?args*}` stands for all that the type of `args` holds.
    if (queryNames(path).includes(parameter.name))
      return { from: path.includes(`${parameter.name}*`) ? 'fields' : 'query', isOptional: true }
    // The word boundary keeps a parameter `id` from matching `{identity}`, while `{id}`, `{/id}`
    // and `{+id}` all match.
    if (new RegExp(`\\{[+/#.]?${parameter.name}\\b`).test(path)) return { from: 'path' }
    // Searching the schema as text finds a binary format at any depth, such as in the items of a
    // list of files.
    if (JSON.stringify(schema).includes('"format":"binary"')) return { from: 'file' }
    // What a body has to hold may stand among the parameters, field by field.
    if (/^(?:POST|PUT|PATCH)$/.test(reading.contract.method))
      return schema.$ref ? { from: 'body' } : { from: 'form', isOptional }
    // For the other methods a schema behind a `$ref` is spread into its fields, and anything
    // simpler is a single query parameter.
    return { from: schema.$ref ? 'fields' : 'query', isOptional }
  },
  status: (_, code, marks) => statusOf(marks.value(marks.find(code, 'Status'), 'value')) ?? '200',
  consumes: (code, type, marks) => mediaOf(code, type, marks, 'Consumes', 'consumes'),
  produces: (code, type, marks) => mediaOf(code, type, marks, 'Produces', 'produces'),
}

function mediaOf(
  code: FunctionCode,
  type: TypeCode,
  marks: Marks,
  name: string,
  argument: string,
): string | undefined {
  const verb = code.marks.find((one) => Object.hasOwn(verbs, one.name))
  return mediaTypeIn(
    marks.value(marks.find(code, name) ?? marks.find(type, name), 'value') ?? marks.named(verb, argument),
  )
}

/** `HttpResponse.created(car)`, but `HttpResponse.created(URI.create("/cars/1"))` says where it is. */
const begin =
  (status: string): Native =>
  ({ args: [held] }) =>
    built({
      status,
      ...(held && /^(?:[45]|20[^4])/.test(status) && !isAddress(oneOf(held)) && { value: held }),
    })

/**
 * Tells a location from a body for `begin`: either an instance typed as `URI`, or something from
 * outside the program whose path starts so, like `URI.create`.
 */
const isAddress = (one: Value): boolean =>
  one.is === 'instance'
    ? one.typed.type.is === 'named' && one.typed.type.name === 'URI'
    : one.is === 'outside' && one.path.startsWith('URI')

/**
 * The number also settles in `begin` whether an argument is the body: `ok(car)` keeps `car`, as do
 * 4xx and 5xx, but 204 and the redirects drop theirs.
 */
const statuses = {
  ok: '200',
  created: '201',
  accepted: '202',
  noContent: '204',
  redirect: '301',
  seeOther: '303',
  notModified: '304',
  temporaryRedirect: '307',
  permanentRedirect: '308',
  badRequest: '400',
  unauthorized: '401',
  notFound: '404',
  unprocessableEntity: '422',
  serverError: '500',
}

/**
 * Later spreads win where keys are equal, so the `HttpResponse` entries made from `statuses`
 * replace any of the same name in the shared builders.
 */
export const micronaut: Framework = {
  style,
  uses: /\bio\.micronaut\.http\b/,
  read,
  given: settingsGiven,
  calls: {
    ...requestParts,
    ...responseBuilders,
    ...Object.fromEntries(
      Object.entries(statuses).map(([name, status]) => [`HttpResponse.${name}`, begin(status)]),
    ),
    'HttpResponse.status': ({ args }) => begunWith(args[0]),
    HttpStatusException: ({ args }) => builtError('HttpStatusException', statusOf(args[0])),
  },
}
