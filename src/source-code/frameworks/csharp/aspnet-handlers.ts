import { recordOf } from '../../../base/record'
import type { FunctionCode } from '../../code'
import { noteHandedOn, noteOwnChecks } from '../../libraries/csharp-validation'
import type { Contract, Reply } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { givesNothing, isVague } from '../../program/vague'
import {
  allOf,
  constant,
  eitherOf,
  type Located,
  type Module,
  outside,
  plainTextOf,
  unknown,
  type Value,
} from '../../program/values'
import { schemasOf } from '../../types/schemas'
import { type DocumentedAnswer, noteDocumented } from '../documented-answers'
import { classOf, Marks, methodOf } from '../marks'
import type { Reading } from '../routes'
import { statusOf } from '../status'
import { isOfResults, noteAnswers, unwrap } from './aspnet-answers'
import { noteAsked, sets } from './aspnet-asked'
import { answerOfErrors } from './aspnet-error-answers'
import { foreignBase } from './aspnet-marks'
import { argumentFor, noteOwnParts, type Sent } from './aspnet-parameters'
import { withProblems } from './aspnet-problems'
import { hasModules } from './aspnet-programs'
import { resultIn } from './aspnet-results'
import { noteHandler } from './aspnet-sign-in'

// What the handlers of ASP.NET take and answer, in controllers and without them.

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
  noteAnswers(reading, handler, value, { said, emptied })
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
