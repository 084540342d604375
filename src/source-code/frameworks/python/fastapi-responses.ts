import { isRecord, type JsonObject, listOf, recordOf } from '../../../base/record'
import type { FunctionCode, Type } from '../../code'
import { leftOf } from '../../libraries/python-pydantic'
import { schemaIn } from '../../libraries/written-schemas'
import type { Contract } from '../../program/contract'
import { statusesWith } from '../../program/given-back'
import type { Call } from '../../program/natives'
import { partlyKnown } from '../../program/partly-known'
import { isVague } from '../../program/vague'
import {
  allOf,
  type Located,
  membersOf,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  shownBy,
  type Typed,
  typedIn,
  unknown,
  type Value,
} from '../../program/values'
import { isAnything, string } from '../../types/basics'
import { holdsUnknown, isEmpty, saysSomeObject } from '../../types/left-open'
import { type Schemas, schemasOf } from '../../types/schemas'
import { fill } from '../documented-answers'
import type { Reading } from '../routes'
import { statusNamed, statusOf } from '../status'
import { askForPage, pageIn } from './fastapi-pagination'
import { anyType, type MadeResponse, responseIn } from './responses'

// What a handler gives back is put into a response of the class that its route names, or a router or application for all.

type Named = Call['named']

const usual = 'fastapi.default_response_class'

/** `APIRouter(default_response_class=HTMLResponse)`, kept among what stands before its routes. */
export function usualResponse(named: Named): Value[] {
  const said = named.get('default_response_class')
  return said ? [outside(usual, { args: [said] })] : []
}

/** Notes how a route answers with what its handler gives back, and what else it is said to answer. */
export function noteAnswers(
  reading: Reading,
  named: Named,
  handler: Located<'function'>,
  value: Value,
): void {
  const { contract, tracer, guards } = reading
  const usualStatus = statusOf(named.get('status_code')) ?? '200'
  const statusesFor = statusesSet(contract, usualStatus)
  const all = [...new Set(allOf(value).flatMap(statusesFor))]
  const status = all.includes(usualStatus) ? usualStatus : all[0]!
  const { code, scope } = shownBy(handler)
  const { returns } = code
  askForPage(contract, pageIn(tracer, named.get('response_model'), returns && typedIn(scope, returns)))
  const model = modelOf(reading, handler, named)
  const responses = responseClass(guards, named)
  const before = contract.replies.length
  if (status === '204') contract.reply({ status })
  else if (responses) replyWith(reading, responses, value, named, returns)
  else if (model && !isMadeItself(schemasOf(tracer), value, model.said))
    replyWithModel(reading, model, value, status, named)
  // `-> None` is written as that, and so is what a function gives that returns nothing.
  else if (returns ? returns.is === 'named' && returns.name === 'None' : givesNothing(code))
    contract.reply({ status, schema: { type: 'null' } })
  else {
    if (partlyKnown(tracer).has(value)) contract.gaps.add('response-schema-unknown')
    for (const one of allOf(value)) {
      const response = responseIn(one)
      if (response) contract.reply({ ...response, status: response.status ?? status })
      else
        for (const own of statusesFor(one))
          contract.reply({ status: own, value: one, mediaType: 'application/json' })
    }
    if (returns?.is === 'nullable') contract.reply({ status, schema: { type: 'null' } })
  }
  // A model describes what is given back, whatever the status.
  const added = contract.replies.slice(before)
  const same = added.filter((one) => one.status === status)
  for (const other of all.filter((one) => !added.some((reply) => reply.status === one)))
    contract.replies.push(...same.map((one) => ({ ...one, status: other })))
  noteDeclared(reading, named.get('responses'))
}

/** `response.status_code = 404` may stand before what is given back. */
function statusesSet(contract: Contract, usualStatus: string): (given: Value) => string[] {
  const left = contract.status
  contract.status = undefined
  return (given) => {
    const said = statusesWith(given)
    return (said.length > 0 ? said : [left]).map((status = usualStatus) => status)
  }
}

/** What a route, or its handler, says of all that is given back. */
interface Model {
  /** `response_model=Page` */
  said: Value | undefined
  told: { schema: JsonObject } | { typed: Typed }
}

function modelOf({ tracer }: Reading, handler: Located<'function'>, named: Named): Model | undefined {
  const schemas = schemasOf(tracer)
  const given = named.get('response_model')
  // `dict` lets pass whatever the code gives.
  const isAny = given?.is === 'outside' && /^[dD]ict$/.test(given.path)
  const said = isAny || (given && saysSomeObject(schemas.ofValue(given))) ? undefined : given
  if (said && said.is !== 'constant') return { said, told: { schema: schemas.ofValue(said) } }
  const { code, scope } = shownBy(handler)
  const { returns } = code
  if (!returns || isVague(returns) || (returns.is === 'named' && returns.name.endsWith('Response')))
    return undefined
  const typed = typedIn(scope, returns)
  return saysSomeObject(schemas.ofType(typed)) ? undefined : { said, told: { typed } }
}

function replyWithModel(
  reading: Reading,
  { said, told }: Model,
  value: Value,
  status: string,
  named: Named,
): void {
  const { contract, tracer } = reading
  const mediaType = ownMediaType(reading, value)
  const schemas = schemasOf(tracer)
  const schema = 'schema' in told ? told.schema : schemas.ofType(told.typed)
  const whole = withGiven(schemas, schema, value) ?? schema
  const closed = leftOf(tracer, said, whole, named, 'response_model_')
  if (!closed) contract.gaps.add('response-schema-unknown')
  contract.reply({
    status,
    ...(closed === schema ? told : { schema: closed ?? {} }),
    ...(mediaType && { mediaType }),
  })
  replyBeside(reading, value, status)
}

/** `return Response(status_code=202)`: that goes out as it is, whatever the route says. */
function isMadeItself(schemas: Schemas, value: Value, model: Value | undefined): boolean {
  const made = allOf(value).map(responseIn)
  const isKnown = (one: MadeResponse | undefined) =>
    one !== undefined &&
    (!one.value ||
      !holdsUnknown(schemas.ofValue(one.value), schemas) ||
      (model !== undefined && isContradicted(schemas, schemas.ofValue(model), one.value)))
  return made.every(isKnown) && made.some((one) => /^2/.test(one?.status ?? '200'))
}

const givesNothing = ({ body }: FunctionCode): boolean =>
  !/"is":"(?:return","value|throw)"/.test(JSON.stringify(body))

/** The class that writes an answer, unless it writes JSON as all do. */
function responseClass(guards: readonly Value[], named: Named): Value | undefined {
  const nearest = guards.findLast((one) => one.is === 'outside' && one.path === usual)
  const said = named.get('response_class') ?? (nearest?.is === 'outside' ? nearest.args?.[0] : undefined)
  const one = said && oneOf(said)
  if (!one || one.is === 'unknown') return undefined
  const names = one.is === 'type' ? one.code.bases.map((base) => (base.is === 'named' ? base.name : '')) : []
  if (one.is === 'outside') names.push(one.path)
  return names.some((name) => name.endsWith('JSONResponse')) ? undefined : one
}

/** Notes what is sent; a response that a handler makes itself goes out as it is. */
function replyWith(reading: Reading, type: Value, value: Value, named: Named, returns?: Type): void {
  const { contract, tracer } = reading
  // `-> Redirect | None`: where it gives nothing, the class writes something.
  const givesMore = returns !== undefined && !(returns.is === 'named' && returns.name.endsWith('Response'))
  if (partlyKnown(tracer).has(value) || (givesMore && !madeOf(reading, type, unknown)))
    contract.gaps.add('response-schema-unknown')
  const status = statusOf(named.get('status_code'))
  for (const one of allOf(value)) {
    const own = responseIn(one)
    const response = own ?? madeOf(reading, type, one)
    if (!response) contract.gaps.add('response-schema-unknown')
    contract.reply({
      ...response,
      status: (own ? own.status : (status ?? response?.status)) ?? status ?? '200',
    })
  }
}

/** `class MsgpackResponse(Response): media_type = 'application/msgpack'`, where a handler makes one itself. */
function ownMediaType({ tracer, route }: Reading, value: Value): string | undefined {
  const said = allOf(value).map((one) =>
    one.is === 'object' && responseIn(one)
      ? plainTextOf(tracer.member(one, 'media_type', route.module))
      : undefined,
  )
  return said.every((one) => one === said[0]) ? said[0] : undefined
}

/** `data: Any` of a model, as the handler fills it. */
function withGiven(schemas: Schemas, said: JsonObject, value: Value): JsonObject | undefined {
  const model = schemas.resolved(said)
  const open = Object.entries(recordOf(model.properties)).filter(([, one]) => holdsAnything(one))
  if (open.length === 0 || allOf(value).some((one) => responseIn(one))) return undefined
  const given = recordOf(schemas.resolved(schemas.ofValue(value)).properties)
  const found = open.flatMap(([name]) => {
    const one = recordOf(given[name])
    return name in given && !holdsAnything(one) && !holdsUnknown(one, schemas) ? [[name, one] as const] : []
  })
  if (found.length === 0) return undefined
  return { ...model, properties: { ...recordOf(model.properties), ...Object.fromEntries(found) } }
}

const holdsAnything = (one: unknown): boolean =>
  isRecord(one) && (isAnything(one) || isEmpty(one) || listOf(one.anyOf).some(holdsAnything))

/** Other answers that a handler makes itself, beside the one that its model describes. */
function replyBeside({ contract }: Reading, value: Value, status: string): void {
  const all = allOf(value)
  // `return Response(lines, media_type='text/plain') if wants_text else page`
  const isMixed = all.some((one) => !isOfText(responseIn(one)))
  for (const one of all) {
    const response = responseIn(one)
    if (response?.status && response.status !== status) contract.reply(response)
    else if (isMixed && isOfText(response)) contract.reply({ ...response, status, value: shaped(string) })
  }
}

/**
 * `responses={404: {'model': Problem}, 200: {'content': {'image/*': {}}}}`: answers that may come, too, and what the code
 * leaves open of others.
 */
function noteDeclared({ contract, tracer }: Reading, declared: Value | undefined): void {
  const schemas = schemasOf(tracer)
  for (const [key, about] of membersOf(declared)) {
    const code = statusNamed(key.slice(key.lastIndexOf('.') + 1))
    if (!code) continue
    const said = membersOf(about)
    const model = said.get('model')
    const [type, content] = [...membersOf(said.get('content'))][0] ?? []
    const schema = model ? schemas.ofValue(model) : schemaIn(membersOf(content).get('schema'))
    const mediaType = type ?? (schema && 'application/json')
    const own = contract.replies.filter((one) => one.status === code)
    for (const one of own) {
      if (one.mediaType === anyType && type) one.mediaType = type
      fill(one, schemas, schema)
    }
    if (own.length > 0) continue
    const description = plainTextOf(said.get('description'))
    contract.replies.push({
      status: code,
      ...(description && { description }),
      ...(mediaType && { mediaType, schema: schema ?? {} }),
    })
  }
}

const isOfText = (response: MadeResponse | undefined): boolean =>
  response?.mediaType?.startsWith('text/') === true

/** `response_model=Page` above `return JSONResponse({'voices': …})`, where a page has none: nobody checks what goes out. */
function isContradicted(schemas: Schemas, model: JsonObject, given: Value): boolean {
  const said = schemas.resolved(model)
  const { properties } = schemas.resolved(schemas.ofValue(given))
  const isClosed = isRecord(said.properties) && !said.additionalProperties
  return isClosed && Object.keys(recordOf(properties)).some((name) => !(name in recordOf(said.properties)))
}

/** `HTMLResponse(content)`, as FastAPI itself calls it. */
function madeOf({ tracer, route }: Reading, type: Value, content: Value): MadeResponse | undefined {
  const { module, line } = route
  const call = { tracer, module, line, self: undefined, args: [content], named: new Map(), types: [] }
  const response = responseIn(oneOf(tracer.invoke(type, call)))
  if (!response?.mediaType) return response?.status ? response : undefined
  return response.mediaType.startsWith('text/') ? { ...response, value: shaped(string) } : response
}
