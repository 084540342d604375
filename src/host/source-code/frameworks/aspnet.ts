/*
 * Turns ASP.NET code into routes and fills a contract for each with inputs, body, replies, tags
 * and sign-in. Controllers are found by `read`, which combines the marks of classes and methods
 * into paths; `Map...` endpoints and groups are registered when the tracer meets their calls. Both
 * kinds of route carry a callback that runs `readHandler`, which finds a place for the parameters,
 * traces the handler and turns what it gives back into replies. Helpers such as `Ok` return an
 * outside value named `result`, by which `resultIn` knows them again. Words chained after an
 * endpoint or group change a `Said` record that the callback looks at later.
 */
import { type JsonObject, recordOf } from '../../../base/record'
import type { FunctionCode, Parameter, Type, TypeCode } from '../code'
import type { Contract } from '../program/contract'
import { type Call, methodsOf, type Native, type Tracing } from '../program/natives'
import { isVague } from '../program/vague'
import {
  allOf,
  type Input,
  type Located,
  type Module,
  type Outside,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  type Typed,
  unknown,
  type Value,
} from '../program/values'
import { binary, each } from '../types/basics'
import type { Schemas } from '../types/schemas'
import type { Framework } from './framework'
import { Marks, methodsOfType } from './marks'
import { braces } from './path-styles'
import { joinPaths, type Reading, type Route, Routers, routerValue } from './routes'
import { replyToErrors } from './script-handlers'
import { statusOf } from './status'

const style = braces()
/**
 * The schemas have to be in `tracer.found` before a handler is read, as the cast does not check
 * for them.
 */
const schemasOf = ({ tracer }: Pick<Reading, 'tracer'>) => tracer.found.get('schemas') as Schemas

/** What a handler gives back to say more than a value: a status, with or without a body. */
interface Result {
  /**
   * Kept as text, because `readHandler` tells good answers from others by a leading `2`.
   */
  status: string
  value?: Value
  mediaType?: string
}
const resultIn = (value: Value): Result | undefined =>
  value.is === 'outside' && value.path === 'result' ? (value.data as Result) : undefined
const result = (data: Result): Value => outside('result', { data })

/**
 * The names serve twice: as calls that make a result, and in `promised` as return types that stand
 * for a status.
 */
const statuses: Record<string, string> = {
  Ok: '200',
  Created: '201',
  CreatedAtAction: '201',
  CreatedAtRoute: '201',
  Accepted: '202',
  AcceptedAtAction: '202',
  NoContent: '204',
  BadRequest: '400',
  ValidationProblem: '400',
  Unauthorized: '401',
  Forbid: '403',
  NotFound: '404',
  Conflict: '409',
  UnprocessableEntity: '422',
  Problem: '500',
  InternalServerError: '500',
  Redirect: '302',
  LocalRedirect: '302',
}

const problem: JsonObject = {
  type: 'object',
  properties: {
    type: { type: 'string' },
    title: { type: 'string' },
    status: { type: 'integer' },
    detail: { type: 'string' },
  },
}

/** Where a new thing can be found stands before the thing itself. */
const bodyOf = (name: string, { args, named }: Call): Value | undefined => {
  const said = named.get('value')
  if (said) return said
  if (/^Created|^AcceptedAt/.test(name)) return args.length > 1 ? args.at(-1) : undefined
  return /Problem/.test(name)
    ? { is: 'shaped', schema: problem }
    : /Redirect|Forbid/.test(name)
      ? undefined
      : args[0]
}

const results: Record<string, Native> = {
  ...Object.fromEntries(
    Object.entries(statuses).map(([name, status]): [string, Native] => [
      name,
      (call) => {
        const value = bodyOf(name, call)
        // A status given by name beats the table: `Problem(statusCode: 404)` answers 404 and not
        // 500.
        const own = statusOf(call.named.get('statusCode')) ?? status
        return result({
          status: own,
          ...(value && {
            value,
            mediaType: /Problem/.test(name) ? 'application/problem+json' : 'application/json',
          }),
        })
      },
    ]),
  ),
  // A status that can't be read counts as 200, and the body is set only if there is a second
  // argument.
  StatusCode: ({ args }) =>
    result({
      status: statusOf(args[0]) ?? '200',
      ...(args[1] && { value: args[1], mediaType: 'application/json' }),
    }),
  Json: ({ args, named }) =>
    result({
      status: statusOf(named.get('statusCode')) ?? '200',
      value: args[0] ?? unknown,
      mediaType: 'application/json',
    }),
  Text: ({ args }) => result({ status: '200', value: args[0] ?? unknown, mediaType: 'text/plain' }),
  // The body is described as a string whatever the first argument is; the second argument, if it
  // is plain text, names the media type.
  Content: ({ args }) =>
    result({
      status: '200',
      value: { is: 'shaped', schema: { type: 'string' } },
      mediaType: plainTextOf(args[1]) ?? 'text/plain',
    }),
  ...each('File PhysicalFile Stream Bytes', (({ args }) =>
    result({
      status: '200',
      value: { is: 'shaped', schema: binary },
      mediaType: args.map(plainTextOf).find((one) => one?.includes('/')) ?? 'application/octet-stream',
    })) as Native),
}

// ---- Reading a handler

type Place = 'path' | 'query' | 'header' | 'cookie' | 'body' | 'form' | 'fields' | 'nothing'

/**
 * The whole type name has to match, so `IUserService` and `AppDbContext` are taken as handed in by
 * the framework, but `UserService` is not.
 */
const provided =
  /^(?:HttpContext|HttpRequest|HttpResponse|ClaimsPrincipal|CancellationToken|LinkGenerator|ILogger|IMediator|ISender|IMapper|\w*DbContext|I[A-Z]\w*(?:Service|Repository|Store|Manager|Factory|Client|Validator|Handler|Provider))$/

/**
 * Decides where a parameter comes from. A mark comes first, then a name found in the path, then
 * the type. For POST `/lists/{id}`, an unmarked `int id` comes from the path, `string q` from the
 * query and a data class from the body.
 */
function placeOf(
  parameter: Parameter,
  marks: Marks,
  reading: Reading,
  schema: JsonObject,
  module: Module,
): { place: Place; name?: string | undefined } {
  const mark = parameter.marks.find(({ name }) =>
    /^From(?:Route|Query|Header|Form|Body|Services|KeyedServices)$|^AsParameters$/.test(name),
  )
  const name = plainTextOf(marks.named(mark, 'Name'))
  // An enum is a reference too, but it is one simple value, so it must not be spread into fields.
  const isComplex = typeof schema.$ref === 'string' && !recordOf(schemasOf(reading).resolved(schema)).enum
  switch (mark?.name) {
    case 'FromRoute':
      return { place: 'path', name }
    case 'FromQuery':
      return { place: isComplex ? 'fields' : 'query', name }
    case 'FromHeader':
      return { place: 'header', name }
    case 'FromForm':
      return { place: 'form', name }
    case 'FromBody':
      return { place: 'body' }
    case 'AsParameters':
      return { place: 'fields' }
    case undefined:
      break
    // `FromServices` and `FromKeyedServices` end here: the client sends nothing for them.
    default:
      return { place: 'nothing' }
  }
  const type = parameter.type?.is === 'named' ? parameter.type.name : ''
  // The stars allow for catch-all parts such as `{**slug}`, the word boundary keeps `id` from
  // matching `{idx}`, and case is ignored, so `{Id}` matches `id`.
  if (new RegExp(`\\{\\**${parameter.name}\\b`, 'i').test(reading.route.path)) return { place: 'path' }
  if (provided.test(type)) return { place: 'nothing' }
  // Has to come before the test for simple types, as a file's schema can be a plain string with a
  // format and would then land in the query.
  if (JSON.stringify(schema).includes('"format":"binary"')) return { place: 'form' }
  // An empty schema says nothing of the type, so no input is noted for it.
  if (!isComplex && schema.type !== 'array' && schema.type !== 'object')
    return { place: Object.keys(schema).length > 0 ? 'query' : 'nothing' }
  const meaning = parameter.type && reading.tracer.meanings.of({ type: parameter.type, module })
  // Services are handed in, too: they are classes that do things and hold no data.
  const isService =
    meaning?.is === 'defined' && (meaning.code.sort === 'interface' || isDatabase(meaning.code))
  if (isService) return { place: 'nothing' }
  // These methods are read as having no body: an array becomes one query input, and an object is
  // spread into its properties.
  if (/^(?:GET|DELETE|HEAD)$/.test(reading.contract.method))
    return { place: schema.type === 'array' ? 'query' : 'fields' }
  return { place: 'body' }
}

/**
 * Takes a class for a service if its bases mention `DbContext`, or if it has methods and shows no
 * field. A class with methods and no fields at all passes too, since `every` holds for an empty
 * list.
 */
const isDatabase = ({ bases, fields, methods }: TypeCode) =>
  /DbContext/.test(JSON.stringify(bases)) || (methods.length > 0 && fields.every((one) => one.hidden))

/**
 * Gives the name as the path spells it, so that both mean the same input: `userid` with
 * `/users/{userId}` gives `userId`. A name that is not in the path comes back unchanged.
 */
const nameInPath = (path: string, name: string): string =>
  new RegExp(`\\{\\**(${name})\\b`, 'i').exec(path)?.[1] ?? name

/**
 * Does two things for one parameter: it notes the input in the contract and gives back the value
 * that stands for it while the handler is traced.
 */
function argumentFor(
  reading: Reading,
  marks: Marks,
  parameter: Parameter,
  { scope: { module }, bound }: Located<'function'>,
): Value {
  const { contract, tracer, route } = reading
  const typed: Typed | undefined = parameter.type && { type: parameter.type, module, bound }
  const schema = typed ? schemasOf(reading).ofType(typed) : {}
  // The parameter's own name is used only if the mark gives none: `[FromQuery(Name = "page_size")]
  // int size` is noted as `page_size`.
  const { place, name = parameter.name } = placeOf(parameter, marks, reading, schema, module)
  const isOptional = parameter.optional || parameter.type?.is === 'nullable'
  const instance = typed ? tracer.instance(typed) : unknown
  // Fills in an input and hands back the traced instance, so that a case can return it directly.
  // Of a list of types the first is kept: `['string', 'null']` becomes `string`, and `required`
  // tells whether the value may be left out.
  const note = (input: Input): Value => {
    const { type, ...rest } = schema
    input.schema = { ...(type !== undefined && { type: Array.isArray(type) ? type[0] : type }), ...rest }
    input.required = !isOptional
    return instance
  }
  switch (place) {
    case 'path':
      return note(contract.path.get(nameInPath(route.path, name)))
    case 'query':
    case 'header':
    case 'cookie':
      return note(contract[place].get(name))
    case 'body':
      contract.bodyRequired = !isOptional
      if (typed) contract.bodyAs('application/json').typed = typed
      return instance
    case 'form': {
      const isFile = JSON.stringify(schema).includes('"format":"binary"')
      // A type with a schema of its own describes the whole form; anything else is one field of
      // it.
      if (schema.$ref && typed) contract.bodyAs('multipart/form-data').typed = typed
      else {
        // One file makes the whole form one with parts.
        const hasParts = isFile || contract.bodyTypes.has('multipart/form-data')
        if (hasParts) contract.bodyTypes.clear()
        note(
          contract.bodyAs(hasParts ? 'multipart/form-data' : 'application/x-www-form-urlencoded').get(name),
        )
      }
      return instance
    }
    case 'fields':
      noteFields(
        contract,
        route,
        recordOf(schemasOf(reading).resolved(schema).properties),
        namesOf(reading, typed),
      )
      return instance
    default:
      return typed ? instance : unknown
  }
}

/** `[FromQuery(Name = "page_size")]` above a property of what a request holds. */
function namesOf({ tracer }: Reading, typed: Typed | undefined): Record<string, string> {
  // Gives the names that marks on the properties set, keyed as `noteFields` looks them up. Only
  // types defined in the program have such marks to read.
  const meaning = typed && tracer.meanings.of(typed)
  if (meaning?.is !== 'defined') return {}
  const marks = new Marks(tracer, meaning.module)
  return Object.fromEntries(
    meaning.code.fields.flatMap((field) => {
      const mark = field.marks.find(({ name }) => /^From(?:Query|Route|Header)$/.test(name))
      const name = plainTextOf(marks.named(mark, 'Name'))
      // The key starts in lower case to match the property in the schema: `PageSize` marked with
      // `page_size` gives `{ pageSize: 'page_size' }`.
      return name ? [[field.name.charAt(0).toLowerCase() + field.name.slice(1), name]] : []
    }),
  )
}

function noteFields(
  contract: Contract,
  { path }: Route,
  properties: JsonObject,
  names: Record<string, string>,
): void {
  // Spreads an object over the inputs: a property whose name stands in the path becomes a path
  // input, the others become query inputs. With `/lists/{id}`, the properties `id` and `page` go
  // to the path and the query.
  for (const [own, property] of Object.entries(properties)) {
    const name = names[own] ?? own
    const inPath = nameInPath(path, name)
    const isInPath = new RegExp(`\\{\\**${inPath}\\b`).test(path)
    const { type, ...rest } = recordOf(property)
    const input = isInPath ? contract.path.get(inPath) : contract.query.get(name)
    input.schema = { ...(type !== undefined && { type: Array.isArray(type) ? type[0] : type }), ...rest }
  }
}

/** `Results<Ok<Todo>, NotFound>` says all there is to answer. */
export function promised(type: Type | undefined): { status: string; type?: Type }[] {
  const inner = unwrap(type)
  if (inner?.is !== 'named') return []
  const all = inner.name === 'Results' ? inner.of : [inner]
  return all.flatMap((one) => {
    const of = unwrap(one)
    if (of?.is !== 'named' || !Object.hasOwn(statuses, of.name)) return []
    return [{ status: statuses[of.name]!, ...(of.of[0] && { type: of.of[0] }) }]
  })
}

const unwrap = (type: Type | undefined): Type | undefined =>
  type?.is === 'named' && /^(?:Task|ValueTask|ActionResult)$/.test(type.name) && type.of[0]
    ? unwrap(type.of[0])
    : type

/**
 * Answers come from three sources in turn: marks on the method, result types in its signature, and
 * the values found by tracing. A status named by a mark is not replied to again by the later ones.
 * `usual` is the status for a plain value that names none.
 */
export function readHandler(reading: Reading, handler: Located<'function'>, usual = '200'): void {
  const { tracer, contract } = reading
  const { code } = handler
  const {
    scope: { module },
    bound,
  } = handler
  const marks = new Marks(tracer, module)
  const args = code.parameters.map((parameter) => argumentFor(reading, marks, parameter, handler))
  const said = notePromises(reading, marks, code)
  // Emptied before the call, so that errors met in this handler are not mixed with those of an
  // earlier one.
  tracer.thrown = []
  const value = tracer.call(handler, args, module)
  contract.isFollowed = true
  // Errors are answers where the program has something that makes them so.
  if (tracer.found.has('aspnet errors')) replyToErrors(reading)
  const add = (status: string, reply: Parameters<Contract['reply']>[0]) => {
    if (!said.has(status)) contract.reply({ status, ...reply })
  }
  const results = promised(code.returns)
  for (const { status, type } of results) {
    add(status, type ? { typed: { type, module, bound }, mediaType: 'application/json' } : {})
  }
  // A signature that lists results is taken as complete, so the traced value adds no replies here.
  if (results.length > 0) return
  const inner = unwrap(code.returns)
  // Types such as `IActionResult` or `IResult` say nothing about the body, so `typed` stays
  // undefined for them and the traced value describes it.
  const typed =
    inner && !isVague(inner) && !/Result$/.test(inner.is === 'named' ? inner.name : '')
      ? { type: inner, module, bound }
      : undefined
  let isAnswered = false
  for (const one of allOf(value)) {
    const made = resultIn(one)
    if (!made) continue
    const { status, value: body, mediaType } = made
    const isGood = status.startsWith('2')
    if (isGood) isAnswered = true
    add(
      status,
      body ? { ...(isGood && typed ? { typed } : { value: body }), ...(mediaType && { mediaType }) } : {},
    )
  }
  // A plain return value matters only while no 2xx answer is known; otherwise the usual status
  // would be added beside, say, a 201.
  if (isAnswered || [...said].some((status) => status.startsWith('2'))) return
  const isNothing = inner?.is === 'named' && /^(?:void|Task|ValueTask)$/.test(inner.name)
  const isText = inner?.is === 'named' && inner.name === 'string'
  const rest = allOf(value).filter((one) => !resultIn(one))
  // `void` and a bare `Task` answer without a body. Next comes the declared type, and only without
  // one are the traced values used, leaving out null.
  if (isNothing) add(usual, {})
  else if (typed) add(usual, { typed, mediaType: isText ? 'text/plain' : 'application/json' })
  else for (const one of rest) if (!(one.is === 'constant' && one.value === null)) add(usual, { value: one })
}

/** `[ProducesResponseType(typeof(User), 200)]` */
function notePromises({ contract, tracer }: Reading, marks: Marks, code: FunctionCode): Set<string> {
  const statuses = new Set<string>()
  for (const mark of marks.all(code, 'ProducesResponseType', 'SwaggerResponse')) {
    // Arguments are told apart by what they are and not by position, so status and type may stand
    // in either order.
    const values = mark.args.map(({ value }) => tracer.evaluate(value, marks.scope))
    const status = values.map(statusOf).find(Boolean)
    const type = values.find((one) => one.is === 'type' || (one.is === 'outside' && one.path === 'type'))
    // The first mark for a status wins, and a mark whose status can't be read is skipped.
    if (!status || statuses.has(status)) continue
    statuses.add(status)
    // `typeof(void)` means the status has no body.
    const isNothing =
      type?.is === 'outside' && type.types?.[0]?.type.is === 'named' && type.types[0].type.name === 'void'
    contract.reply({ status, ...(type && !isNothing && { value: type, mediaType: 'application/json' }) })
  }
  return statuses
}

/** `[Authorize]` and its like, on a method, its class or the route. */
export function noteSignIn({ contract, tracer }: Reading, isAsked: boolean): void {
  // The kind of sign-in is set by `remember` when the setup calls are traced. If none was met, a
  // gap is noted in place of a guess.
  if (!isAsked) return
  const how = tracer.found.get('aspnet sign-in') as 'bearerAuth' | 'basicAuth' | undefined
  if (how) contract.signedIn(how)
  else contract.gaps.add('auth-unknown')
}

// ---- Controllers

const verbs: Record<string, string> = {
  HttpGet: 'GET',
  HttpPost: 'POST',
  HttpPut: 'PUT',
  HttpPatch: 'PATCH',
  HttpDelete: 'DELETE',
  HttpHead: 'HEAD',
  HttpOptions: 'OPTIONS',
}

function read(tracer: Tracing, module: Module): void {
  const marks = new Marks(tracer, module)
  for (const { code } of module.types.values()) {
    if (code.abstract) continue
    const bases = JSON.stringify(code.bases)
    // One sign is enough: the `ApiController` mark, a base that mentions `Controller`, or a name
    // that ends so.
    if (!marks.find(code, 'ApiController') && !/Controller/.test(bases) && !/Controller$/.test(code.name))
      continue
    // Marks of base classes count as well, so a `Route` or `Authorize` on a shared base reaches
    // the controllers built on it.
    const around = [...code.marks, ...baseMarks(tracer, code, module)]
    const name = code.name.replace(/Controller$/, '')
    const starts = around
      .filter((one) => one.name === 'Route')
      .map((one) => marks.paths(one, 'template')[0] ?? '')
    const router = Routers.of(tracer).make(style, true)
    for (const handler of methodsOfType(tracer, code, module)) {
      const method = handler.code
      const verb = method.marks.filter((one) => Object.hasOwn(verbs, one.name))
      const routes = method.marks.filter((one) => one.name === 'Route')
      for (const mark of verb) {
        // Only an unnamed argument is a path. `[HttpGet(Name = "list")]` has none, so the paths
        // come from the method's `Route` marks.
        const own = mark.args.some((one) => !one.name)
          ? marks.paths(mark, 'template')
          : routes.flatMap((one) => marks.paths(one, 'template'))
        // Starts and paths are combined: two of each give four routes. The empty string stands in
        // for a missing one, so that the loop still runs once.
        for (const start of starts.length > 0 ? starts : ['']) {
          for (const path of own.length > 0 ? own : ['']) {
            // A path that begins with a slash stands for itself.
            const whole = /^[~/]/.test(path) ? path.replace(/^~/, '') : joinPaths(start, path)
            router.add({
              is: 'route',
              route: {
                method: verbs[mark.name]!,
                path: whole
                  .replace(/\[controller\]/gi, name)
                  .replace(/\[action\]/gi, method.name.replace(/Async$/, ''))
                  .replace(/\{version:apiVersion\}/, versionOf(marks, method, code)),
                module,
                line: method.line,
                handlers: [handler],
                // Runs later than the registration, once there is a contract to fill for this
                // route.
                read: (reading) => {
                  reading.contract.tags = [name]
                  // `AllowAnonymous` on the method lifts an `Authorize` that stands on the method,
                  // the class or a base.
                  const isOpen = marks.find(method, 'AllowAnonymous')
                  noteSignIn(
                    reading,
                    !isOpen &&
                      Boolean(
                        marks.find(method, 'Authorize') ?? around.find((one) => one.name === 'Authorize'),
                      ),
                  )
                  readHandler(reading, handler)
                },
              },
            })
          }
        }
      }
    }
  }
}

/**
 * The method's mark goes before the class's, and without either the version is `1`. A mark of
 * `2.0` gives `2`.
 */
const versionOf = (marks: Marks, method: FunctionCode, type: TypeCode): string =>
  marks
    .text(marks.find(method, 'MapToApiVersion', 'ApiVersion') ?? marks.find(type, 'ApiVersion'))
    ?.replace(/\.0$/, '') ?? '1'

/**
 * Collects marks up the whole chain of bases, nearest first. Bases not defined in the program add
 * nothing, and a base that resolves to the type itself is skipped, as it would recurse without
 * end.
 */
function baseMarks(tracer: Tracing, type: TypeCode, module: Module): TypeCode['marks'] {
  return type.bases.flatMap((base) => {
    const of = tracer.meanings.of({ type: base, module })
    return of.is === 'defined' && of.code !== type
      ? [...of.code.marks, ...baseMarks(tracer, of.code, of.module)]
      : []
  })
}

// ---- Endpoints without controllers

const routers = ['WebApplication', 'IEndpointRouteBuilder', 'RouteGroupBuilder']
const routerOf = ({ tracer, self }: Call) => Routers.of(tracer).behind(self, style)

/** What is said of an endpoint after it is made: `.RequireAuthorization()`, `.WithTags("Todos")`. */
interface Said {
  /**
   * Both flags may be set on one endpoint; `isOpen` then wins.
   */
  isAuthorized?: boolean
  isOpen?: boolean
  tags: string[]
  summary?: string | undefined
  description?: string | undefined
  name?: string | undefined
  replies: { status: string; typed?: Typed }[]
}

/**
 * Registers an endpoint and gives back a value that carries its `Said`, so that chained words can
 * still add to it. The handler is the last argument, which fits both `MapGet(path, handler)` and
 * `MapMethods(path, methods, handler)`.
 */
const map =
  (method: string): Native =>
  (call) => {
    const { args, module, line } = call
    const handler = oneOf(args.at(-1))
    const said: Said = { tags: [], replies: [] }
    const add = (one: string) =>
      routerOf(call).add({
        is: 'route',
        route: {
          method: one,
          path: pathIn(args[0]),
          module,
          line,
          handlers: [handler],
          read: (reading) => {
            const { contract } = reading
            // Groups put their `Said` among the guards, which is how an endpoint learns what was
            // said of the groups around it.
            const around = reading.guards.map((guard) =>
              guard.is === 'outside' ? (guard.data as Said) : undefined,
            )
            // The endpoint's own tags come first, then those of the last guard that has some.
            // `reverse` turns `around` itself, which does not matter to the `some` below.
            contract.tags = [said, ...around.reverse()].find((one) => one && one.tags.length > 0)?.tags ?? []
            contract.summary = said.summary
            contract.description = said.description
            contract.operationId = said.name
            noteSignIn(
              reading,
              !said.isOpen && (said.isAuthorized || around.some((one) => one?.isAuthorized)) === true,
            )
            for (const reply of said.replies) contract.reply(reply)
            // Replies declared by `.Produces` win over those found in the handler. What
            // `readHandler` adds is cut off again, and only statuses not yet declared are put
            // back: with 200 declared and 200 and 404 found, just the 404 is added.
            const before = contract.replies.length
            if (handler.is === 'function') readHandler(reading, handler)
            const rest = contract.replies.splice(before)
            contract.replies.push(
              ...rest.filter((reply) => !said.replies.some(({ status }) => status === reply.status)),
            )
          },
        },
      })
    // `MapMethods` with a list of `GET` and `PUT` makes two routes. `Map` has its handler in that
    // position, so it keeps the single `*`.
    const methods =
      method === '*' && args[1]?.is === 'list'
        ? args[1].items.flatMap((one) => plainTextOf(one) ?? [])
        : [method]
    for (const one of methods) add(one)
    return outside('aspnet.Endpoint', { data: said })
  }

const group: Native = (call) => {
  const router = Routers.of(call.tracer).make(style)
  const said: Said = { tags: [], replies: [] }
  // The guard and `saidOf` hold the same record, so `.RequireAuthorization()` said of the group
  // afterwards still reaches its endpoints.
  router.add({ is: 'guards', guards: [outside('aspnet.said', { data: said })] })
  routerOf(call).add({ is: 'router', path: pathIn(call.args[0]), router })
  saidOf.set(router, said)
  return routerValue('RouteGroupBuilder', router)
}

/**
 * Keyed by the router, because the value of a group carries its router and not its `Said`. The
 * weak keys don't keep routers alive.
 */
const saidOf = new WeakMap<object, Said>()
/**
 * Gives undefined for anything that is neither an endpoint nor a group, such as the application
 * itself; `say` then changes nothing.
 */
const saidBy = ({ self }: Call): Said | undefined => {
  const one = oneOf(self) as Outside
  return one.path === 'aspnet.Endpoint' ? (one.data as Said) : saidOf.get(one.data as object)
}

/**
 * Makes a word that changes the record and hands back the same value, so that the chain can go on.
 */
const say =
  (change: (said: Said, call: Call) => void): Native =>
  (call) => {
    const said = saidBy(call)
    if (said) change(said, call)
    return call.self
  }

const endpointWords: Record<string, Native> = {
  RequireAuthorization: say((said) => {
    said.isAuthorized = true
  }),
  AllowAnonymous: say((said) => {
    said.isOpen = true
  }),
  WithTags: say((said, { args }) => {
    // Replaces the tags of an earlier call, and leaves out arguments that are not plain text.
    said.tags = args.flatMap((one) => plainTextOf(one) ?? [])
  }),
  WithSummary: say((said, { args }) => {
    said.summary = plainTextOf(args[0])
  }),
  WithDescription: say((said, { args }) => {
    said.description = plainTextOf(args[0])
  }),
  WithName: say((said, { args }) => {
    said.name = plainTextOf(args[0])
  }),
  Produces: say((said, { args, types }) => {
    said.replies.push({ status: statusOf(args[0]) ?? '200', ...(types[0] && { typed: types[0] }) })
  }),
  ...each(
    'ProducesProblem ProducesValidationProblem',
    say((said, { args }) => {
      said.replies.push({ status: statusOf(args[0]) ?? '400' })
    }),
  ),
  ...each(
    'WithOpenApi AddEndpointFilter Accepts RequireCors WithMetadata DisableAntiforgery RequireRateLimiting CacheOutput HasApiVersion WithApiVersionSet',
    ({ self }: Call) => self,
  ),
}

/**
 * One kind is kept for the whole program; a later call replaces it.
 */
const remember =
  (how: 'bearerAuth' | 'basicAuth'): Native =>
  ({ tracer, self }) => {
    tracer.found.set('aspnet sign-in', how)
    return self
  }

export const aspnet: Framework = {
  id: 'aspnet',
  language: 'csharp',
  style,
  uses: /\bclass\s+\w+Controller\b|\bWebApplication\b|\bIEndpointRouteBuilder\b|\bRouteGroupBuilder\b|\[ApiController\]|:\s*Controller(?:Base)?\b|\[Http(?:Get|Post|Put|Patch|Delete)\b|\.Map(?:Get|Post|Put|Patch|Delete|Group)\(/,
  read,
  calls: {
    'WebApplication.CreateBuilder().Build': ({ tracer }) =>
      routerValue('WebApplication', Routers.of(tracer).make(style, true)),
    ...each('WebApplication.Create', ({ tracer }: Call) =>
      routerValue('WebApplication', Routers.of(tracer).make(style, true)),
    ),
    ...methodsOf(routers, {
      ...Object.fromEntries(
        ['Get', 'Post', 'Put', 'Patch', 'Delete'].map((name) => [`Map${name}`, map(name.toUpperCase())]),
      ),
      Map: map('*'),
      MapMethods: map('*'),
      MapGroup: group,
      ...endpointWords,
    }),
    ...methodsOf(['aspnet.Endpoint'], endpointWords),
    ...results,
    ...methodsOf(['Results', 'TypedResults', 'ControllerBase', 'Controller'], results),
    ...each('any.AddJwtBearer any.AddBearerToken any.AddAuthenticationJwtBearer', remember('bearerAuth')),
    ...each('any.UseMiddleware any.UseExceptionHandler any.AddExceptionHandler', (({ tracer, self }) => {
      // Only the presence of the key counts: `readHandler` asks for it with `has` before it turns
      // errors into replies.
      tracer.found.set('aspnet errors', true)
      return self
    }) as Native),
  },
}
