/*
 * Walks the parameters, request body and responses of an operation and collects the places where a
 * schema leaves the data unknown. One recursive visit goes down through properties, items and
 * combined schemas, and adds to a list shared by the whole walk. Given components, it also follows
 * named schemas and reports objects of which nothing but the type is known; without them, a
 * reference counts as known. The helpers at the end narrow the list and take the field names out
 * of it.
 */
import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import { ownMember } from '../../openapi/document'
import { incompleteMark } from './complete-schema'
import { referredSchema } from './named-schemas'
import { refinedParts } from './refined-parts'

const annotations = new Set(['description', 'title', 'example', 'examples'])
const directions = new Set(['readOnly', 'writeOnly', 'deprecated'])
const mostLocations = 50
const deepest = 30

/**
 * Where the schemas of an operation say nothing, as people read it: `requestBody (application/json).items[].name`.
 *
 * @param components schemas by their names: what refers to one of these says what that says, and may be known in part
 */
export function untypedSchemaLocations(operation: unknown, components?: unknown): string[] {
  const found: string[] = []
  // Named schemas already entered, by identity. This ends the walk where a schema refers to
  // itself, and reports what one lacks only at the first place that leads to it. It is emptied for
  // each media type, but shared by all parameters.
  const followed = new Set<unknown>()
  let aside = 'writeOnly'
  const visit = (schema: unknown, location: string, depth = 0): void => {
    // A call adds at most one location itself, so this check on entry keeps the list from growing
    // past its limit.
    if (depth > deepest || found.length >= mostLocations) return
    const saysNothing = (value: object) =>
      Object.keys(value).every(
        (name) =>
          name.startsWith('x-') ||
          annotations.has(name) ||
          (components !== undefined && directions.has(name)),
      )
    if (schema === undefined || schema === null || (isRecord(schema) && saysNothing(schema))) {
      found.push(location)
      return
    }
    // What gets here without being a record, such as the schema `true`, is not reported.
    if (!isRecord(schema)) return
    // The location stays the same across a reference, so people read it as if the named schema
    // stood there itself. Keywords beside `$ref` are not looked at.
    if (Object.hasOwn(schema, '$ref')) {
      const name = referredSchema(String(schema.$ref))
      const whole = name && ownMember(components, name)
      if (!whole || followed.has(whole)) return
      followed.add(whole)
      visit(whole, location, depth + 1)
      return
    }
    // There is no return here: an object known in part is reported and its properties are still
    // visited.
    if (components && (listOf(schema[incompleteMark]).length > 0 || saysOnlyObject(schema)))
      found.push(location)
    for (const [name, property] of Object.entries(recordOf(schema.properties))) {
      // Only a flag on the property itself counts, not one inside a schema that it refers to.
      if (components && recordOf(property)[aside] === true) continue
      visit(property, `${location}.${name}`, depth + 1)
    }
    // An array without `items` is reported as `tags[]`, unless it can't hold any.
    if (schema.type === 'array' && schema.maxItems !== 0) visit(schema.items, `${location}[]`, depth + 1)
    const referred = (part: unknown) => {
      const name = referredSchema(String(recordOf(part).$ref))
      return (name && ownMember(components, name)) || part
    }
    for (const keyword of ['oneOf', 'anyOf', 'allOf']) {
      const parts = keyword === 'allOf' ? refinedParts(schema, referred) : listOf(schema[keyword])
      parts.forEach((part, index) => {
        visit(part, `${location}.${keyword}[${index}]`, depth + 1)
      })
    }
  }
  const visitContent = (content: unknown, location: string) => {
    for (const [mediaType, media] of Object.entries(recordOf(content))) {
      const { schema, itemSchema } = recordOf(media)
      followed.clear()
      // A media type with neither of them is reported itself, as `requestBody (text/plain)`.
      visit(schema ?? itemSchema, `${location} (${mediaType})`)
    }
  }

  const { parameters, requestBody, responses } = recordOf(operation)
  for (const parameter of listOf(parameters)) {
    if (!isRecord(parameter) || '$ref' in parameter || 'content' in parameter) continue
    visit(parameter.schema, `${parameter.in}.${parameter.name}`)
  }
  // A request brings nothing that is read-only.
  aside = 'readOnly'
  visitContent(recordOf(requestBody).content, 'requestBody')
  aside = 'writeOnly'
  for (const [status, response] of Object.entries(recordOf(responses))) {
    visitContent(recordOf(response).content, `responses.${status}`)
  }
  return found
}

/** Those that a model is asked about: the bodies of errors are often unclear, and what stands in a path isn't its to say. */
export const openPlaces = (operation: unknown, components: unknown): string[] =>
  untypedSchemaLocations(operation, components).filter(
    (place) => !/^(?:path|cookie|responses\.[45])/.test(place),
  )

/** The fields that lead to them: `items` and `name` for `requestBody (application/json).items[].name`. */
export const fieldsOn = (places: readonly string[]): string[] =>
  places.flatMap((place) =>
    place
      .slice(place.indexOf(')') + 1)
      .split(/[.[\]]+/)
      .filter((name) => !/^(?:\d*|anyOf|oneOf|allOf)$/.test(name)),
  )

/**
 * `{ type: 'object' }` is such a schema. With `additionalProperties: false` it isn't, for that
 * says the object is empty.
 */
const saysOnlyObject = ({ type, properties, additionalProperties: others, ...rest }: JsonObject) =>
  type === 'object' &&
  !(rest.allOf ?? rest.anyOf ?? rest.oneOf) &&
  Object.keys(recordOf(properties)).length === 0 &&
  (others === undefined || others === true || (isRecord(others) && Object.keys(others).length === 0))
