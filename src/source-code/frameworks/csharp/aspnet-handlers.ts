import { type JsonObject, recordOf } from '../../../base/record'
import { type FunctionCode, type Parameter, returnedIn, type Type, type TypeCode } from '../../code'
import { noteHandedOn, noteOwnChecks } from '../../libraries/csharp-validation'
import { givesNothing } from '../../program/calls'
import { type Contract, formType, type Reply } from '../../program/contract'
import type { Meaning } from '../../program/meanings'
import type { Call, Native, Property, Tracing } from '../../program/natives'
import { Noted, once } from '../../program/once'
import { isVague } from '../../program/vague'
import {
  allOf,
  constant,
  eitherOf,
  type Input,
  isTrue,
  type Located,
  type Module,
  outside,
  plainTextOf,
  type Typed,
  unknown,
  type Value,
} from '../../program/values'
import { binary, each } from '../../types/basics'
import { csharpName } from '../../types/csharp'
import { isReference } from '../../types/csharp-references'
import { askedIn } from '../../types/given'
import { schemasOf } from '../../types/schemas'
import { type DocumentedAnswer, noteDocumented } from '../documented-answers'
import { classOf, Marks, methodOf } from '../marks'
import { replyToErrors } from '../replies'
import type { Reading, Route } from '../routes'
import { statusOf } from '../status'
import { isStrict, noteAsked, sets } from './aspnet-asked'
import { foreignBase } from './aspnet-marks'
import { hasWritten, usualStatus } from './aspnet-responses'
import { noteHandler } from './aspnet-sign-in'

/** Something of the program makes answers of errors. */
export const answersErrors = new Noted<true>()

// What the handlers of ASP.NET take and answer, in controllers and without them.

/** What a handler gives back to say more than a value: a status, with or without a body. */
interface Result {
  status: string
  value?: Value
  mediaType?: string
}
const resultIn = (value: Value): Result | undefined =>
  value.is === 'outside' && value.path === 'result' ? (value.data as Result) : undefined
const result = (data: Result): Value => outside('result', { data })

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
  Challenge: '401',
  Forbid: '403',
  NotFound: '404',
  Conflict: '409',
  UnprocessableEntity: '422',
  Problem: '500',
  InternalServerError: '500',
  ...each(
    'Redirect LocalRedirect RedirectToAction RedirectToRoute RedirectToPage RedirectResult LocalRedirectResult RedirectToActionResult RedirectToRouteResult RedirectToPageResult',
    '302',
  ),
  ...each(
    'RedirectPermanent LocalRedirectPermanent RedirectToActionPermanent RedirectToRoutePermanent RedirectToPagePermanent',
    '301',
  ),
  ...each(
    'RedirectPreserveMethod LocalRedirectPreserveMethod RedirectToActionPreserveMethod RedirectToRoutePreserveMethod RedirectToPagePreserveMethod',
    '307',
  ),
}

/** `Results.Redirect(url, permanent: true, preserveMethod: true)`, `new RedirectResult(url, true)` */
function redirected(status: string, { args, named }: Call): string {
  const flags = args.filter((one) => one.is === 'constant' && typeof one.value === 'boolean')
  const isPermanent = isTrue(named.get('permanent') ?? flags[0])
  const keepsMethod = isTrue(named.get('preserveMethod') ?? flags[1])
  if (isPermanent) return keepsMethod ? '308' : '301'
  return keepsMethod ? '307' : status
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

/** What the code says of a result by name: `Json(car, statusCode: 201)`, `new ObjectResult(car) { StatusCode = 201 }`. */
const said = ({ named }: Call, name: string): Value | undefined =>
  named.get(name) ?? named.get(name.charAt(0).toUpperCase() + name.slice(1))

/** Where a new thing can be found stands before the thing itself. */
const bodyOf = (name: string, call: Call): Value | undefined => {
  const { args } = call
  const own = said(call, 'value')
  if (own) return own
  if (/^Created|^AcceptedAt/.test(name)) return args.length > 1 ? args.at(-1) : undefined
  if (name === 'Accepted' && args[0]?.is === 'text') return args[1]
  return /Problem/.test(name)
    ? { is: 'shaped', schema: problem }
    : /Redirect|Forbid|Challenge/.test(name)
      ? undefined
      : args[0]
}

const resultOf =
  (name: string, status: string): Native =>
  (call) => {
    const value = bodyOf(name, call)
    return result({
      status:
        statusOf(said(call, 'statusCode')) ?? (name.includes('Redirect') ? redirected(status, call) : status),
      ...(value && {
        value,
        mediaType: /Problem/.test(name) ? 'application/problem+json' : 'application/json',
      }),
    })
  }

const texted =
  (usual: string): Native =>
  (call) =>
    result({
      status: statusOf(said(call, 'statusCode')) ?? '200',
      value: { is: 'shaped', schema: { type: 'string' } },
      mediaType: plainTextOf(said(call, 'contentType') ?? call.args[1]) ?? usual,
    })

const whole: Native = (call) =>
  result({
    status: statusOf(said(call, 'statusCode')) ?? '200',
    value: said(call, 'value') ?? call.args[0] ?? unknown,
    mediaType: 'application/json',
  })

const nothing: Native = () => result({ status: '200' })

export const results: Record<string, Native> = {
  ...Object.fromEntries(Object.entries(statuses).map(([name, status]) => [name, resultOf(name, status)])),
  StatusCode: ({ args }) =>
    result({
      status: statusOf(args[0]) ?? '200',
      ...(args[1] && { value: args[1], mediaType: 'application/json' }),
    }),
  Json: whole,
  Text: ({ args }) => result({ status: '200', value: args[0] ?? unknown, mediaType: 'text/plain' }),
  Content: texted('text/plain'),
  ServerSentEvents: ({ args }) =>
    result({ status: '200', value: args[0] ?? unknown, mediaType: 'text/event-stream' }),
  ...each('View PartialView ViewComponent Page', (() =>
    result({
      status: '200',
      value: { is: 'shaped', schema: { type: 'string' } },
      mediaType: 'text/html',
    })) as Native),
  ...each('File PhysicalFile Stream Bytes', (({ args }) =>
    result({
      status: '200',
      value: { is: 'shaped', schema: binary },
      mediaType: args.map(plainTextOf).find((one) => one?.includes('/')) ?? 'application/octet-stream',
    })) as Native),
}

/** Here the thing itself comes first: `TypedResults.CreatedAtRoute(car, "car", new { car.Id })`. */
export const typedResults: Record<string, Native> = {
  ...results,
  CreatedAtRoute: resultOf('Ok', '201'),
  AcceptedAtRoute: resultOf('Ok', '202'),
}

export const emptyResults: Record<string, Property> = each('Results.Empty TypedResults.Empty', () =>
  result({ status: '200' }),
)

/** `new ForbidResult()`, `new NotFoundObjectResult(problem)`: what those functions make, made without them. */
export const madeResults: Record<string, Native> = {
  ...Object.fromEntries(
    Object.keys(statuses).flatMap((name) => [
      [`${name}Result`, results[name]!],
      [`${name}ObjectResult`, results[name]!],
    ]),
  ),
  ObjectResult: whole,
  StatusCodeResult: results.StatusCode!,
  JsonResult: whole,
  ContentResult: texted('text/plain'),
  EmptyResult: nothing,
  ...each('FileStreamResult FileContentResult PhysicalFileResult VirtualFileResult', results.File!),
}

// ---- Reading a handler

/** Pages get what a form holds, and what has `[ApiController]` a body whatever the method is. */
type Sent = 'form' | 'body'

type Place = 'path' | 'query' | 'header' | 'cookie' | 'body' | 'form' | 'fields' | 'parts' | 'nothing'

const provided =
  /^(?:HttpContext|HttpRequest|HttpResponse|ClaimsPrincipal|CancellationToken|LinkGenerator|ILogger|IMediator|ISender|IMapper|\w*DbContext|I[A-Z]\w*(?:Service|Repository|Store|Manager|Factory|Client|Validator|Handler|Provider))$/

/** `services.AddSingleton<CarCache>()`: the program hands these in itself. */
const services = once(({ program }: Tracing): ReadonlySet<string> => {
  const adds = /\.(?:Try)?Add(?:Singleton|Scoped|Transient|HttpClient)<([\w.]+)(?:,\s*([\w.]+))?>/g
  return new Set(
    program.paths.flatMap((path) =>
      path.endsWith('.cs')
        ? [...program.excerpt(path, 1, Number.POSITIVE_INFINITY).matchAll(adds)].flatMap(([, ...names]) =>
            names.flatMap((one) => one?.split('.').at(-1) ?? []),
          )
        : [],
    ),
  )
})

function placeOf(
  parameter: Parameter,
  marks: Marks,
  reading: Reading,
  schema: JsonObject,
  module: Module,
  sent: Sent | undefined,
): { place: Place; name?: string | undefined } {
  const mark = parameter.marks.find(({ name }) =>
    /^From(?:Route|Query|Header|Form|Body|Services|KeyedServices)$|^(?:AsParameters|BindNever)$/.test(name),
  )
  const name = plainTextOf(marks.named(mark, 'Name'))
  const whole = recordOf(schemasOf(reading.tracer).resolved(schema))
  const isPlain = whole.enum !== undefined || /^(?:string|integer|number|boolean)$/.test(`${whole.type}`)
  const isComplex = typeof schema.$ref === 'string' && !isPlain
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
      return { place: 'parts' }
    case undefined:
      break
    default:
      return { place: 'nothing' }
  }
  const type = parameter.type?.is === 'named' ? parameter.type.name : ''
  if (new RegExp(`\\{\\**${parameter.name}\\b`, 'i').test(reading.route.path)) return { place: 'path' }
  if (provided.test(type) || services(reading.tracer).has(type)) return { place: 'nothing' }
  if (JSON.stringify(schema).includes('"format":"binary"')) return { place: 'form' }
  if (!isComplex && schema.type !== 'array' && schema.type !== 'object')
    return { place: Object.keys(schema).length > 0 ? 'query' : 'nothing' }
  const meaning = parameter.type && reading.tracer.meanings.of({ type: parameter.type, module })
  // Services are handed in, too: they are classes that do things and hold no data.
  const isService =
    meaning?.is === 'defined' && (meaning.code.sort === 'interface' || isDatabase(meaning.code))
  if (isService) return { place: 'nothing' }
  const { method } = reading.contract
  if (method === 'DELETE' && sent === 'body' && !isLeftOpen(reading.tracer)) return { place: 'body' }
  if (/^(?:GET|DELETE|HEAD)$/.test(method)) return { place: schema.type === 'array' ? 'query' : 'fields' }
  return { place: 'body' }
}

/** `[ApiController]` says where all parameters come from, unless the program wants to have them from anywhere. */
const isLeftOpen = sets(/\bSuppressInferBindingSourcesForParameters\s*=\s*true/)

/** `options.OutputFormatters.RemoveType<HttpNoContentOutputFormatter>()` */
const writesNull = sets(/\bHttpNoContentOutputFormatter\b/)

const isDatabase = ({ bases, fields, methods }: TypeCode) =>
  /DbContext/.test(JSON.stringify(bases)) || (methods.length > 0 && fields.every((one) => one.hidden))

const nameInPath = (path: string, name: string): string =>
  new RegExp(`\\{\\**(${name})\\b`, 'i').exec(path)?.[1] ?? name

type Defined = Meaning & { is: 'defined' }

/** The fields of a type and of those that it builds on, as parameters. */
function* partsOf(tracer: Tracing, owner: Defined, depth = 0): Generator<[Parameter, Defined]> {
  for (const { name, type, marks, optional, fixed, computed } of owner.code.fields) {
    const part = { name: csharpName(name), marks, ...(type && { type }), ...(optional && { optional }) }
    if (!fixed && !computed) yield [part, owner]
  }
  for (const base of depth < 5 ? tracer.meanings.bases(owner) : []) {
    const above = tracer.meanings.of(base)
    if (above.is === 'defined' && above.code.sort === 'class') yield* partsOf(tracer, above, depth + 1)
  }
}

const emptyCode: FunctionCode = { name: '', parameters: [], body: [], marks: [], line: 0, lastLine: 0 }

function argumentFor(
  reading: Reading,
  marks: Marks,
  parameter: Parameter,
  { scope: { module }, bound }: Located<'function'>,
  sent: Sent | undefined,
): Value {
  const { contract, tracer, route } = reading
  // `[FromQuery] Filter? filter = null` is read like one that has to come.
  const type = parameter.type?.is === 'nullable' ? parameter.type.of : parameter.type
  const typed: Typed | undefined = type && { type, module, bound }
  const schema = typed ? schemasOf(reading.tracer).ofType(typed) : {}
  const { place: said, name = parameter.name } = placeOf(parameter, marks, reading, schema, module, sent)
  const isPage = sent === 'form'
  const isSent = said === 'body' && isPage && !parameter.marks.some((one) => one.name === 'FromBody')
  const place = isSent ? 'form' : said
  const isNullable = parameter.type?.is === 'nullable'
  const isOptional = parameter.optional || isNullable
  const instance = typed ? tracer.instance(typed) : unknown
  const isMet = (type: unknown, name: string): boolean => {
    // A missing list or map is read as empty, and controllers read a missing flag as `false` and a number as 0, with which
    // only keys find nothing.
    if (type === 'array' || type === 'object') return false
    if (typed && isReference(tracer, typed)) return sent !== 'form' && isStrict(tracer, module) !== false
    return sent === undefined || !/^(?:boolean|integer|number)$/.test(`${type}`) || /id$/i.test(name)
  }
  const note = (input: Input): Value => {
    const { type, ...rest } = schema
    input.schema = { ...(type !== undefined && { type: Array.isArray(type) ? type[0] : type }), ...rest }
    const isMarked = parameter.marks.some(({ name }) => /^(?:Bind)?Required$/.test(name))
    input.required = parameter.optional
      ? false
      : isMarked || (!isNullable && isMet(type, name) ? true : undefined)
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
      const fields = JSON.stringify(schemasOf(reading.tracer).resolved(schema))
      const isPlain = isPage && !fields.includes('"format":"binary"')
      if (schema.$ref && typed) contract.bodyAs(isPlain ? formType : 'multipart/form-data').typed = typed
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
    // `[AsParameters] Search search`: each part is a parameter.
    case 'parts': {
      const meaning = typed && tracer.meanings.of(typed)
      if (meaning?.is !== 'defined') return instance
      for (const [part, { module, bound }] of partsOf(tracer, meaning)) {
        const own = { is: 'function', code: emptyCode, scope: module.scope, bound } as const
        argumentFor(reading, new Marks(tracer, module, meaning.code), part, own, sent)
      }
      return instance
    }
    case 'fields':
      if (typed) noteAsked(tracer, typed, sent === 'body')
      noteFields(
        contract,
        route,
        schemasOf(tracer).resolved(typed ? schemasOf(tracer).asking(schema, typed, contract.needed) : schema),
        namesOf(reading, typed),
      )
      return instance
    default:
      return typed ? instance : unknown
  }
}

interface Called {
  name: string
  isHeader: boolean
}

/** `[FromQuery(Name = "page_size")]` above a property of what a request holds. */
function namesOf({ tracer }: Reading, typed: Typed | undefined): Record<string, Called> {
  const meaning = typed && tracer.meanings.of(typed)
  if (meaning?.is !== 'defined') return {}
  const marks = new Marks(tracer, meaning.module, meaning.code)
  return Object.fromEntries(
    meaning.code.fields.flatMap((field) => {
      const mark = field.marks.find(({ name }) => /^From(?:Query|Route|Header)$/.test(name))
      const name = plainTextOf(marks.named(mark, 'Name')) ?? field.name
      return mark ? [[csharpName(field.name), { name, isHeader: mark.name === 'FromHeader' }]] : []
    }),
  )
}

function noteFields(
  contract: Contract,
  { path }: Route,
  schema: JsonObject,
  names: Record<string, Called>,
): void {
  const asked = new Set(askedIn(schema))
  for (const [own, property] of Object.entries(recordOf(schema.properties))) {
    const { name = own, isHeader = false } = names[own] ?? {}
    const inPath = nameInPath(path, name)
    const isInPath = new RegExp(`\\{\\**${inPath}\\b`).test(path)
    const { type, ...more } = recordOf(property)
    const rest = isHeader ? contract.header : contract.query
    const input = isInPath ? contract.path.get(inPath) : rest.get(name)
    input.schema = { ...(type !== undefined && { type: Array.isArray(type) ? type[0] : type }), ...more }
    if (asked.has(own)) input.required = true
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

/** @param sent how classes come that it takes without saying from where */
export function readHandler(reading: Reading, handler: Located<'function'>, sent?: Sent): void {
  const { tracer, contract } = reading
  const { code } = handler
  const { module } = handler.scope
  // `[FromHeader(Name = AppHeader)]` names a constant of the class around it.
  const marks = new Marks(tracer, module, classOf(tracer, handler.self ?? handler.scope.object)?.code)
  const args = code.parameters.map((parameter) => argumentFor(reading, marks, parameter, handler, sent))
  const { said, rest: unsaid } = notePromises(reading, marks, code)
  tracer.thrown = []
  const value = executed(tracer, tracer.call(handler, args, module), module)
  contract.isFollowed = true
  const { body } = contract
  if (body.typed) noteAsked(tracer, body.typed, sent === 'body')
  const read = body.typed && tracer.meanings.of(body.typed)
  if (read?.is === 'defined') {
    noteOwnChecks(tracer, handler.self, read, reading.path)
    noteHandedOn(tracer, handler, read)
  }
  noteHandler(reading, handler)
  noteAnswers(reading, handler, value, said, sent !== undefined && !writesNull(tracer))
  noteDocumented(contract, schemasOf(tracer), unsaid)
}

/** `class HtmlResult : IResult` of the program's own writes an answer itself. */
function executed(tracer: Tracing, value: Value, module: Module): Value {
  const left = allOf(value).filter((one) => {
    const type = classOf(tracer, one)
    const runs =
      type &&
      foreignBase(tracer, type, /^(?:I?ActionResult|IResult)$/) &&
      type.code.methods.find(({ name }) => /^Execute(?:Result)?(?:Async)?$/.test(name))
    if (!runs) return true
    const [{ type: taken } = {}] = runs.parameters
    const context = taken?.is === 'named' ? taken.name : 'HttpContext'
    tracer.call({ ...methodOf(runs, type.code, type.module), self: one }, [outside(context)], module)
    return false
  })
  return left.length > 0 ? eitherOf(left) : constant(null)
}

/**
 * @param said the statuses of which an attribute says all
 * @param isEmptied what controllers answer null with: nothing, and 204
 */
function noteAnswers(
  { tracer, contract }: Reading,
  { code, scope: { module }, bound }: Located<'function'>,
  value: Value,
  said: ReadonlySet<string>,
  isEmptied: boolean,
): void {
  // Errors are answers where the program has something that makes them so.
  if (answersErrors.in(tracer)) replyToErrors({ tracer, contract })
  const add = (status: string, reply: Parameters<Contract['reply']>[0]) => {
    if (!said.has(status)) contract.reply({ status, ...reply })
  }
  const results = promised(code.returns)
  if (results.length > 0) {
    const made = allOf(value).flatMap((one) => resultIn(one) ?? [])
    // `Results<PhysicalFileHttpResult, NotFound>` and `Ok<object>` leave it to the code what that is.
    const telling = results.filter(
      ({ status, type }) => !type || !saysNothing(type) || !made.some((one) => one.status === status),
    )
    for (const { status, type } of telling)
      add(status, type ? { typed: { type, module, bound }, mediaType: 'application/json' } : {})
    for (const { status, value: body, mediaType } of made)
      if (!telling.some((one) => one.status === status))
        add(status, body ? { value: body, ...(mediaType && { mediaType }) } : {})
    return
  }
  const inner = unwrap(code.returns)
  const isOwn = inner && tracer.meanings.of({ type: inner, module, bound }).is === 'defined'
  const isResult = inner?.is === 'named' && inner.name.endsWith('Result') && !isOwn
  const typed = inner && !isVague(inner) && !isResult ? { type: inner, module, bound } : undefined
  let isAnswered = false
  for (const one of allOf(value)) {
    const made = resultIn(one)
    if (!made) continue
    const { status, value: body, mediaType } = made
    const isGood = status.startsWith('2')
    if (isGood) isAnswered = true
    if (isEmptied && status === '200' && body && isNull(body)) add('204', {})
    else
      add(
        status,
        body
          ? {
              ...(isGood && typed && !isListOf(tracer, typed, body) ? { typed } : { value: body }),
              ...(mediaType && { mediaType }),
            }
          : {},
      )
  }
  // `[ProducesResponseType(typeof(Car), 200)]` above a handler that gives back nothing but `Accepted()`
  const given = allOf(value).map((one) => resultIn(one)?.status)
  const isVain = ({ status }: Reply) => status.startsWith('2') && said.has(status) && !given.includes(status)
  const own = code.body.filter((one) => one.is !== 'function')
  if (isAnswered && !given.includes(undefined) && returnedIn(own).length === 1)
    for (const one of contract.replies.filter(isVain))
      contract.replies.splice(contract.replies.indexOf(one), 1)
  if (isAnswered || [...said].some((status) => status.startsWith('2'))) return
  const rest = allOf(value).filter((one) => !resultIn(one))
  // `() => Resume()` gives back what that does, unless it writes an answer itself.
  const isSilent =
    ((rest.length > 0 && rest.every(isNull)) || returnedIn(own).length === 0) &&
    !writesItself({ tracer, contract }, code, module)
  const isNothing = inner ? givesNothing(inner) : isSilent
  if (hasWritten(contract) && (isNothing || !inner || isResult)) return
  const usual = usualStatus(contract)
  if (isNothing) add(usual, {})
  else if (typed) {
    const { type } = typed
    const whole = isEmptied && type.is === 'nullable' ? type.of : type
    const isText = whole.is === 'named' && whole.name === 'string'
    add(usual, { typed: { ...typed, type: whole }, mediaType: isText ? 'text/plain' : 'application/json' })
    if (whole !== type) add('204', {})
  } else for (const one of rest) if (!isNull(one)) add(usual, { value: one })
}

const isNull = (one: Value) => one.is === 'constant' && one.value === null

/** `ActionResult<Car>` also allows a list: `Accepted(cars)`. */
function isListOf(tracer: Tracing, typed: Typed, value: Value): boolean {
  const schemas = schemasOf(tracer)
  const { $ref } = schemas.ofType(typed)
  return $ref !== undefined && recordOf(schemas.ofValue(value).items).$ref === $ref
}

/** `object`, `IEnumerable<object>` */
const saysNothing = (type: Type): boolean =>
  isVague(type) || (type.is === 'named' && type.of.length === 1 && saysNothing(type.of[0]!))

/** `context.Response.WriteAsync("pong")`, in a handler or in what it calls */
const writesItself = (
  { tracer: { program }, contract }: Pick<Reading, 'tracer' | 'contract'>,
  code: FunctionCode,
  module: Module,
): boolean =>
  [[code, module] as const, ...contract.helpers].some(([{ line, lastLine }, { path }]) =>
    /\bResponse\b|\b(?:Write|SendFile|CopyTo)\w*\(/.test(program.excerpt(path, line, lastLine)),
  )

/** `[ProducesResponseType(typeof(User), 200)]`; one without a type leaves that to the code. */
function notePromises(
  { contract, tracer }: Reading,
  marks: Marks,
  code: FunctionCode,
): { said: Set<string>; rest: DocumentedAnswer[] } {
  const said = new Set<string>()
  const rest: DocumentedAnswer[] = []
  for (const mark of marks.all(code, 'ProducesResponseType', 'SwaggerResponse')) {
    const values = mark.args.map(({ value }) => tracer.evaluate(value, marks.scope))
    const status = values.map(statusOf).find(Boolean)
    const type = values.find((one) => one.is === 'type' || (one.is === 'outside' && one.path === 'type'))
    if (!status || said.has(status)) continue
    if (!type) {
      rest.push({ status })
      continue
    }
    said.add(status)
    const isNothing =
      type.is === 'outside' && type.types?.[0]?.type.is === 'named' && type.types[0].type.name === 'void'
    contract.reply({ status, ...(!isNothing && { value: type, mediaType: 'application/json' }) })
  }
  return { said, rest }
}
