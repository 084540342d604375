import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import type { Parameter, Schema } from '../../openapi/document'
import { isReference } from '../../openapi/references/resolve-reference'
import { incompleteMark } from './complete-schema'
import { untoldResponse } from './gaps'
import { isSame } from './merge-values'
import type { GapResolution, ScanMedia, ScanOperation, ScanResponse } from './records'

/** Stands on a schema that a model has written. */
export const inferredMark = 'x-ai-inferred'

/**
 * An operation with what a model proposes for it, and the gaps that are left; undefined when the proposal holds
 * nothing to apply. Members that it does not speak of stay as they are.
 */
export function applyResolution(
  operation: ScanOperation,
  resolution: GapResolution,
): ScanOperation | undefined {
  const { bodySchema, querySchema, headerSchema, responseSchemas, sseEvents } = resolution
  const changed = { ...operation }
  const closed = new Set<string>()
  // What another file says is not ours to change.
  if (isSchema(bodySchema) && !isReference(operation.requestBody)) {
    changed.requestBody = {
      ...operation.requestBody,
      ...(operation.requestBody ? {} : { required: true }),
      content: withSchema(operation.requestBody?.content, bodySchema),
    }
    closed.add('body-unknown')
    if (changed.requestBody.content.every(({ schema }) => saysAll(schema))) closed.add('body-schema-unknown')
  }
  for (const [place, schema] of [
    ['query', querySchema],
    ['header', headerSchema],
  ] as const) {
    if (!isRecord(schema) || !isRecord(schema.properties)) continue
    changed.parameters = withParameters(changed.parameters, place, schema)
    closed.add(`${place}-unknown`)
  }
  const replies = Object.entries(recordOf(responseSchemas)).filter(
    ([status, schema]) => isStatus(status) && isSchema(schema),
  )
  if (replies.length > 0) {
    changed.responses = withReplies(operation, replies as [string, Schema][])
    closed.add('response-unknown')
    const content = changed.responses.flatMap((response) => response.content ?? [])
    if (content.every(({ schema, itemSchema }) => saysAll(schema ?? itemSchema)))
      closed.add('response-schema-unknown')
  }
  if (isSchema(sseEvents)) {
    changed.responses = withEvents(changed.responses, sseEvents)
    closed.add('sse-events-unknown')
  }
  if (closed.size === 0) return undefined
  return { ...changed, gaps: operation.gaps.filter((gap) => !closed.has(gap)) }
}

const isSchema = (value: unknown): value is Schema => isRecord(value) && Object.keys(value).length > 0
const isStatus = (name: string) => /^(?:[1-5](?:\d\d|XX)|default)$/.test(name)

/** A reference is as good as what it refers to, which nobody has asked about. */
const saysAll = (schema: unknown): boolean =>
  isRecord(schema) &&
  Object.keys(schema).some((name) => !/^(?:x-.*|description|title|examples?|default)$/.test(name)) &&
  listOf(schema[incompleteMark]).length === 0 &&
  Object.values(recordOf(schema.properties)).every(saysAll) &&
  (schema.type !== 'array' || saysAll(schema.items))

/** What is proposed wins; what it does not mention stays. */
function merged(known: unknown, proposed: Schema): JsonObject {
  const wanted = recordOf(proposed)
  const { [incompleteMark]: _, ...own } = recordOf(known)
  if (Object.hasOwn(own, '$ref') || Object.hasOwn(wanted, '$ref')) return wanted
  if (!isRecord(own.properties) || !isRecord(wanted.properties)) {
    const words = Object.entries(own).filter(([name]) =>
      /^(?:title|description|examples?|deprecated)$/.test(name),
    )
    return { ...Object.fromEntries(words), ...wanted }
  }
  const properties = { ...own.properties }
  for (const [name, schema] of Object.entries(wanted.properties))
    properties[name] = merged(properties[name], schema as Schema)
  return { ...own, ...wanted, properties }
}

const inferred = (known: unknown, proposed: Schema): JsonObject => ({
  ...merged(known, proposed),
  [inferredMark]: true,
})

/** Media types whose content is made of members; a schema without any means one of the others. */
const holdsMembers = ({ mediaType }: ScanMedia) => /json|xml|yaml|form/i.test(mediaType)
const hasMembers = (schema: Schema) =>
  !/^(?:string|integer|number|boolean)$/.test(String(recordOf(schema).type))

/** A proposal speaks of one kind of content, where something is open before all others, and of those that say the same. */
function withSchema(content: readonly ScanMedia[] | undefined, schema: Schema): ScanMedia[] {
  if (!content?.length) return [{ mediaType: 'application/json', schema: inferred(undefined, schema) }]
  const all = content.filter((media) => !media.itemSchema)
  const fitting = all.filter((media) => holdsMembers(media) === hasMembers(schema))
  const meant = fitting.length > 0 ? fitting : all
  const first = meant.find((media) => !saysAll(media.schema)) ?? meant[0]
  return content.map((media) =>
    meant.includes(media) && isSame(media.schema, first?.schema)
      ? { ...media, schema: inferred(media.schema, schema) }
      : media,
  )
}

function withParameters(
  parameters: readonly Parameter[],
  place: string,
  { properties, required }: JsonObject,
): Parameter[] {
  const proposed = new Map(Object.entries(recordOf(properties)).filter(([, schema]) => isRecord(schema)))
  const kept = parameters.map((parameter) => {
    const schema = parameter.in === place ? proposed.get(parameter.name ?? '') : undefined
    if (!schema) return parameter
    proposed.delete(parameter.name!)
    return { ...parameter, schema: inferred(parameter.schema, schema as Schema) }
  })
  const added = [...proposed].map(([name, schema]): Parameter => {
    const { description, ...rest } = recordOf(schema)
    return {
      name,
      in: place,
      ...(typeof description === 'string' && { description }),
      required: listOf(required).includes(name),
      schema: inferred(undefined, rest),
    }
  })
  return [...kept, ...added]
}

function withReplies({ responses }: ScanOperation, replies: [string, Schema][]): ScanResponse[] {
  const proposed = new Map(replies)
  const known = responses.filter((response) => !isSame(response, untoldResponse))
  const kept = known.map((response) => {
    const schema = proposed.get(response.statusCode)
    proposed.delete(response.statusCode)
    if (!schema || isReference(response)) return response
    return { ...response, content: withSchema(response.content, schema) }
  })
  const added = [...proposed].map(
    ([statusCode, schema]): ScanResponse => ({
      statusCode,
      description:
        typeof recordOf(schema).description === 'string' ? String(recordOf(schema).description) : 'Response',
      content: withSchema(undefined, schema),
    }),
  )
  return [...kept, ...added]
}

function withEvents(responses: readonly ScanResponse[], events: Schema): ScanResponse[] {
  const mediaType = 'text/event-stream'
  const isStream = ({ content }: ScanResponse) => content?.some((media) => media.mediaType === mediaType)
  const target = responses.find(isStream) ?? responses.find(({ statusCode }) => statusCode === '200')
  const stream = { mediaType, itemSchema: inferred(undefined, events) }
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
              ? { ...media, itemSchema: inferred(media.itemSchema, events) }
              : media,
          )
        : [...content, stream],
    }
  })
}
