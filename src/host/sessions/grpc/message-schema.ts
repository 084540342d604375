import { type DescEnum, type DescMessage, ScalarType } from '@bufbuild/protobuf'
import type { JsonObject } from '../../../base/record'

/** Densely linked messages would otherwise unfold without end: in one schema, and in those of a whole server. */
const mostFields = 500
const mostFieldsOfAll = 50_000

const decimal = { anyOf: [{ type: 'number' }, { enum: ['NaN', 'Infinity', '-Infinity'] }] }
/** A number of 64 bits does not fit into one of JavaScript, so it travels as a text. */
const long = { type: ['string', 'integer'] }

/** Messages of the protocol itself that JSON writes in a way of their own. */
const wellKnown: Record<string, JsonObject> = {
  Any: { type: 'object', properties: { '@type': { type: 'string' } }, required: ['@type'] },
  Duration: { type: 'string', pattern: '^-?\\d+(\\.\\d+)?s$' },
  FieldMask: { type: 'string' },
  ListValue: { type: 'array' },
  Struct: { type: 'object' },
  Timestamp: { type: 'string', format: 'date-time' },
  Value: {},
  BoolValue: { type: ['boolean', 'null'] },
  BytesValue: { type: ['string', 'null'] },
  DoubleValue: { type: ['number', 'string', 'null'] },
  FloatValue: { type: ['number', 'string', 'null'] },
  Int32Value: { type: ['integer', 'null'] },
  Int64Value: { type: ['string', 'integer', 'null'] },
  StringValue: { type: ['string', 'null'] },
  UInt32Value: { type: ['integer', 'null'] },
  UInt64Value: { type: ['string', 'integer', 'null'] },
}

/**
 * Writes the JSON Schemas of a server's messages as JSON. Each stands for itself: a message within itself is any
 * object, and so are inner ones once there are too many fields.
 */
export function schemaWriter(): (message: DescMessage) => JsonObject {
  let leftOfAll = mostFieldsOfAll
  return (message) => {
    let left = mostFields
    return describe(message, new Set(), (fields) => {
      left -= fields
      leftOfAll -= fields
      return left >= 0 && leftOfAll >= 0
    })
  }
}

/** `spend` tells whether there is room for so many more fields. */
function describe(
  message: DescMessage,
  within: ReadonlySet<DescMessage>,
  spend: (fields: number) => boolean,
): JsonObject {
  const known = /^google\.protobuf\.(\w+)$/.exec(message.typeName)?.[1]
  if (known && Object.hasOwn(wellKnown, known)) return wellKnown[known]!
  const hasRoom = within.size === 0 || spend(message.fields.length)
  if (within.has(message) || !hasRoom) return { type: 'object' }
  const inside = new Set(within).add(message)
  const schemaOf = (field: { message?: DescMessage; enum?: DescEnum; scalar?: ScalarType }): JsonObject => {
    if (field.message) return describe(field.message, inside, spend)
    if (field.enum) return { enum: field.enum.values.map(({ name }) => name) }
    return scalarSchema(field.scalar!)
  }
  const properties = message.fields.map((field) => {
    const value = schemaOf(field)
    switch (field.fieldKind) {
      case 'list':
        return [field.jsonName, { type: 'array', items: value }]
      case 'map':
        return [field.jsonName, { type: 'object', additionalProperties: value }]
      default:
        return [field.jsonName, value]
    }
  })
  return { type: 'object', properties: Object.fromEntries(properties) }
}

function scalarSchema(scalar: ScalarType): JsonObject {
  switch (scalar) {
    case ScalarType.BOOL:
      return { type: 'boolean' }
    case ScalarType.STRING:
      return { type: 'string' }
    case ScalarType.BYTES:
      return { type: 'string', contentEncoding: 'base64' }
    case ScalarType.DOUBLE:
    case ScalarType.FLOAT:
      return decimal
    case ScalarType.INT32:
    case ScalarType.SINT32:
    case ScalarType.SFIXED32:
      return { type: 'integer', minimum: -(2 ** 31), maximum: 2 ** 31 - 1 }
    case ScalarType.UINT32:
    case ScalarType.FIXED32:
      return { type: 'integer', minimum: 0, maximum: 2 ** 32 - 1 }
    default:
      return long
  }
}
