import { type JsonObject, recordOf } from '../../../base/record'
import { type FunctionCode, returnedIn, type Type } from '../../code'
import type { Reply } from '../../program/contract'
import type { Meaning } from '../../program/meanings'
import type { Tracing } from '../../program/natives'
import { Noted } from '../../program/once'
import { givesNothing, isVague } from '../../program/vague'
import {
  allOf,
  eitherOf,
  type Located,
  type Module,
  oneOf,
  type Typed,
  unknown,
  type Value,
} from '../../program/values'
import { binary } from '../../types/basics'
import { isEmpty } from '../../types/left-open'
import { schemasOf } from '../../types/schemas'
import { mayBe } from '../documented-answers'
import { failsAlways } from '../handler-code'
import { replyToErrors } from '../replies'
import type { Reading } from '../routes'
import { answerOfErrors } from './aspnet-error-answers'
import { foreignBase } from './aspnet-marks'
import { isRefusal } from './aspnet-problems'
import { hasWritten, typeSet, usualStatus } from './aspnet-responses'
import { type Result, resultIn, statuses } from './aspnet-results'

/** Something of the program makes answers of errors. */
export const answersErrors = new Noted<true>()

// What handlers of ASP.NET answer with all that they give back, write and throw.

/** What `Results<Ok<Todo>, NotFound>` says. */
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

/** `Task<ActionResult<Car>>` gives back a car. */
export const unwrap = (type: Type | undefined): Type | undefined =>
  type?.is === 'named' && /^(?:Task|ValueTask|ActionResult)$/.test(type.name) && type.of[0]
    ? unwrap(type.of[0])
    : type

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
    const hasFields = schemas.resolved(schema).properties !== undefined
    const others = given.filter(({ value }) => {
      const own = schemas.ofValue(value)
      // `NotFound("No such car")` is no problem with a title.
      return value && ((hasFields && own.type === 'string') || !mayBe(own, schema, schemas))
    })
    for (const { status, ...other } of others) contract.reply({ status, ...other })
    // The framework itself refuses what a request lacks, which the code may tell as well.
    const isOfCode = promised.status !== '400' || given.some(isRefusal)
    if (others.length > 0 && others.length === given.length && isOfCode)
      contract.replies.splice(contract.replies.indexOf(promised), 1)
  }
}

/** Whether a type is no data itself, but stands for a whole answer. */
export function isOfResults(tracer: Tracing, typed: Typed): boolean {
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

interface Answering {
  reading: Reading
  handler: Located<'function'>
  /** All that the handler may give back. */
  given: readonly Value[]
  /** The statuses of which an attribute says all. */
  said: ReadonlySet<string>
  /** What a null is answered with: nothing, for which controllers have a status of its own. */
  emptied: 'empty' | 'gone' | false
  /** What the handler says that it gives back: a result, or data. */
  returns: Type | undefined
  isResult: boolean
  typed: Typed | undefined
}

const isGood = (status: string) => status.startsWith('2')

function add({ reading, said }: Answering, status: string, reply: Omit<Partial<Reply>, 'status'>): void {
  if (!said.has(status)) reading.contract.reply({ status, ...reply })
}

/** Errors are answers where the program has something that makes them so. */
function noteThrown(reading: Reading, { body }: FunctionCode): void {
  const { tracer, contract } = reading
  // `string Wash() => throw new NotImplementedException()` of an interface is for other classes to write.
  if (returnedIn(body).length > 0)
    tracer.thrown = tracer.thrown.filter((error) => {
      const one = oneOf(error)
      return one.is !== 'outside' || !one.path.startsWith('NotImplementedException')
    })
  const before = contract.replies.length
  if (answersErrors.in(tracer)) replyToErrors({ tracer, contract })
  for (const reply of contract.replies.slice(before))
    if (!reply.value) Object.assign(reply, answerOfErrors(reading))
}

/** `Results<Ok<Todo>, NotFound>` says all there is to answer. */
function notePromised(answering: Answering, results: ReturnType<typeof promised>): void {
  const { module } = answering.handler.scope
  const { bound } = answering.handler
  const made = answering.given.flatMap((one) => resultIn(one) ?? [])
  // `Results<PhysicalFileHttpResult, NotFound>` and `Ok<object>` leave it to the code what that is.
  const telling = results.filter(
    ({ status, type }) => !type || !saysNothing(type) || !made.some((one) => one.status === status),
  )
  for (const { status, type } of telling)
    add(answering, status, type ? { typed: { type, module, bound }, mediaType: 'application/json' } : {})
  for (const { status, value, mediaType } of made)
    if (!telling.some((one) => one.status === status))
      add(answering, status, value ? { value, ...(mediaType && { mediaType }) } : {})
}

/** `Ok(car)`, `NotFound()` */
function noteResults(answering: Answering): void {
  const { reading, given, emptied, typed } = answering
  for (const made of given.flatMap((one) => resultIn(one) ?? [])) {
    const { status, value, mediaType } = made
    // `Ok(null)`, `Created("", null)`
    const isLeftOut = emptied && value !== undefined && isNull(value)
    if (isLeftOut) add(answering, status === '200' && emptied === 'gone' ? '204' : status, {})
    else if (!value) add(answering, status, {})
    else {
      const isAsSaid = isGood(status) && typed !== undefined && !isOther(reading.tracer, typed, made)
      add(answering, status, { ...(isAsSaid ? { typed } : { value }), ...(mediaType && { mediaType }) })
    }
  }
}

/** `[ProducesResponseType(typeof(Car), 200)]` above a handler that gives back nothing but `Accepted()`, or `Ok()` */
function forgetVain({ reading: { contract }, handler, given, said }: Answering): void {
  const made = given.map(resultIn)
  const statuses = made.map((one) => one?.status)
  if (statuses.includes(undefined) || returnedIn(ownBody(handler)).length !== 1) return
  const isVain = ({ status }: Reply) => isGood(status) && said.has(status) && !statuses.includes(status)
  contract.replies.splice(0, Infinity, ...contract.replies.filter((one) => !isVain(one)))
  for (const one of contract.replies)
    if (made.every((other) => other?.status === one.status && !other.value)) {
      delete one.value
      delete one.mediaType
    }
}

const ownBody = ({ code }: Located<'function'>) => code.body.filter((one) => one.is !== 'function')

/** What is given back as it is: `public Car Show(int id) => cars.Find(id)` */
function notePlain(answering: Answering): void {
  const { reading, handler, emptied, returns, isResult, typed } = answering
  const { contract, tracer } = reading
  const { code, scope } = handler
  const usual = usualStatus(contract)
  const rest = answering.given.filter((one) => !resultIn(one))
  // `() => Resume()` gives back what that does, unless it writes an answer itself.
  const isSilent =
    ((rest.length > 0 && rest.every(isNull)) || returnedIn(ownBody(handler)).length === 0) &&
    !writesItself(reading, code, scope.module)
  const isNothing = returns ? givesNothing(returns) : isSilent
  if (hasWritten(contract) && (isNothing || !returns || isResult)) return
  // `adapter.ProcessAsync(Request, Response)` of a package reads the body and answers.
  const isElsewhere = isNothing && !hasWritten(contract) && contract.isHandedOn
  if (isElsewhere) contract.isBodyElsewhere = true
  // `XmlWriter.Create(Response.Body)` of a package writes the answer.
  const isUnread =
    isElsewhere || (isNothing && !hasWritten(contract) && handsOutBody(reading, code, scope.module))
  if (isUnread) add(answering, usual, { value: unknown, mediaType: typeSet(contract) ?? 'application/json' })
  else if (isNothing) add(answering, usual, {})
  else if (typed) {
    const { type } = typed
    const whole = emptied === 'gone' && type.is === 'nullable' ? type.of : type
    const isText = whole.is === 'named' && whole.name === 'string'
    const isFile = schemasOf(tracer).ofType({ ...typed, type: whole }).format === binary.format
    const mediaType = isText ? 'text/plain' : isFile ? 'application/octet-stream' : 'application/json'
    if (rest.length > 0 && tellsMore(tracer, typed, eitherOf(rest)))
      for (const one of rest) add(answering, usual, { value: one })
    else add(answering, usual, { typed: { ...typed, type: whole }, mediaType })
    if (whole !== type) add(answering, '204', {})
  } else for (const one of rest) if (!isNull(one)) add(answering, usual, { value: one })
}

/** `[ProducesResponseType(typeof(Car), 201)] public Car Add(Car car)` answers 200, whatever stands above it. */
function isPlain({ reading, handler, given, said, typed }: Answering): boolean {
  const mayBeResult = JSON.stringify(handler.code.returns ?? '').includes('"ActionResult"')
  const isData = (one: Value) => /^(?:object|instance|list|shaped|text)$/.test(one.is)
  return (
    typed !== undefined &&
    !said.has(usualStatus(reading.contract)) &&
    given.every((one) => !resultIn(one) && (!mayBeResult || isData(one)))
  )
}

/** Notes all that a handler answers, of which attributes may have said something already. */
export function noteAnswers(
  reading: Reading,
  handler: Located<'function'>,
  value: Value,
  { said, emptied }: Pick<Answering, 'said' | 'emptied'>,
): void {
  const { tracer, contract } = reading
  const { code, scope, bound } = handler
  noteThrown(reading, code)
  if (failsAlways(code, [...contract.helpers.keys()])) {
    if (contract.replies.length === 0) contract.reply({ status: '500', ...answerOfErrors(reading) })
    return
  }
  const returns = unwrap(code.returns)
  const own = returns && { type: returns, module: scope.module, bound }
  const isResult = own !== undefined && isOfResults(tracer, own)
  const typed = own && !isVague(returns) && !isResult ? own : undefined
  const given = allOf(value)
  const answering: Answering = { reading, handler, given, said, emptied, returns, isResult, typed }
  const results = promised(code.returns)
  if (results.length > 0) {
    notePromised(answering, results)
    return
  }
  noteOthers(reading, said, given)
  noteResults(answering)
  if (given.some((one) => isGood(resultIn(one)?.status ?? ''))) {
    forgetVain(answering)
    return
  }
  const isSaid = ({ status }: Reply) => said.has(status) && isGood(status)
  if (isPlain(answering))
    contract.replies.splice(0, Infinity, ...contract.replies.filter((one) => !isSaid(one)))
  else if ([...said].some(isGood)) return
  notePlain(answering)
}
