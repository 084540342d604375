/*
 * Rewrites one operation from the newest terms into those that the version of its document can
 * hold. For 3.0 and 3.1 only the schemas of streamed events move; for 2.0 the body becomes
 * parameters, media types become lists on the operation, and schemas of parameters are flattened
 * into plain types. Both ways share `schemaOnly`, so an event schema is treated alike in each.
 * Nothing is changed in place: an operation that needs no fitting is returned as it is, otherwise
 * a new one is built.
 */
import { present } from '../../base/members'
import { isRecord, type JsonObject, textOf } from '../../base/record'
import { type OpenApiDocument, type Operation, ownMember, type Parameter } from '../document'
import { isFileSchema } from '../file-schema'
import { sameValue } from '../text/same-value'
import { mapMembers } from '../upgrade/members'
import { detectVersion } from '../version'

/** An operation in the terms of the newest version, as a document of an older one may hold it. */
export function fitOperation(document: OpenApiDocument, operation: Operation): Operation {
  switch (detectVersion(document)) {
    case '2.0':
      return fitTo20(document, operation)
    case '3.0':
    case '3.1':
      return withoutEventSchemas(operation)
    default:
      return operation
  }
}

/** Before 3.2, what describes one event of a stream is the schema of its media type. */
function withoutEventSchemas(operation: Operation): Operation {
  const { requestBody, responses } = operation
  return {
    ...operation,
    ...(requestBody && { requestBody: withoutItemSchemas(requestBody) }),
    ...(responses && { responses: mapMembers(responses, withoutItemSchemas) as Operation['responses'] }),
  }
}

/**
 * A holder without `content`, such as a reference or an answer without a body, is passed through
 * untouched.
 */
const withoutItemSchemas = (holder: JsonObject): JsonObject =>
  isRecord(holder.content) ? { ...holder, content: mapMembers(holder.content, schemaOnly) } : holder

function schemaOnly({ itemSchema, ...mediaType }: JsonObject): JsonObject {
  if (itemSchema === undefined) return mediaType
  // The event schema takes the place of a `schema` beside it: `{ itemSchema: A, schema: B,
  // example: C }` becomes `{ schema: A, example: C }`.
  const { schema: _, ...rest } = mediaType
  return { schema: itemSchema, ...rest }
}

/**
 * `servers` and `callbacks` are taken out here only to be left behind. `requestBody` is taken out
 * because it returns as parameters and `consumes`.
 */
function fitTo20(
  document: OpenApiDocument,
  { servers, callbacks, requestBody, ...operation }: Operation,
): Operation {
  const { parameters, responses } = operation
  const content = contentOf(requestBody)
  // `?? []` makes a parameter without a counterpart vanish from the list instead of leaving a
  // hole. Those from the body come last.
  const listed = [
    ...(parameters ?? []).flatMap((parameter) => parameterFor20(parameter) ?? []),
    ...bodyParameters(requestBody, content),
  ]
  // The set joins the media types of all answers, each once and in the order they are first met,
  // because 2.0 lists them per operation and not per answer.
  const produces = new Set(
    Object.values(responses ?? {}).flatMap((response) => Object.keys(contentOf(response))),
  )
  /** Nothing where the whole document says the same. */
  const unlessShared = (name: 'consumes' | 'produces', types: string[]) => ({
    [name]: sameValue(ownMember(document, name), types) ? undefined : types,
  })
  return present({
    ...operation,
    ...((parameters || requestBody) && { parameters: listed as Parameter[] }),
    ...(requestBody && unlessShared('consumes', Object.keys(content))),
    ...(produces.size > 0 && unlessShared('produces', [...produces])),
    ...(responses && { responses: mapMembers(responses, responseFor20) as Operation['responses'] }),
  })
}

/**
 * Gives an empty record where there is no content, so that callers can go through the result
 * without a check.
 */
const contentOf = (holder: unknown): Record<string, JsonObject> =>
  isRecord(holder) && isRecord(holder.content)
    ? (mapMembers(holder.content, schemaOnly) as Record<string, JsonObject>)
    : {}

/**
 * Ignoring case lets the one pattern match both `maximum` and `exclusiveMaximum`. Words such as
 * `title` or `description` don't match and are dropped.
 */
const plainMembers =
  /^(?:format|default|enum|pattern|multipleOf|uniqueItems|(?:exclusive)?(?:max|min)imum|(?:max|min)(?:Length|Items))$/i

/** Where no schema may stand: a type, and what narrows it. */
function plainType(schema: unknown): JsonObject {
  const { type, items, ...members } = isRecord(schema) ? schema : {}
  // Anything else, including an object or a missing type, is described as a string. Lists go on
  // into their items: an array of titled integers becomes an array of plain integers, and an array
  // without items one of strings.
  const isPlain = ['integer', 'number', 'boolean', 'array'].includes(textOf(type))
  return {
    type: isPlain ? type : 'string',
    ...(type === 'array' && { items: plainType(items) }),
    ...Object.fromEntries(Object.entries(members).filter(([name]) => plainMembers.test(name))),
  }
}

/** Nothing for a cookie, which 2.0 does not know. */
function parameterFor20(parameter: Parameter): JsonObject | undefined {
  if (parameter.in === 'cookie') return undefined
  // Without `schema` or `content` the parameter is in the terms of 2.0 already, as is one for a
  // body.
  if (parameter.in === 'body' || !(parameter.schema || parameter.content)) return parameter
  const { schema, content, style, explode, example, examples, deprecated, allowReserved, ...rest } = parameter
  const type = plainType(schema)
  // From 3.0 on, a list in the query repeats its name unless `explode` is false, as in
  // `?id=1&id=2`. In 2.0 the default is one value with commas, so repetition must be spelled out,
  // while `explode: false` needs no word.
  const isRepeated = type.type === 'array' && parameter.in === 'query' && explode !== false
  return { ...rest, ...type, ...(isRepeated && { collectionFormat: 'multi' }) }
}

function bodyParameters(requestBody: unknown, content: Record<string, JsonObject>): JsonObject[] {
  // The first media type alone decides the shape, as 2.0 has room for one body schema only.
  const [first] = Object.entries(content)
  if (!isRecord(requestBody) || !first) return []
  const [mediaType, { schema = {} }] = first
  const { description, required } = requestBody
  // Only a form whose schema lists its properties can be split into fields. Any other body, such
  // as JSON or a form without properties, becomes one parameter in `body`.
  if (!/form/.test(mediaType) || !isRecord(schema) || !isRecord(schema.properties)) {
    return [present({ name: 'body', in: 'body', description, required, schema })]
  }
  const isRequired = (name: string) => Array.isArray(schema.required) && schema.required.includes(name)
  return Object.entries(schema.properties).map(([name, property]) => ({
    name,
    in: 'formData',
    ...(isRequired(name) && { required: true }),
    ...(isFileSchema(property) ? { type: 'file' } : plainType(property)),
  }))
}

function responseFor20(response: JsonObject): JsonObject {
  if (!response.content) return response
  const { content, headers, links, ...rest } = response
  // The first media type that has a schema speaks for the answer; one without is skipped. As
  // `contentOf` has already moved event schemas, a stream counts too.
  const described = Object.values(contentOf(response)).find(({ schema }) => schema)
  return { ...rest, ...(described && { schema: described.schema }) }
}
