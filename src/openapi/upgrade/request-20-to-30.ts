/*
 * Turns the parameters of a 2.0 operation into what 3.0 wants: parameters that hold a schema, and
 * a request body. `splitOperationParameters` sorts the list by `in`: a body parameter gives its
 * schema to each media type, form fields become the properties of one object schema, and the rest
 * only pass through `parameterWithSchema`. Form fields pass through that function too, before
 * their schema is taken out again. New objects are built throughout, so the parameters given stay
 * unchanged.
 */
import { type JsonObject, listOf, textOf } from '../../base/record'
import { setMember } from '../document'
import { bodyExamples } from './body-examples'

interface CollectionStyle {
  style: string
  explode: boolean
}

/**
 * With `multi`, a list of 1 and 2 is sent as `a=1&a=2`; the others put the whole list into one
 * value.
 */
const QUERY_COLLECTION_FORMATS: Record<string, CollectionStyle> = {
  csv: { style: 'form', explode: false },
  ssv: { style: 'spaceDelimited', explode: false },
  pipes: { style: 'pipeDelimited', explode: false },
  multi: { style: 'form', explode: true },
}

const SIMPLE_COLLECTION_FORMATS: Record<string, CollectionStyle> = {
  csv: { style: 'simple', explode: false },
}

/**
 * `formData` has no entry, so `parameterWithSchema` adds no style to a form field; `formContent`
 * asks for it separately.
 */
const COLLECTION_FORMATS_BY_LOCATION: Record<string, Record<string, CollectionStyle>> = {
  header: SIMPLE_COLLECTION_FORMATS,
  query: QUERY_COLLECTION_FORMATS,
  path: SIMPLE_COLLECTION_FORMATS,
}

/** Lists are comma-separated unless the document says otherwise; later versions repeat the name instead. */
const styleOf = (
  { type, collectionFormat = 'csv' }: JsonObject,
  formats: Record<string, CollectionStyle> = {},
): CollectionStyle | undefined => (type === 'array' ? formats[textOf(collectionFormat)] : undefined)

/**
 * Whatever is neither named here nor an `x-` extension ends up in the schema.
 */
const besideSchema = new Set(['name', 'in', 'description', 'required', 'allowEmptyValue'])

/** 2.0 describes a parameter's value by members of the parameter itself: these go into a schema. */
export function parameterWithSchema(parameter: JsonObject): JsonObject {
  if ('$ref' in parameter) return parameter
  // `collectionFormat` belongs to neither half; `styleOf` reads it from the whole parameter.
  const { collectionFormat, ...members } = parameter
  const isBeside = ([key]: [string, unknown]) => besideSchema.has(key) || key.startsWith('x-')
  const entries = Object.entries(members)
  // A query parameter `ids` with `type: array` and `collectionFormat: pipes` keeps `name` and
  // `in`, gains `style: pipeDelimited` and `explode: false`, and has `type: array` in its schema.
  return {
    ...Object.fromEntries(entries.filter(isBeside)),
    ...styleOf(parameter, COLLECTION_FORMATS_BY_LOCATION[textOf(parameter.in)]),
    schema: Object.fromEntries(entries.filter((entry) => !isBeside(entry))),
  }
}

/** An operation's own list replaces the document's, also by an empty one. */
export const mediaTypesOf = (own: unknown, shared: unknown, fallback = 'application/json'): string[] => {
  // Only null or undefined gives way to the shared list. An own `[]` therefore ends in the
  // fallback, and the result has at least one entry.
  const types = listOf(own ?? shared).filter((type) => typeof type === 'string')
  return types.length > 0 ? types : [fallback]
}

export const isInBody = (parameter: JsonObject): boolean =>
  parameter.in === 'body' || parameter.in === 'formData'

/** 2.0 lists what a request carries in its body among the parameters; references must lead to other parameters. */
export function splitOperationParameters(
  parameters: JsonObject[],
  mediaTypes: string[],
): { parameters: JsonObject[]; requestBody?: JsonObject } {
  const body = parameters.find((parameter) => parameter.in === 'body')
  const fields = parameters.filter((parameter) => parameter.in === 'formData')
  const others = parameters.filter((parameter) => !isInBody(parameter))
  const split = { parameters: others.map(parameterWithSchema) }
  // Without a body the key `requestBody` is absent, not undefined.
  if (!body && fields.length === 0) return split

  const requestBody = body ? bodyParameterToRequestBody(body, mediaTypes) : {}
  // Beside a body parameter, form content is added to its content and wins where both have the
  // same media type.
  if (fields.length > 0) {
    requestBody.content = {
      ...(requestBody.content as object),
      ...formDataToRequestBody(fields, mediaTypes).content,
    }
  }
  return { ...split, requestBody }
}

function bodyParameterToRequestBody(parameter: JsonObject, mediaTypes: string[]): JsonObject {
  // A request body has no name or place; the schema moves below each media type, and what remains,
  // such as `required`, stays on the body.
  const { name, in: _, schema, ...rest } = parameter
  const content = mediaTypes.map((mediaType) => [
    mediaType,
    { schema, ...bodyExamples(parameter, mediaType) },
  ])
  return { content: Object.fromEntries(content), ...rest }
}

const formTypes = ['multipart/form-data', 'application/x-www-form-urlencoded']

function formDataToRequestBody(fields: JsonObject[], mediaTypes: string[]): { content: JsonObject } {
  // Fields under `application/json` alone are written as `multipart/form-data`.
  const declared = mediaTypes.filter((mediaType) => formTypes.includes(mediaType))
  const content = (declared.length > 0 ? declared : formTypes.slice(0, 1)).map((type) => [
    type,
    formContent(fields),
  ])
  return { content: Object.fromEntries(content) }
}

function formContent(fields: JsonObject[]): JsonObject {
  const properties: JsonObject = {}
  const encoding: JsonObject = {}
  for (const field of fields) {
    const { schema, name, in: _, required, allowEmptyValue, ...rest } = parameterWithSchema(field)
    setMember(properties, textOf(name), { ...(schema as JsonObject), ...rest })
    // Lists in form fields are written as in a query, so one without `collectionFormat` gets
    // `style: form` and `explode: false`.
    const how = styleOf(field, QUERY_COLLECTION_FORMATS)
    if (how) setMember(encoding, textOf(name), { ...how })
  }
  // `required` changes from a flag on the field to a list of names on the object.
  const required = fields.filter((field) => field.required === true).map((field) => field.name)
  const schema = { type: 'object', properties, required }
  return Object.keys(encoding).length > 0 ? { schema, encoding } : { schema }
}
