import { type JsonObject, recordOf } from '../../../base/record'
import type { FunctionCode, TypeCode } from '../../code'
import { Contract, type Reply } from '../../program/contract'
import type { Knowledge, Native } from '../../program/natives'
import { allOf, oneOf, outside, shaped, unknown, unset, type Value } from '../../program/values'
import { isEmpty } from '../../types/left-open'
import { schemasOf } from '../../types/schemas'
import { classOf, type Marks } from '../marks'
import type { Reading } from '../routes'
import { partsOf } from './nest-apps'
import { context } from './nest-metadata'

// Interceptors may write all answers anew: `next.handle().pipe(map((data) => ({ data, success: true })))`.

const [next, given] = ['nest.CallHandler', 'nest.Answer']
const answerOf = (value: Value): Value => outside(given, { data: value })

const leavesAlone =
  /^(?:skip|bypass|raw|without|no|ignore|exclude|disable)\w*(?:transform|wrap|respon|format|intercept|envelope)/i

/** The handler's answer as it is sent, when all have had it who stand around that. */
export function writeAnew(reading: Reading, marks: Marks, type: TypeCode, code: FunctionCode): void {
  const { tracer, contract, route } = reading
  const above = partsOf(tracer).around.get(type)?.interceptors ?? []
  const own = [code, type].flatMap((marked) =>
    marks
      .all(marked, 'UseInterceptors')
      .flatMap(({ args }) =>
        args.flatMap(({ value }) => classOf(tracer, tracer.evaluate(value, marks.scope)) ?? []),
      ),
  )
  // `@SkipTransform()` is for one of them.
  const isSpared = [...code.marks, ...type.marks].some(({ name }) => leavesAlone.test(name))
  for (const one of [...own, ...above.toReversed()]) {
    const self = tracer.call(one, [], one.module)
    const method = tracer.member(self, 'intercept', one.module)
    if (method.is !== 'function') continue
    for (const reply of contract.replies) {
      const isText = /^text\/(?:html|plain)$/.test(reply.mediaType ?? '') && oneOf(reply.value).is === 'text'
      if (
        !reply.status.startsWith('2') ||
        (reply.mediaType && reply.mediaType !== 'application/json' && !isText)
      )
        continue
      const before = answerOf(held(reading, reply))
      // What it looks for in all requests is nothing that this one is asked for.
      tracer.contract = new Contract(contract.method)
      tracer.contract.isWriting = true
      const ways = allOf(
        tracer.call(method, [outside(context), outside(next, { data: before })], route.module),
      )
      const { status } = tracer.contract
      tracer.contract = contract
      const answers = ways.filter((way) => way.is === 'outside' && way.path === given)
      const after = isSpared ? before : (answers.find((way) => way !== before) ?? before)
      // `if (data === undefined) context.switchToHttp().getResponse().status(204)`
      const isBare = isNothing(before.is === 'outside' ? (before.data as Value) : unset)
      if (isBare && status && !isSpared) reply.status = status
      if (after === before || after.is !== 'outside' || isNothing(after.data as Value)) continue
      if (isDescribed(reading, reply, after.data as Value)) continue
      Object.assign(reply, {
        mediaType: 'application/json',
        value: after.data,
        typed: undefined,
        schema: undefined,
      })
    }
  }
}

const isNothing = (value: Value): boolean =>
  allOf(value).every((one) => one.is === 'constant' && one.value === null)

/** The documentation has it as it is sent: `@ApiOkResponse({ type: WrappedUser })` */
function isDescribed({ tracer }: Reading, { schema }: Reply, sent: Value): boolean {
  const schemas = schemasOf(tracer)
  const fieldsOf = (one: JsonObject) => Object.keys(recordOf(schemas.resolved(one).properties))
  const [said, all] = [schema ? fieldsOf(schema) : [], fieldsOf(schemas.ofValue(sent))]
  return all.length > 0 && all.every((name) => said.includes(name))
}

function held({ tracer }: Reading, reply: Reply): Value {
  const schemas = schemasOf(tracer)
  const schema =
    reply.schema ?? (reply.typed ? schemas.ofType(reply.typed) : reply.value && schemas.ofValue(reply.value))
  // What an answer has, and what it lacks, decides what becomes of it.
  if (reply.value && (!schema || isEmpty(schema))) return reply.value
  // What is nothing is not written.
  return schema ? shaped(schema) : unset
}

/** Each step of `pipe` that makes something else of an answer. */
const pipe: Native = ({ tracer, self, args, module }) => {
  const before = oneOf(self)
  if (before.is !== 'outside') return self
  return args.reduce<Value>((answer, step) => {
    const one = oneOf(step)
    if (answer.is !== 'outside') return answer
    // `map(this.strategy.out)` makes something of it that can't be told.
    if (one.is === 'outside' && /\bmap\(\)$/.test(one.path)) return answerOf(unknown)
    const isMap = one.is === 'function' && /\bmap$/.test(one.within ?? '')
    return isMap ? answerOf(tracer.call(one, [answer.data as Value], module)) : answer
  }, before)
}

export const interceptorCalls: Knowledge['calls'] = {
  [`${next}.handle`]: ({ self }) => {
    const one = oneOf(self)
    return one.is === 'outside' ? (one.data as Value) : unknown
  },
  [`${given}.pipe`]: pipe,
}
