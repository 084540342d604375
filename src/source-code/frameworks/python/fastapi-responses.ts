import { isRecord, type JsonObject, listOf, recordOf } from '../../../base/record'
import type { Type } from '../../code'
import { schemaIn } from '../../libraries/written-schemas'
import type { Call } from '../../program/natives'
import { partlyKnown } from '../../program/partly-known'
import {
  allOf,
  membersOf,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  unknown,
  type Value,
} from '../../program/values'
import { isAnything, string } from '../../types/basics'
import { holdsUnknown, isEmpty } from '../../types/left-open'
import { type Schemas, schemasOf } from '../../types/schemas'
import { fill } from '../documented-answers'
import type { Reading } from '../routes'
import { statusNamed, statusOf } from '../status'
import { anyType, type MadeResponse, responseIn } from './responses'

// What a handler gives back is put into a response of the class that its route names, or a router or application for all.

type Named = Call['named']

const usual = 'fastapi.default_response_class'

/** `APIRouter(default_response_class=HTMLResponse)`, kept among what stands before its routes. */
export function usualResponse(named: Named): Value[] {
  const said = named.get('default_response_class')
  return said ? [outside(usual, { args: [said] })] : []
}

/** The class that writes an answer, unless it writes JSON as all do. */
export function responseClass(guards: readonly Value[], named: Named): Value | undefined {
  const nearest = guards.findLast((one) => one.is === 'outside' && one.path === usual)
  const said = named.get('response_class') ?? (nearest?.is === 'outside' ? nearest.args?.[0] : undefined)
  const one = said && oneOf(said)
  if (!one || one.is === 'unknown') return undefined
  const names = one.is === 'type' ? one.code.bases.map((base) => (base.is === 'named' ? base.name : '')) : []
  if (one.is === 'outside') names.push(one.path)
  return names.some((name) => name.endsWith('JSONResponse')) ? undefined : one
}

/** Notes what is sent; a response that a handler makes itself goes out as it is. */
export function replyWith(reading: Reading, type: Value, value: Value, named: Named, returns?: Type): void {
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
export function ownMediaType({ tracer, route }: Reading, value: Value): string | undefined {
  const said = allOf(value).map((one) =>
    one.is === 'object' && responseIn(one)
      ? plainTextOf(tracer.member(one, 'media_type', route.module))
      : undefined,
  )
  return said.every((one) => one === said[0]) ? said[0] : undefined
}

/** `data: Any` of a model, as the handler fills it. */
export function withGiven(schemas: Schemas, said: JsonObject, value: Value): JsonObject | undefined {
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
export function replyBeside({ contract }: Reading, value: Value, status: string): void {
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
export function noteDeclared({ contract, tracer }: Reading, declared: Value | undefined): void {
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
export function isContradicted(schemas: Schemas, model: JsonObject, given: Value): boolean {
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
