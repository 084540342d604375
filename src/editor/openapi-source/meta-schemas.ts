import applicator from 'ajv/dist/refs/json-schema-2020-12/meta/applicator.json'
import content from 'ajv/dist/refs/json-schema-2020-12/meta/content.json'
import core from 'ajv/dist/refs/json-schema-2020-12/meta/core.json'
import format from 'ajv/dist/refs/json-schema-2020-12/meta/format-annotation.json'
import metaData from 'ajv/dist/refs/json-schema-2020-12/meta/meta-data.json'
import unevaluated from 'ajv/dist/refs/json-schema-2020-12/meta/unevaluated.json'
import validation from 'ajv/dist/refs/json-schema-2020-12/meta/validation.json'
import draft04 from 'ajv-draft-04/dist/refs/json-schema-draft-04.json'
import { isRecord, type JsonObject, recordOf } from '../../base/record'
import { publishedSchemas } from '../../openapi/schemas/published'
import { type OpenApiVersion, versionInText } from '../../openapi/version'
import { type DocumentPart, partOfDocument } from './part-of-document'

/** The schema that describes what may stand in a document, by the version that its text declares. */
export function metaSchemaOf(text: string): JsonObject {
  const version = versionInText(text)
  const part = version ? undefined : partOfDocument(text)
  if (part === null) return anything
  if (part) {
    const name = `${part.kind}${part.isMap ? ' map' : ''}`
    readyParts[name] ??= partSchema(metaSchemaOf('openapi: 3.2.0'), part)
    return readyParts[name]
  }
  const chosen = version ?? '3.2'
  ready[chosen] ??= build[chosen]()
  return ready[chosen]
}

const anything: JsonObject = {}
const readyParts: Record<string, JsonObject> = {}

function partSchema({ $schema, $defs }: JsonObject, { kind, isMap }: DocumentPart): JsonObject {
  const part = { $ref: `#/$defs/${kind}` }
  return { $schema, $defs, ...(isMap ? { type: 'object', additionalProperties: part } : part) }
}

/** The published schemas in the form that completions can follow: no draft-04, no dynamic reference. */
const build: Record<OpenApiVersion, () => JsonObject> = {
  '2.0': () => fromDraft04(withDraft04(publishedSchemas['2.0']), 'swagger', '2.0'),
  '3.0': () => fromDraft04(publishedSchemas['3.0'], 'openapi', '3.0.3'),
  '3.1': () => withSchemaKeywords(publishedSchemas['3.1'], '3.1.1'),
  '3.2': () => withSchemaKeywords(publishedSchemas['3.2'], '3.2.0'),
}
const ready: Partial<Record<OpenApiVersion, JsonObject>> = {}

/** 2.0 borrows keywords from the draft itself, which no other validator knows. */
function withDraft04(published: JsonObject): JsonObject {
  const place = '#/definitions/json-schema'
  const { id, $schema, ...rules } = draft04
  const own = JSON.parse(JSON.stringify(rules).replaceAll('"$ref":"#', `"$ref":"${place}`))
  const definitions = { ...(published.definitions as JsonObject), 'json-schema': own }
  return JSON.parse(JSON.stringify({ ...published, definitions }).replaceAll(`${id}`, place))
}

function fromDraft04(published: JsonObject, versionKey: string, version: string): JsonObject {
  const { id, ...schema } = mapObjects(published, (each) =>
    withNames(withNamedReference(withNumericBounds(each))),
  )
  return withVersion(
    { ...schema, $id: id, $schema: 'http://json-schema.org/draft-07/schema#' },
    versionKey,
    version,
  )
}

/** In draft-04 "exclusiveMinimum: true" sharpens "minimum"; later it is a bound of its own. */
function withNumericBounds(schema: JsonObject): JsonObject {
  const result = { ...schema }
  for (const [exclusive, bound] of [
    ['exclusiveMinimum', 'minimum'],
    ['exclusiveMaximum', 'maximum'],
  ] as const) {
    if (typeof schema[exclusive] !== 'boolean') continue
    delete result[exclusive]
    if (!schema[exclusive] || typeof schema[bound] !== 'number') continue
    result[exclusive] = schema[bound]
    delete result[bound]
  }
  return result
}

/** 3.0 describes "$ref" by a pattern, from which no key can be offered. */
function withNamedReference(schema: JsonObject): JsonObject {
  return recordOf(schema.patternProperties)['^\\$ref$']
    ? { ...schema, patternProperties: {}, properties: reference }
    : schema
}

/** What the name of a component may be 3.0 says by a pattern, too, and then allows any other name beside it. */
function withNames(schema: JsonObject): JsonObject {
  const pattern = Object.keys(recordOf(schema.patternProperties)).find((each) =>
    each.startsWith('^[a-zA-Z0-9'),
  )
  return pattern ? { ...schema, propertyNames: { pattern } } : schema
}

/** Without a format, so that no made-up address is offered in place of the document's components. */
const reference = { $ref: { type: 'string' } }

/** The published schemas from 3.1 on leave schema objects open; this names their keywords. */
function withSchemaKeywords(published: JsonObject, version: string): JsonObject {
  const vocabularies: JsonObject[] = [core, applicator, unevaluated, validation, metaData, format, content]
  const collect = (member: string) =>
    Object.assign({}, ...vocabularies.map((vocabulary) => vocabulary[member]))
  const keywords = mapObjects({ properties: collect('properties'), $defs: collect('$defs') }, (schema) => {
    const { $dynamicRef, ...rest } = schema
    if ($dynamicRef === '#meta') return { ...rest, $ref: '#/$defs/schema' }
    return typeof schema.$ref === 'string'
      ? { ...schema, $ref: schema.$ref.replace(/^#\/\$defs\//, '#/$defs/schema/$defs/') }
      : schema
  })
  const definitions = published.$defs as Record<string, JsonObject>
  const $defs = {
    ...definitions,
    schema: withProperties({ ...definitions.schema, ...keywords }, ownKeywords),
    reference: withProperties(definitions.reference!, reference),
    parameter: withSerialisation(definitions.parameter!, parameterStyles),
    header: withSerialisation(definitions.header!, ['simple']),
  }
  return withVersion({ ...published, $defs }, 'openapi', version)
}

const withProperties = (schema: JsonObject, properties: JsonObject): JsonObject => ({
  ...schema,
  properties: { ...(schema.properties as JsonObject), ...properties },
})

/** What OpenAPI adds to the keywords of JSON Schema. */
const ownKeywords = {
  ...reference,
  discriminator: {
    type: 'object',
    required: ['propertyName'],
    properties: {
      propertyName: { type: 'string' },
      mapping: { type: 'object', additionalProperties: { type: 'string' } },
    },
  },
  xml: {
    type: 'object',
    properties: {
      name: { type: 'string' },
      namespace: { type: 'string' },
      prefix: { type: 'string' },
      attribute: { type: 'boolean' },
      wrapped: { type: 'boolean' },
    },
  },
  externalDocs: { $ref: '#/$defs/external-documentation' },
  example: {},
}

const parameterStyles = ['form', 'simple', 'label', 'matrix', 'spaceDelimited', 'pipeDelimited', 'deepObject']

/** The published schemas allow these members only beside a "schema"; completions offer them before, too. */
const withSerialisation = (definition: JsonObject, styles: string[]): JsonObject =>
  withProperties(definition, {
    style: { enum: styles },
    explode: { type: 'boolean' },
    example: {},
    examples: { type: 'object', additionalProperties: { $ref: '#/$defs/example-or-reference' } },
  })

const withVersion = (schema: JsonObject, key: string, version: string): JsonObject =>
  withProperties(schema, {
    [key]: { ...(schema.properties as Record<string, JsonObject>)[key], default: version },
  })

/** A copy in which `change` has seen every object, the inner ones first. */
function mapObjects(value: JsonObject, change: (value: JsonObject) => JsonObject): JsonObject {
  const map = (each: unknown): unknown => {
    if (Array.isArray(each)) return each.map(map)
    if (!isRecord(each)) return each
    return change(Object.fromEntries(Object.entries(each).map(([key, member]) => [key, map(member)])))
  }
  return map(value) as JsonObject
}
