import { recordOf } from '../../../base/record'
import type { Mark } from '../../code'
import type { Reply } from '../../program/contract'
import { methodsOf, type Native, type Property, type Tracing } from '../../program/natives'
import {
  allOf,
  constant,
  eitherOf,
  type Module,
  oneOf,
  outside,
  plainTextOf,
  unknown,
  type Value,
} from '../../program/values'
import { schemasOf } from '../../types/schemas'
import type { Reading } from '../routes'
import { sets } from './aspnet-asked'
import { type Filter, filterOf } from './aspnet-marks'
import { OfProgram } from './aspnet-programs'
import { resultIn } from './aspnet-results'

// Filters of a program's own that put what controllers answer into something else, or answer in their place:
// `context.Result = new ObjectResult(new Answer { Data = result.Value })`.

const given = new OfProgram((): Filter[] => [])

/** `options.Filters.Add<WrapFilter>()` */
export const noteWrapper = (tracer: Tracing, filter: Filter | undefined): void => {
  if (filter) given.now(tracer).push(filter)
}

interface Handed {
  reply: Reply
  value: Value
  made: Value[]
  /** The handler comes after the first half of the filter, so that this half can only answer in its place. */
  isAhead: boolean
  /** What it answers then, such as with what a cache has kept of the same. */
  ahead: Value[]
}
const context = 'aspnet.Answer'
const result = 'aspnet.Answered'
const handedTo = (self: Value | undefined): Handed | undefined => {
  const one = oneOf(self)
  return one.is === 'outside' ? (one.data as Handed | undefined) : undefined
}

/** Says of each answer what it is when all filters have seen it. */
export function noteWrapped({ tracer, contract }: Reading, module: Module, marks: readonly Mark[]): void {
  const own = marks.flatMap((one) => filterOf(tracer, module, one) ?? [])
  const filters = [...given.around(tracer, module).flat(), ...own].filter(({ wraps }) => wraps)
  for (const { wraps } of filters) {
    for (const reply of contract.replies) {
      if (!reply.status.startsWith('2') || !reply.mediaType?.includes('json')) continue
      const value = reply.value ?? (reply.typed ? tracer.instance(reply.typed) : unknown)
      const data: Handed = { reply, value, made: [], ahead: [], isAhead: /^OnAction/.test(wraps!.code.name) }
      tracer.limited(3000, () =>
        tracer.call(wraps!, [outside(context, { data }), outside(`${context}.next`, { data })], module),
      )
      if (data.ahead.length > 0 && data.made.length === 0) continue
      const made = data.made.flatMap((one) => resultIn(one) ?? [])
      const good = made.flatMap(({ status, value }) => (status.startsWith('2') && value ? value : []))
      // It only refuses some requests: `context.Result = new BadRequestObjectResult(errors)`
      if (made.length > 0 && good.length === 0) continue
      delete reply.typed
      delete reply.schema
      // What it can't be told to be is unknown.
      reply.value = good.length > 0 ? eitherOf(good) : unknown
    }
  }
}

/** `action.MethodInfo.GetCustomAttribute<NeedsBasketAttribute>()`: it only means actions with that. */
const asksForMark = /\bGetCustomAttribute<(\w+?)(?:Attribute)?>/

/** Who is let in is judged elsewhere. */
const isRefusal = ({ status }: { status: string }) => /^(?!40[13])[345]/.test(status)

/** `[NeedsBasket] IActionResult Pay()`: a filter answers those who have none, and the handler never sees them. */
export function noteRefusals({ tracer, contract }: Reading, module: Module, marks: readonly Mark[]): void {
  const own = marks.flatMap((one) => filterOf(tracer, module, one) ?? [])
  const { query, body } = contract
  const takesSomething = query.members.size + body.members.size > 0 || body.typed !== undefined
  for (const { runs, source } of [...given.around(tracer, module).flat(), ...own]) {
    if (!runs || !/\.Result\s*=(?!=)/.test(source)) continue
    if (/\bModelState\b/.test(source) && !takesSomething) continue
    const [, wanted] = asksForMark.exec(source) ?? []
    if (wanted && !marks.some(({ name }) => name.replace(/Attribute$/, '') === wanted)) continue
    const reply: Reply = { status: '200' }
    const data: Handed = { reply, value: unknown, made: [], ahead: [], isAhead: true }
    tracer.limited(3000, () =>
      tracer.call(runs, [outside(context, { data }), outside(`${context}.next`, { data })], module),
    )
    const answered = runs.code.parameters.length > 1 ? data.ahead : data.made
    const refusals = answered.flatMap((one) => resultIn(one) ?? []).filter(isRefusal)
    // What the attribute says decides between them.
    if (wanted && new Set(refusals.map(({ status }) => status)).size > 1)
      contract.gaps.add('response-unknown')
    else
      for (const { status, value, mediaType } of refusals)
        if (!contract.replies.some((one) => one.status === status))
          contract.reply({ status, ...(value && { value }), ...(mediaType && { mediaType }) })
  }
}

const problemType = 'application/problem+json'
const tellsProblem = ['type', 'title', 'status', 'detail', 'instance']

const saysType = sets(/\bnew ProducesAttribute\(/)
/** Whether texts are written as JSON, too. */
const quotesTexts = sets(/\bStringOutputFormatter\b/)

/** `NotFound("No such car")` is written as it stands, and problems say that they are some. */
export function noteMediaTypes(
  { tracer, contract }: Reading,
  marks: readonly Mark[],
  isOfEndpoints: boolean,
): void {
  const isQuoted = isOfEndpoints || quotesTexts(tracer)
  const isSaid = marks.some(({ name }) => name === 'Produces') || saysType(tracer)
  const schemas = schemasOf(tracer)
  for (const reply of contract.replies) {
    if (isSaid && reply.mediaType === problemType) reply.mediaType = 'application/json'
    if (isSaid || reply.mediaType !== 'application/json' || reply.schema) continue
    const schema = reply.typed ? schemas.ofType(reply.typed) : schemas.ofValue(reply.value)
    const { type, format, properties } = schemas.resolved(schema)
    if ([type].flat().includes('string') && !format && !isQuoted) reply.mediaType = 'text/plain'
    if (tellsProblem.every((name) => Object.hasOwn(recordOf(properties), name))) reply.mediaType = problemType
  }
}

/** `[Produces("application/xml")]`, `[Consumes("application/x-msgpack")]`: only of JSON is it known how it writes objects. */
export function noteFormats({ tracer, contract }: Reading, module: Module, marks: readonly Mark[]): void {
  const formatBy = (mark: string) => {
    const { args = [] } = marks.find(({ name }) => name === mark) ?? {}
    const all = args.flatMap(({ value }) => plainTextOf(tracer.evaluate(value, module.scope)) ?? [])
    return all.some((one) => /^application\/json\b/.test(one))
      ? undefined
      : all.find((one) => /^application\/(?!.*form)/.test(one))
  }
  const [given, taken] = [formatBy('Produces'), formatBy('Consumes')]
  const open = { type: 'object', 'x-discovery-incomplete': ['properties'] }
  for (const reply of given ? contract.replies : []) {
    if (reply.mediaType !== 'application/json') continue
    reply.mediaType = given
    if (!given!.endsWith('json')) reply.schema = open
  }
  const { body, bodyTypes } = contract
  if (!taken || !body.typed || !bodyTypes.delete('application/json')) return
  bodyTypes.add(taken)
  if (taken.endsWith('json')) return
  delete body.typed
  body.members.clear()
  body.schema = open
}

const put: Native = ({ self, args: [made] }) => {
  if (made) handedTo(self)?.made.push(...allOf(made))
  return undefined
}

export const wrappers: { calls: Record<string, Native>; members: Record<string, Property> } = {
  calls: {
    [`${context}.Result=`]: put,
    // `var executed = await next();`
    [`${context}.next`]: ({ data }) => {
      const handed = data as Handed
      if (handed.isAhead) handed.ahead.push(...handed.made.splice(0))
      return outside(context, { data })
    },
    [`${result}.Value=`]: ({ self, args: [value] }) => {
      const handed = handedTo(self)
      if (handed && value)
        handed.made.push(outside('result', { data: { status: handed.reply.status, value } }))
      return undefined
    },
  },
  members: {
    [`${context}.Result`]: (self) => outside(result, { data: handedTo(self) }),
    ...methodsOf<Property>([result], {
      Value: (self) => handedTo(self)?.value,
      StatusCode: (self) => constant(Number(handedTo(self)?.reply.status ?? 200)),
    }),
  },
}
