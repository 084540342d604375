import { type DescEnum, type DescField, type DescMessage, ScalarType } from '@bufbuild/protobuf'
import type { JsonObject } from '../../../base/record'

/** Densely linked messages would otherwise unfold without end. */
const mostFields = 2000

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

/** The JSON Schema of a message in JSON. It stands for itself: a message within itself is any object. */
export function messageSchema(message: DescMessage): JsonObject {
  let fieldsLeft = mostFields
  const describe = (current: DescMessage, within: ReadonlySet<DescMessage>): JsonObject => {
    const known = /^google\.protobuf\.(\w+)$/.exec(current.typeName)?.[1]
    if (known && Object.hasOwn(wellKnown, known)) return wellKnown[known]!
    fieldsLeft -= current.fields.length
    if (within.has(current) || fieldsLeft < 0) return { type: 'object' }
    const inside = new Set(within).add(current)
    const value = (
      kind: DescField['fieldKind'] | 'scalar',
      field: { message?: DescMessage; enum?: DescEnum; scalar?: ScalarType },
    ) =>
      kind === 'message'
        ? describe(field.message!, inside)
        : kind === 'enum'
          ? { enum: field.enum!.values.map(({ name }) => name) }
          : scalarSchema(field.scalar!)
    const properties = current.fields.map((field) => {
      switch (field.fieldKind) {
        case 'list':
          return [field.jsonName, { type: 'array', items: value(field.listKind, field) }]
        case 'map':
          return [field.jsonName, { type: 'object', additionalProperties: value(field.mapKind, field) }]
        default:
          return [field.jsonName, value(field.fieldKind, field)]
      }
    })
    return { type: 'object', properties: Object.fromEntries(properties) }
  }
  return describe(message, new Set())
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
