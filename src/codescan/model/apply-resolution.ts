import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import type { Parameter } from '../../openapi/document'
import { groupBy } from '../../openapi/import/group-by'
import { isReference } from '../../openapi/references/resolve-reference'
import { withHeaders } from './answered-headers'
import { incompleteMark } from './complete-schema'
import { untoldResponse, withOpen } from './gaps'
import { isSame } from './merge-values'
import { isNothing, ProposedSchemas } from './proposed-schema'
import type { GapResolution, ScanMedia, ScanOperation, ScanResponse } from './records'
import { atAddress, fittingAddress, isPath } from './right-addresses'
import { signedInBy, withoutCredentials } from './signed-in-by'

/**
 * An operation with what a model proposes for it, and the gaps that are left; undefined when the proposal holds
 * nothing to apply. Members that it does not speak of stay as they are.
 *
 * @param components the schemas that the operation refers to, by their names
 * @param securitySchemes the ways to sign in that the project is known to have
 */
export function applyResolution(
  operation: ScanOperation,
  resolution: GapResolution,
  components?: unknown,
  securitySchemes?: unknown,
): ScanOperation | undefined {
  const { bodySchema, responseSchemas, sseEvents } = resolution
  const { pathSchema, querySchema, headerSchema, cookieSchema } = resolution
  const { bodyRequired, signIn, unproven = [] } = resolution
  if (resolution.served === false && !unproven.includes('path'))
    return { ...operation, served: false, gaps: [] }
  const schemas = new ProposedSchemas(components)
  const isTyped = (one: ScanOperation) =>
    atAddress(one).parameters.every(({ in: place, schema }) => place !== 'path' || schemas.saysAll(schema))
  const changed = { ...operation }
  const closed = new Set<string>()
  const address = fittingAddress(operation.path, resolution.address)
  if (address !== undefined && !unproven.includes('path')) {
    closed.add('path-dynamic')
    // What the scan could not follow had a server of its own.
    delete changed.servers
    delete changed.address
    if (address !== operation.path) changed.address = address
    if (atAddress(changed).parameters.length < operation.parameters.length && isTyped(changed))
      closed.add('path-param-untyped')
  }
  const { server } = resolution
  const isServer = server !== undefined && isPath(server) && !server.includes('{')
  if (isServer && !unproven.includes('path')) {
    closed.add('path-dynamic')
    changed.servers = [{ url: server }]
  }
  // What another file says is not ours to change.
  if (isSaid(bodySchema) && !isReference(operation.requestBody)) {
    closed.add('body-unknown')
    if (isNothing(bodySchema)) delete changed.requestBody
    else {
      const { requestBody = { required: true } } = operation
      changed.requestBody = {
        ...requestBody,
        content: withSchema(operation.requestBody?.content, bodySchema, schemas),
      }
    }
    const content = changed.requestBody?.content ?? []
    if (content.every(({ schema }) => schemas.saysAll(schema, 'readOnly'))) closed.add('body-schema-unknown')
  }
  if (typeof bodyRequired === 'boolean' && changed.requestBody && !isReference(changed.requestBody))
    changed.requestBody = { ...changed.requestBody, required: bodyRequired }
  for (const [place, schema] of [
    ['path', pathSchema],
    ['query', querySchema],
    ['header', headerSchema],
    ['cookie', cookieSchema],
  ] as const) {
    // An object without properties says that there are none.
    if (!isRecord(schema) || !(schema.properties ?? schema.type) || schema.additionalProperties) continue
    changed.parameters = withParameters(changed.parameters, place, schema, schemas)
    closed.add(`${place}-unknown`)
    if (isTyped(changed)) closed.add('path-param-untyped')
  }
  const replies = Object.entries(recordOf(responseSchemas)).filter(
    ([status, schema]) => isStatus(status) && (schema === null || isSaid(schema)),
  )
  if (replies.length > 0) {
    changed.responses = withReplies(operation, replies as [string, Said | null][], schemas)
    // Refusals alone are no answer, and their bodies are often unclear.
    const answers = changed.responses.filter(({ statusCode }) => !/^[45]/.test(statusCode))
    // `{ 200: null, 403: … }`: somebody has found out that it never succeeds.
    const isRefused = replies.some(([status, schema]) => schema === null && /^2/.test(status))
    const isTold = answers.length > 0 || isRefused
    if (isTold) closed.add('response-unknown')
    const content = answers.flatMap((response) => response.content ?? [])
    if (isTold && content.every(({ schema, itemSchema }) => schemas.saysAll(schema ?? itemSchema)))
      closed.add('response-schema-unknown')
  }
  if (isSchema(resolution.responseHeaders))
    changed.responses = withHeaders(changed.responses, resolution.responseHeaders, schemas)
  if (isSchema(sseEvents)) {
    changed.responses = withEvents(changed.responses, sseEvents, schemas)
    closed.add('sse-events-unknown')
  }
  const gaps = new Set(operation.gaps)
  if (signIn) closed.add('auth-unknown')
  const isChanged = changed.responses !== operation.responses || changed.requestBody !== operation.requestBody
  if (closed.size === 0 && unproven.length === 0 && !isChanged) return undefined
  // There is an answer now, of which not all is known yet.
  for (const [part, said] of [
    ['body', bodySchema],
    ['response', responseSchemas],
  ] as const)
    if (closed.has(`${part}-unknown`) && (gaps.has(`${part}-unknown`) || isPartial(said)))
      gaps.add(`${part}-schema-unknown`)
  for (const [gap, said] of [
    ['query-unknown', querySchema],
    ['header-unknown', headerSchema],
    ['sse-events-unknown', sseEvents],
  ] as const)
    if (isPartial(said)) closed.delete(gap)
  // It answers elsewhere, and can't be brought there.
  const isAdrift =
    (resolution.address !== undefined && address === undefined) || (server !== undefined && !isServer)
  const open = isAdrift ? [...unproven, 'path' as const] : unproven
  const left = [...gaps].filter((gap) => !closed.has(gap))
  const whole = { ...changed, gaps: withOpen(left, open) }
  if (open.length > 0 && whole.confidence === 'high') whole.confidence = 'medium'
  // What following the code left in doubt, somebody has read now.
  if (whole.gaps.length === 0 && resolution.confidence === 'high') whole.confidence = 'high'
  if (!signIn) return whole
  return signIn === 'right'
    ? withoutCredentials(whole, securitySchemes)
    : signedInBy(whole, signIn, securitySchemes)
}

/** Whether a proposal itself says that there is more than it tells. */
const isPartial = (said: unknown): boolean =>
  Array.isArray(said)
    ? said.some(isPartial)
    : isRecord(said) && (listOf(said[incompleteMark]).length > 0 || Object.values(said).some(isPartial))

const isSchema = (value: unknown): value is JsonObject => isRecord(value) && Object.keys(value).length > 0

/** A body, or the same in several media types. */
type Said = JsonObject | JsonObject[]
const isSaid = (value: unknown): value is Said =>
  isSchema(value) || (Array.isArray(value) && value.length > 0 && value.every(isSchema))
const isStatus = (name: string) => /^(?:[1-5](?:\d\d|XX)|default)$/.test(name)

/** Media types whose content is made of members; a schema without any means one of the others. */
const holdsMembers = ({ mediaType }: ScanMedia) => /json|xml|yaml|form/i.test(mediaType)
const hasMembers = ({ type }: JsonObject) =>
  type === undefined || [type].flat().some((kind) => /^(?:object|array)$/.test(String(kind)))
const isText = ({ schema }: ScanMedia) => recordOf(schema).type === 'string'

/**
 * A proposal speaks of one kind of content, where something is open before all others, and of those that say the same.
 * If it names media types, there are no others.
 */
function withSchema(
  content: readonly ScanMedia[] | undefined,
  said: Said,
  schemas: ProposedSchemas,
): ScanMedia[] {
  if (Array.isArray(said)) return withEach(content, said, schemas)
  const { contentMediaType, ...schema } = said
  const named = [contentMediaType].flat().flatMap((one) => (typeof one === 'string' ? one.toLowerCase() : []))
  if (!content?.length && named.length === 0) named.push('application/json')
  const all = (content ?? []).filter((media) => !media.itemSchema)
  const isOpen = (media: ScanMedia) => !schemas.saysAll(media.schema)
  if (!content || named.length > 0) {
    const only = named.map((mediaType) => {
      const known = all.find((media) => media.mediaType === mediaType)
      return { ...known, mediaType, schema: schemas.inferred(known?.schema, schema) }
    })
    return [...(content ?? []).filter((media) => media.itemSchema), ...only]
  }
  // Where a text stood for all of it, an object says that this is JSON.
  const isStructured = hasMembers(schema) && (schema.type ?? schema.properties) !== undefined
  if (isStructured && all.length > 0 && all.every((media) => !holdsMembers(media) && isText(media)))
    return withSchema(content, { ...schema, contentMediaType: 'application/json' }, schemas)
  const fitting = all.filter((media) => holdsMembers(media) === hasMembers(schema))
  const meant = fitting.length > 0 ? fitting : all
  const first = meant.find(isOpen) ?? meant[0]
  return content.map((media) =>
    meant.includes(media) && isSame(media.schema, first?.schema)
      ? { ...media, schema: schemas.inferred(media.schema, schema) }
      : media,
  )
}

/** Alternatives of one media type stand together. */
function withEach(
  content: readonly ScanMedia[] | undefined,
  all: readonly JsonObject[],
  schemas: ProposedSchemas,
): ScanMedia[] {
  const byType = groupBy(all, ({ contentMediaType }) => String(contentMediaType ?? 'application/json'))
  const events = (content ?? []).filter((media) => media.itemSchema)
  const others = (content ?? []).filter((media) => !media.itemSchema)
  const whole = [...byType].flatMap(([contentMediaType, same]) => {
    const own = same.map(({ contentMediaType: _, ...schema }) => schema)
    const schema = own.length > 1 ? { anyOf: own } : own[0]
    return withSchema(others, { ...schema, contentMediaType }, schemas)
  })
  return [...events, ...whole]
}

function withParameters(
  parameters: readonly Parameter[],
  place: string,
  { properties, required }: JsonObject,
  schemas: ProposedSchemas,
): Parameter[] {
  const proposed = new Map(
    Object.entries(recordOf(properties)).filter(
      ([name, schema]) => isRecord(schema) && !(place === 'header' && isNoParameter.test(name)),
    ),
  )
  const kept = parameters.flatMap((parameter): Parameter[] => {
    const name = parameter.name ?? ''
    const schema = parameter.in === place ? proposed.get(name) : undefined
    if (!schema) return [parameter]
    proposed.delete(name)
    // What stands in the path is there, and always sent.
    if (place === 'path')
      return [
        isNothing(schema)
          ? parameter
          : { ...parameter, schema: schemas.inferred(parameter.schema, schema as JsonObject) },
      ]
    if (isNothing(schema)) return []
    return [
      {
        ...parameter,
        ...(Array.isArray(required) && { required: required.includes(name) }),
        schema: schemas.inferred(parameter.schema, schema as JsonObject),
      },
    ]
  })
  const added = [...proposed].flatMap(([name, schema]): Parameter[] => {
    if (isNothing(schema) || place === 'path') return []
    const { description, ...rest } = recordOf(schema)
    return [
      {
        name,
        in: place,
        ...(typeof description === 'string' && { description }),
        required: listOf(required).includes(name),
        schema: schemas.inferred(undefined, rest),
      },
    ]
  })
  return [...kept, ...added]
}

/** OpenAPI says these elsewhere. */
const isNoParameter = /^(?:accept|content-type|authorization)$/i

/** @param replies by their status; null for one that is never answered */
function withReplies(
  { responses }: ScanOperation,
  replies: [string, Said | null][],
  schemas: ProposedSchemas,
): ScanResponse[] {
  const proposed = new Map(replies)
  const isAnswered = [
    ...new Set([...responses.map(({ statusCode }) => statusCode), ...proposed.keys()]),
  ].some((status) => !/^(?:[45]|default$)/.test(status) && proposed.get(status) !== null)
  // Beside others, one that is not there says nothing; alone, it has no body.
  const isNoDefault = isAnswered && isNothing(proposed.get('default'))
  const isGone = ({ statusCode }: ScanResponse) =>
    proposed.get(statusCode) === null || (statusCode === 'default' && isNoDefault)
  const known = responses.filter((response) => !isSame(response, untoldResponse) && !isGone(response))
  const kept = known.map((response) => {
    const schema = proposed.get(response.statusCode)
    proposed.delete(response.statusCode)
    if (!schema || isReference(response)) return response
    const { content, ...rest } = response
    return isNothing(schema) ? rest : { ...rest, content: withSchema(content, schema, schemas) }
  })
  if (isNoDefault) proposed.delete('default')
  const added = [...proposed].flatMap(([statusCode, schema]): ScanResponse[] =>
    schema
      ? [
          {
            statusCode,
            description:
              !Array.isArray(schema) && typeof schema.description === 'string'
                ? schema.description
                : 'Response',
            ...(!isNothing(schema) && { content: withSchema(undefined, schema, schemas) }),
          },
        ]
      : [],
  )
  const all = [...kept, ...added]
  return all.length > 0 ? all : [untoldResponse]
}

function withEvents(
  responses: readonly ScanResponse[],
  events: JsonObject,
  schemas: ProposedSchemas,
): ScanResponse[] {
  const mediaType = 'text/event-stream'
  const isStream = ({ content }: ScanResponse) => content?.some((media) => media.mediaType === mediaType)
  const target = responses.find(isStream) ?? responses.find(({ statusCode }) => statusCode === '200')
  const stream = { mediaType, itemSchema: schemas.inferred(undefined, events) }
  if (!target)
    return [...responses, { statusCode: '200', description: 'A stream of events', content: [stream] }]
  return responses.map((response) => {
    if (response !== target) return response
    const content = response.content ?? []
    return {
      ...response,
      content: isStream(response)
        ? content.map((media) =>
            media.mediaType === mediaType
              ? { ...media, itemSchema: schemas.inferred(media.itemSchema, events) }
              : media,
          )
        : [...content, stream],
    }
  })
}
