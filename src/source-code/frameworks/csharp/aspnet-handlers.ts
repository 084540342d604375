import { type JsonObject, recordOf } from '../../../base/record'
import { type FunctionCode, returnedIn, type Type } from '../../code'
import { noteHandedOn, noteOwnChecks } from '../../libraries/csharp-validation'
import type { Contract, Reply } from '../../program/contract'
import type { Meaning } from '../../program/meanings'
import type { Tracing } from '../../program/natives'
import { Noted } from '../../program/once'
import { givesNothing, isVague } from '../../program/vague'
import {
  allOf,
  constant,
  eitherOf,
  type Located,
  type Module,
  oneOf,
  outside,
  plainTextOf,
  type Typed,
  unknown,
  type Value,
} from '../../program/values'
import { binary } from '../../types/basics'
import { isEmpty } from '../../types/left-open'
import { schemasOf } from '../../types/schemas'
import { type DocumentedAnswer, mayBe, noteDocumented } from '../documented-answers'
import { classOf, Marks, methodOf } from '../marks'
import { replyToErrors } from '../replies'
import type { Reading } from '../routes'
import { statusOf } from '../status'
import { noteAsked, sets } from './aspnet-asked'
import { answerOfErrors } from './aspnet-error-answers'
import { foreignBase } from './aspnet-marks'
import { argumentFor, noteOwnParts, type Sent } from './aspnet-parameters'
import { isRefusal, withProblems } from './aspnet-problems'
import { hasModules } from './aspnet-programs'
import { hasWritten, typeSet, usualStatus } from './aspnet-responses'
import { type Result, resultIn, statuses } from './aspnet-results'
import { noteHandler } from './aspnet-sign-in'

/** Something of the program makes answers of errors. */
export const answersErrors = new Noted<true>()

// What the handlers of ASP.NET take and answer, in controllers and without them.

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

/** `public IResult Show() => Results.NotFound()`: also in a controller, that is sent as endpoints without one do it. */
export const isOfEndpoints = ({ returns }: FunctionCode): boolean =>
  /"name":"(?:IResult|Results)"/.test(JSON.stringify(returns ?? ''))

/** `options.OutputFormatters.RemoveType<HttpNoContentOutputFormatter>()` */
const writesNull = sets(/\bHttpNoContentOutputFormatter\b/)

/** @param sent how classes come that it takes without saying from where */
export function readHandler(reading: Reading, handler: Located<'function'>, sent?: Sent): void {
  const { tracer, contract } = reading
  const { code } = handler
  const { module } = handler.scope
  // `[FromHeader(Name = AppHeader)]` names a constant of the class around it.
  const owner = classOf(tracer, handler.self ?? handler.scope.object)
  const marks = new Marks(tracer, module, owner?.code)
  if (owner && sent !== undefined) noteOwnParts(reading, owner, sent)
  const args = code.parameters.map((parameter, _, { length }) =>
    // `app.MapGet("/", async context => …)` gets the whole request.
    length === 1 && !parameter.type && sent === undefined
      ? outside('HttpContext')
      : argumentFor(reading, marks, parameter, handler, sent),
  )
  const { said, rest: unsaid } = notePromises(reading, marks, handler)
  for (const name of ['HttpRequest', 'HttpResponse']) contract.handed.add(name)
  tracer.thrown = []
  const given = executed(tracer, tracer.call(handler, args, module), module)
  const value = sent === 'body' && !isOfEndpoints(code) ? withProblems(tracer, given) : given
  contract.isFollowed = true
  const { body } = contract
  if (body.typed) noteAsked(tracer, body.typed, sent === 'body')
  const read = body.typed && tracer.meanings.of(body.typed)
  forgetDoubles(reading, sent === 'form')
  if (read?.is === 'defined') {
    noteOwnChecks(tracer, handler.self, read, reading.path)
    noteHandedOn(tracer, handler, read)
  }
  noteHandler(reading, handler)
  const emptied = sent === undefined ? 'empty' : sent !== 'either' && !writesNull(tracer) && 'gone'
  noteAnswers(reading, handler, value, said, emptied)
  noteDocumented(contract, schemasOf(tracer), unsaid)
  const told = new Set([...said, ...unsaid.map(({ status }) => status)])
  settleProblems(contract, told)
  // What no result has is thrown; the framework itself answers 400, 401 and 403.
  const made = new Set(allOf(value).map((one) => resultIn(one)?.status))
  for (const reply of contract.replies) {
    const isThrown =
      told.has(reply.status) && !made.has(reply.status) && /^(?!40[013])[45]/.test(reply.status)
    if (isThrown && !(reply.value ?? reply.schema)) Object.assign(reply, answerOfErrors(reading))
  }
}

/** `Problem(error)` has one of the statuses that stand above the handler. */
function settleProblems({ replies }: Contract, told: ReadonlySet<string>): void {
  const open = replies.findIndex(
    ({ status, mediaType }) => status === 'default' && /problem/.test(mediaType ?? ''),
  )
  const errors = replies.filter(({ status }) => /^[45]/.test(status) && told.has(status))
  if (open < 0 || errors.length === 0) return
  const [{ status: _, ...problem }] = replies.splice(open, 1) as [Reply]
  for (const one of errors) if (!(one.value ?? one.schema)) Object.assign(one, problem)
}

/** However they are written, `page` and `Page` are one; `Edit(int id, Car car)` finds the id in the form. */
function forgetDoubles({ contract: { query, body }, tracer }: Reading, hasForm: boolean): void {
  const schemas = schemasOf(tracer)
  const form = schemas.resolved(body.typed ? schemas.ofType(body.typed) : (body.schema ?? {}))
  const sent = hasForm ? [...Object.keys(recordOf(form.properties)), ...body.members.keys()] : []
  const names = new Set(sent.map((name) => name.toLowerCase()))
  for (const name of query.members.keys()) {
    const own = name.toLowerCase()
    if (names.has(own)) query.members.delete(name)
    names.add(own)
  }
}

/** `class HtmlResult : IResult` of the program's own writes an answer itself. */
function executed(tracer: Tracing, value: Value, module: Module): Value {
  const { replies } = tracer.contract
  const left = allOf(value).flatMap((one) => {
    const type = classOf(tracer, one)
    const runs =
      type &&
      foreignBase(tracer, type, /^(?:I?ActionResult|IResult)$/) &&
      type.code.methods.find(({ name }) => /^Execute(?:Result)?(?:Async)?$/.test(name))
    if (!runs) return one
    const [{ type: taken } = {}] = runs.parameters
    const context = taken?.is === 'named' ? taken.name : 'HttpContext'
    const before = replies.length
    tracer.call({ ...methodOf(runs, type.code, type.module), self: one }, [outside(context)], module)
    // It may leave that to another result, of which nothing is known.
    return replies.length > before ? [] : unknown
  })
  return left.length > 0 ? eitherOf(left) : constant(null)
}

/**
 * @param said the statuses of which an attribute says all
 * @param emptied what a null is answered with: nothing, for which controllers have a status of its own
 */
function noteAnswers(
  reading: Reading,
  { code, scope: { module }, bound }: Located<'function'>,
  value: Value,
  said: ReadonlySet<string>,
  emptied: 'empty' | 'gone' | false,
): void {
  const { tracer, contract } = reading
  // `string Wash() => throw new NotImplementedException()` of an interface is for other classes to write.
  if (returnedIn(code.body).length > 0)
    tracer.thrown = tracer.thrown.filter((error) => {
      const one = oneOf(error)
      return one.is !== 'outside' || !one.path.startsWith('NotImplementedException')
    })
  // Errors are answers where the program has something that makes them so.
  const before = contract.replies.length
  if (answersErrors.in(tracer)) replyToErrors({ tracer, contract })
  for (const reply of contract.replies.slice(before))
    if (!reply.value) Object.assign(reply, answerOfErrors(reading))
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
  noteOthers({ tracer, contract }, said, allOf(value))
  const inner = unwrap(code.returns)
  const isResult = inner !== undefined && isOfResults(tracer, { type: inner, module, bound })
  const typed = inner && !isVague(inner) && !isResult ? { type: inner, module, bound } : undefined
  let isAnswered = false
  for (const one of allOf(value)) {
    const made = resultIn(one)
    if (!made) continue
    const { status, value: body, mediaType } = made
    const isGood = status.startsWith('2')
    if (isGood) isAnswered = true
    // `Ok(null)`, `Created("", null)`
    const isLeftOut = emptied && body !== undefined && isNull(body)
    if (isLeftOut) add(status === '200' && emptied === 'gone' ? '204' : status, {})
    else
      add(
        status,
        body
          ? {
              ...(isGood && typed && !isOther(tracer, typed, made) ? { typed } : { value: body }),
              ...(mediaType && { mediaType }),
            }
          : {},
      )
  }
  // `[ProducesResponseType(typeof(Car), 200)]` above a handler that gives back nothing but `Accepted()`, or `Ok()`
  const all = allOf(value).map(resultIn)
  const given = all.map((one) => one?.status)
  const isVain = ({ status }: Reply) => status.startsWith('2') && said.has(status) && !given.includes(status)
  const body = code.body.filter((one) => one.is !== 'function')
  if (isAnswered && !given.includes(undefined) && returnedIn(body).length === 1) {
    for (const one of contract.replies.filter(isVain))
      contract.replies.splice(contract.replies.indexOf(one), 1)
    for (const one of contract.replies)
      if (all.every((made) => made?.status === one.status && !made.value)) {
        delete one.value
        delete one.mediaType
      }
  }
  const usual = usualStatus(contract)
  const isGood = (status: string) => status.startsWith('2')
  // `[ProducesResponseType(typeof(Car), 201)] public Car Add(Car car)` answers 200, whatever stands above it.
  const mayBeResult = JSON.stringify(code.returns ?? '').includes('"ActionResult"')
  const isData = (one: Value) => /^(?:object|instance|list|shaped|text)$/.test(one.is)
  const isPlain =
    typed !== undefined &&
    !said.has(usual) &&
    allOf(value).every((one) => !resultIn(one) && (!mayBeResult || isData(one)))
  if (isPlain && !isAnswered)
    for (const one of contract.replies.filter(({ status }) => said.has(status) && isGood(status)))
      contract.replies.splice(contract.replies.indexOf(one), 1)
  else if (isAnswered || [...said].some(isGood)) return
  const rest = allOf(value).filter((one) => !resultIn(one))
  // `() => Resume()` gives back what that does, unless it writes an answer itself.
  const isSilent =
    ((rest.length > 0 && rest.every(isNull)) || returnedIn(body).length === 0) &&
    !writesItself({ tracer, contract }, code, module)
  const isNothing = inner ? givesNothing(inner) : isSilent
  if (hasWritten(contract) && (isNothing || !inner || isResult)) return
  // `adapter.ProcessAsync(Request, Response)` of a package reads the body and answers.
  const isElsewhere = isNothing && !hasWritten(contract) && contract.isHandedOn
  if (isElsewhere) contract.isBodyElsewhere = true
  // `XmlWriter.Create(Response.Body)` of a package writes the answer.
  const isUnread =
    isElsewhere || (isNothing && !hasWritten(contract) && handsOutBody({ tracer, contract }, code, module))
  if (isUnread) add(usual, { value: unknown, mediaType: typeSet(contract) ?? 'application/json' })
  else if (isNothing) add(usual, {})
  else if (typed) {
    const { type } = typed
    const whole = emptied === 'gone' && type.is === 'nullable' ? type.of : type
    const isText = whole.is === 'named' && whole.name === 'string'
    const isFile = schemasOf(tracer).ofType({ ...typed, type: whole }).format === binary.format
    const mediaType = isText ? 'text/plain' : isFile ? 'application/octet-stream' : 'application/json'
    if (rest.length > 0 && tellsMore(tracer, typed, eitherOf(rest)))
      for (const one of rest) add(usual, { value: one })
    else add(usual, { typed: { ...typed, type: whole }, mediaType })
    if (whole !== type) add('204', {})
  } else for (const one of rest) if (!isNull(one)) add(usual, { value: one })
}

/** `[ProducesResponseType(typeof(User), 200)]` was copied from above another handler where this one has `Ok(cars)`. */
function noteOthers(
  { tracer, contract }: Pick<Reading, 'tracer' | 'contract'>,
  said: ReadonlySet<string>,
  values: readonly Value[],
): void {
  const schemas = schemasOf(tracer)
  const made = values.flatMap((one) => resultIn(one) ?? [])
  for (const promised of contract.replies.filter(({ status, value }) => value && said.has(status))) {
    const given = made.filter(({ status }) => status === promised.status)
    const schema = schemas.ofValue(promised.value)
    const others = given.filter(({ value }) => value && !mayBe(schemas.ofValue(value), schema, schemas))
    for (const { status, ...other } of others) contract.reply({ status, ...other })
    // The framework itself refuses what a request lacks, which the code may tell as well.
    const isOfCode = promised.status !== '400' || given.some(isRefusal)
    if (others.length > 0 && others.length === given.length && isOfCode)
      contract.replies.splice(contract.replies.indexOf(promised), 1)
  }
}

/** Whether a type is no data itself, but stands for a whole answer. */
function isOfResults(tracer: Tracing, typed: Typed): boolean {
  const meaning = tracer.meanings.of(typed)
  // `class ShopResult<T> : IConvertToActionResult` stands for a result, too.
  if (meaning.is === 'defined')
    return (
      foreignBase(tracer, { ...meaning, is: 'type', statics: new Map() }, /^IConvertToActionResult$/) !== ''
    )
  return typed.type.is === 'named' && typed.type.name.endsWith('Result')
}

const isNull = (one: Value) => one.is === 'constant' && one.value === null

type Defined = Meaning & { is: 'defined' }

const buildsOn = (tracer: Tracing, one: Defined, other: Defined, depth = 0): boolean =>
  one.code === other.code ||
  (depth < 10 &&
    tracer.meanings.bases(one).some((type) => {
      const above = tracer.meanings.of(type)
      return above.is === 'defined' && buildsOn(tracer, above, other, depth + 1)
    }))

/** `Task<ActionResult<Order>>` doesn't keep a handler from `Ok(car)`. */
function isOfAnotherClass(tracer: Tracing, typed: Typed, value: Value): boolean {
  const said = tracer.meanings.of(typed)
  const given = allOf(value).map((one) => {
    const type = one.is === 'object' ? one.type : one.is === 'instance' ? one.typed : undefined
    return type && tracer.meanings.of(type)
  })
  const isClass = (one: Meaning | undefined): one is Defined =>
    one?.is === 'defined' && one.code.sort === 'class'
  return (
    isClass(said) &&
    given.length > 0 &&
    given.every((one) => isClass(one) && !buildsOn(tracer, one, said) && !buildsOn(tracer, said, one))
  )
}

/**
 * `class Answer { public object Data { get; set; } }`, or an `Answer<object>`: what a handler puts there is known only from
 * what it makes, as long as that has all the fields.
 */
function tellsMore(tracer: Tracing, typed: Typed, value: Value): boolean {
  const meaning = tracer.meanings.of(typed)
  if (meaning.is !== 'defined' || !allOf(value).every(({ is }) => is === 'object')) return false
  const schemas = schemasOf(tracer)
  const fieldsOf = (schema: JsonObject) => recordOf(schemas.resolved(schema).properties)
  const said = Object.entries(fieldsOf(schemas.ofType(typed)))
  const made = allOf(value).map((one) => fieldsOf(schemas.ofValue(one)))
  // Who writes `Answer<object>` gives it something, and a null was only read wrongly.
  const isTold = (name: string) =>
    meaning.bound.size === 0 || made.some((one) => recordOf(one[name]).type !== 'null')
  return (
    said.some(([name, schema]) => isEmpty(recordOf(schema)) && isTold(name)) &&
    made.every((one) => said.every(([name]) => Object.hasOwn(one, name)))
  )
}

/** `ActionResult<Car>` also allows `Ok(new Answer(cars))`, a file, or no more than a key: `Created(path, car.Id)`. */
function isOther(tracer: Tracing, typed: Typed, { status, value }: Result): boolean {
  if (value === undefined) return false
  if (isOfAnotherClass(tracer, typed, value) || tellsMore(tracer, typed, value)) return true
  const schemas = schemasOf(tracer)
  const said = schemas.ofType(typed)
  const given = schemas.ofValue(value)
  const isKey = status === '201' && /^(?:string|integer)$/.test(`${given.type}`)
  const isFile = given.format === binary.format
  const [wanted, found] = [said, given].map(({ items }) => recordOf(items).$ref)
  return (
    !mayBe(given, said, schemas) ||
    (wanted !== undefined && found !== undefined && wanted !== found) ||
    ((isKey || isFile) && schemas.resolved(said).properties !== undefined)
  )
}

/** `object`, `IEnumerable<object>` */
const saysNothing = (type: Type): boolean =>
  isVague(type) || (type.is === 'named' && type.of.length === 1 && saysNothing(type.of[0]!))

/** Whether a handler does something, or what it calls. */
const does =
  (what: RegExp) =>
  (
    { tracer: { program }, contract }: Pick<Reading, 'tracer' | 'contract'>,
    code: FunctionCode,
    module: Module,
  ): boolean =>
    [[code, module] as const, ...contract.helpers].some(([{ line, lastLine }, { path }]) =>
      what.test(program.excerpt(path, line, lastLine)),
    )

/** `context.Response.WriteAsync("pong")` */
const writesItself = does(
  /\bResponse\.(?:Body|Write|Redirect|SendFile|StatusCode|CopyTo|StartAsync)|\bHttpResponse\b/,
)
/** A writer of JSON that it has from elsewhere ends in one, too. */
const handsOutBody = does(/\bResponse\.Body(?:Writer)?\b(?!\s*=[^=])|\bUtf8JsonWriter\b/)

/** Whether errors, or what a handler gives back, may get another status somewhere. */
const changesStatuses = sets(
  /\b[Rr]esponse\.StatusCode\s*=(?!=)|\bI(?:Async)?(?:Exception|Result|Action)Filter\b|\b(?:Exception|Result|Action)FilterAttribute\b|\bIExceptionHandler(?:\w*Feature)?\b|\bStatusCodeSelector\b|\b(?:Add|Use)ProblemDetails\b|\bHttpResponseException\b|\bUseExceptionHandler\((?!")/,
)

const isMediaType = /^[\w.+-]+\/[\w.+*-]+$/

/** `[ProducesResponseType(typeof(User), 200)]`; one without a type leaves that to the code. */
function notePromises(
  { contract, tracer }: Reading,
  marks: Marks,
  { code, scope: { module }, bound }: Located<'function'>,
): { said: Set<string>; rest: DocumentedAnswer[] } {
  const said = new Set<string>()
  const rest: DocumentedAnswer[] = []
  const inner = unwrap(code.returns)
  // `[ProducesResponseType(404)] public Car Show(int id)` gives back a car, or fails with 500.
  const isVain = () =>
    inner !== undefined &&
    !isVague(inner) &&
    !/"(?:ActionResult|HttpResponseMessage|Results)"/.test(JSON.stringify(code.returns)) &&
    !givesNothing(inner) &&
    !isOfResults(tracer, { type: inner, module, bound }) &&
    !hasModules(tracer) &&
    !changesStatuses(tracer)
  for (const mark of marks.all(code, 'ProducesResponseType', 'SwaggerResponse')) {
    const values = mark.args.map(({ value }) => tracer.evaluate(value, marks.scope))
    const status = values.map(statusOf).find(Boolean)
    const type = values.find((one) => one.is === 'type' || (one.is === 'outside' && one.path === 'type'))
    if (!status || said.has(status) || (status === '404' && isVain())) continue
    if (!type) {
      rest.push({ status })
      continue
    }
    said.add(status)
    const isNothing =
      type.is === 'outside' && type.types?.[0]?.type.is === 'named' && type.types[0].type.name === 'void'
    const mediaType = values.map(plainTextOf).find((one) => isMediaType.test(one ?? '')) ?? 'application/json'
    contract.reply({ status, ...(!isNothing && { value: type, mediaType }) })
  }
  return { said, rest }
}
